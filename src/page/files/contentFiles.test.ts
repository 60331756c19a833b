import { expect, it } from 'vitest'
import {
  formatContentFileMeta,
  getContentCurrentDirectoryName,
  getContentFileTypeLabel,
  getContentParentDirectory,
  isPreviewableLocalDocumentPath,
  normalizeContentRelativePath,
  resolveContentFileIconName,
} from './contentFiles.ts'

it.each([
  ['Photo.JPEG', 'icon-jpeg', 'JPEG'],
  ['clip.webm', 'icon-shipin', 'WEBM'],
  ['song.flac', 'icon-yinle', 'FLAC'],
  ['notes.mdx', 'icon-papers', 'Markdown'],
  ['archive.tar.gz', 'icon-papers', 'GZ'],
  ['README', 'icon-papers', '文件'],
  [{ name: 'pictures.png', isDirectory: true, size: 9 }, 'icon-folder', '文件夹'],
  [{ relativePath: 'a/b/report.zip' }, 'icon-zip', 'ZIP'],
])('%o shows as %s, %s', (source, icon, label) => {
  expect([resolveContentFileIconName(source), getContentFileTypeLabel(source)]).toEqual([icon, label])
})

it('captions a file with its size, when it has one', () => {
  expect(formatContentFileMeta({ name: 'a.pdf', size: 2_500_000 })).toBe('PDF · 2.4 MB')
  expect(formatContentFileMeta({ name: 'empty.txt', size: 0 })).toBe('TXT')
  expect(formatContentFileMeta({ name: 'folder', isDirectory: true, size: 4096 })).toBe('文件夹')
})

it.each([
  [' \\a\\\\b//c/ ', 'a/b/c', 'a/b', 'c'],
  ['x', 'x', '', 'x'],
  [' / ', '', '', 'createContent'],
  ['a/../b', 'a/../b', 'a/..', 'b'],
])('the path %j is %j, in %j', (path, normal, parent, name) => {
  expect([
    normalizeContentRelativePath(path),
    getContentParentDirectory(normal),
    getContentCurrentDirectoryName(normal),
  ]).toEqual([normal, parent, name])
})

it('previews documents by the very end of their path', () => {
  expect(['C:\\a\\B.HTML', ' notes.markdown ', '/a.mdx'].every(isPreviewableLocalDocumentPath)).toBe(true)
  expect(['/a.md?v=1', '/a.html#top', '/a.pdf'].some(isPreviewableLocalDocumentPath)).toBe(false)
})
