/*
 * Runs the local document handlers against real files in a throwaway home and checks how texts
 * from agents become paths. The folder "work" in that home serves as the workspace, and a fake
 * opener notes what would have been opened or shown. Most checks go through `find`, which boils an
 * answer of statLocalPath down to one string.
 */
import fs from 'node:fs'
import path from 'node:path'
import { afterEach, beforeEach, describe, expect, it } from 'vitest'
import type { DesktopShell } from '#shell/index.ts'
import { createHostFixture, type HostFixture } from '../../../test/hostFixture.ts'
import { clientPaths } from '../core/clientHome.ts'
import { useMachine } from '../core/machine.ts'
import { useShell } from '../core/shellAccess.ts'
import { localDocumentHandlers } from './localDocuments.ts'

let host: HostFixture
let workspace: string
const asked: string[] = []
beforeEach(() => {
  host = createHostFixture()
  workspace = path.join(host.home, 'work')
  // Notes the verb and the path relative to the home, as in "open work", so the expectations do
  // not depend on where the home lies.
  const note = (verb: string) => async (file: string) => {
    asked.push(`${verb} ${path.relative(host.home, file)}`)
    return ''
  }
  useShell({ opener: { openPath: note('open'), showItemInFolder: note('show') } } as unknown as DesktopShell)
})
afterEach(() => {
  asked.length = 0
  host.release()
})

/**
 * Each file holds its own relative name as content, which lets the reading tests tell what was
 * read and how long it is.
 */
function write(...files: string[]): void {
  for (const file of files) {
    fs.mkdirSync(path.dirname(path.join(workspace, file)), { recursive: true })
    fs.writeFileSync(path.join(workspace, file), file)
  }
}
/**
 * Gives the path relative to the workspace, marked when nothing is there, or the error sentence
 * when the text was refused.
 */
const find = async (targetPath: string, from = workspace) => {
  const {
    success,
    error,
    path: found = '',
    exists,
  } = await localDocumentHandlers.statLocalPath({ targetPath, workspace: from })
  return success ? `${path.relative(workspace, found)}${exists ? '' : ' (missing)'}` : error
}

describe('which texts are paths', () => {
  const ABSOLUTE_ONLY = '仅支持打开本地绝对路径'
  const NO_PATH = '仅支持打开本地绝对路径或工作区内相对路径'
  // With a usable workspace, a refused text falls through to the check for relative paths, so even
  // "/srv/app --port=80", absolute as it looks, ends with NO_PATH. "report" fails for having
  // neither a folder nor an extension, while "a.md" passes though it is missing.
  it.each([
    ['out/a.md', 'out/a.md'],
    ['a.md', 'a.md (missing)'],
    ['~/work/out/a.md', 'out/a.md'],
    ['', '文件路径不能为空'],
    ['report', NO_PATH],
    ['out/../../secret.md', NO_PATH],
    ['~other/a.md', NO_PATH],
    ['https://example.com/a.md', NO_PATH],
    ['/srv/app --port=80', NO_PATH],
    ['DevTools  listening on /tmp/x', NO_PATH],
    ['/tmp/a\n/tmp/b', NO_PATH],
  ])('%j', async (text, expected) => {
    write('out/a.md')
    expect(await find(text)).toBe(expected)
  })
  it('needs a workspace for a relative one', async () => {
    expect(await find('out/a.md', '')).toBe(ABSOLUTE_ONLY)
    // A workspace that is itself relative is refused, not resolved against the folder the process
    // runs in.
    expect(await find('out/a.md', 'work')).toBe('当前工作区路径不可用，无法解析相对路径')
  })
})

it('forgives blanks in names that have some, and only there', async () => {
  // Without blanks, the file "年度报 告" and the folder "年度 报告" are both "年度报告". The folder has to
  // win, since more of the path follows.
  write('年度 报告/总结.txt', '年度报 告', 'plain name.md')
  expect(await find('年 度报告/总 结 .txt')).toBe('年度 报告/总结.txt')
  // The wanted name has no blank, so blanks are not ignored and "plain name.md" is no match.
  expect(await find('plainname.md')).toBe('plainname.md (missing)')
})

it('finds a file that came from a Mac by the name that is read', async () => {
  // NFD stores "é" as two signs and NFC as one. The second part also has a blank, so both ways of
  // simplifying a name are tried.
  const [stored, read] = (['NFD', 'NFC'] as const).map((form) => 'Café/プロダクト 菜单.md'.normalize(form))
  write(stored!)
  expect(await find(read!)).toBe(stored)
})

it('finds what an agent made before its home was copied to another computer', async () => {
  const file = path.join(clientPaths().DIRIDUZU_HOME, 'workspaces', 'xiaochen', '报价单 2026.csv')
  fs.mkdirSync(path.dirname(file), { recursive: true })
  fs.writeFileSync(file, '1.4*2米')
  expect(await find('/home/old/.quelagent/workspaces/xiaochen/报价单 2026.csv')).toBe(path.relative(workspace, file))
  // When the file is in neither home, the answer is still a path, reported as missing, and not an
  // error.
  expect(await find('/home/old/.quelagent/workspaces/xiaochen/gone.csv')).toContain('(missing)')
})

describe('showing a place', () => {
  it('opens folders, selects files, and never opens what could be a program', async () => {
    write('tool.sh', 'App.app/Contents/Info.plist')
    const show = (target: string) => localDocumentHandlers.showItemInFolder({ targetPath: target, workspace })
    await show(workspace)
    await show('tool.sh')
    // The file is missing but its folder is there, so the folder is opened: that is the second
    // "open work" below. In the next two cases the parent is a file or missing too, and the
    // request fails.
    await show('missing.md')
    expect(await show('tool.sh/missing.md')).toEqual({ success: false, error: '文件或目录不存在' })
    expect(await show('~/gone/a.md')).toMatchObject({ success: false })
    expect(asked.splice(0)).toEqual(['open work', 'show work/tool.sh', 'open work'])

    // On a Mac an application is a folder on disk, and opening it would start it. It must be shown
    // instead, also when a link with a harmless name leads to it.
    const goBack = useMachine({ platform: 'darwin' })
    fs.symlinkSync(path.join(workspace, 'App.app'), path.join(workspace, 'documents'))
    await show('App.app')
    await show(path.join(workspace, 'documents'))
    await show(workspace)
    goBack()
    expect(asked).toEqual(['show work/App.app', 'show work/documents', 'open work'])
  })

  it('makes the main workspace when it is asked for', async () => {
    // A bare string is taken as the path, with no workspace.
    await localDocumentHandlers.showItemInFolder(clientPaths().DEFAULT_MAIN_WORKSPACE)
    expect(asked).toEqual(['open .quelagent/workspace'])
    expect(fs.existsSync(clientPaths().DEFAULT_MAIN_WORKSPACE)).toBe(true)
  })
})

it('reads documents of the right kind and size', async () => {
  write('a.MD', 'a.txt', 'page.html')
  const read = (targetPath: string) => localDocumentHandlers.readMarkdownFile({ targetPath, workspace })
  expect(await read('a.MD')).toEqual({ success: true, path: path.join(workspace, 'a.MD'), content: 'a.MD', size: 4 })
  expect(await read('a.txt')).toEqual({ success: false, error: '仅支持预览 Markdown 文档' })
  expect(await read('b.md')).toEqual({ success: false, error: '文件不存在' })
  // Truncating to a larger size fills the file up, here to exactly the limit, which still passes.
  // One byte more does not.
  fs.truncateSync(path.join(workspace, 'a.MD'), 2 * 1024 * 1024)
  expect(await read('a.MD')).toMatchObject({ success: true })
  fs.truncateSync(path.join(workspace, 'a.MD'), 2 * 1024 * 1024 + 1)
  expect(await read('a.MD')).toMatchObject({ success: false, error: expect.stringContaining('2MB') })
  // Here the file is named by `path`, which is read when `targetPath` is empty.
  expect(await localDocumentHandlers.readLocalHtmlFile({ path: 'page.html', workspace })).toMatchObject({
    success: true,
    content: 'page.html',
  })
})

it('tells what lies in the workspace, every link followed', async () => {
  write('out/a.md')
  fs.writeFileSync(path.join(host.home, 'secret.md'), 'x')
  // By its name the link lies in the workspace, but the file it leads to does not, so the third
  // answer is false.
  fs.symlinkSync(path.join(host.home, 'secret.md'), path.join(workspace, 'out', 'b.md'))
  const lies = async (targetPath: string, from = workspace) =>
    (await localDocumentHandlers.statLocalPath({ targetPath, workspace: from })).isInWorkspace
  expect(
    await Promise.all([
      lies('out/a.md'),
      lies('~/work/out/a.md', '~/work'),
      lies('out/b.md'),
      lies('~/secret.md'),
      lies('~/work/out/a.md', ''),
    ]),
  ).toEqual([true, true, false, false, false])
})
