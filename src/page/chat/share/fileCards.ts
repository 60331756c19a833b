/** Cards in place of the paths that a reply names: who reads a shared page does not have this machine. */
import { readMediumKind } from '#shared/chat/fileTypes.ts'
import { markCells } from '../../text/copiedCells.ts'
import { html } from '../../text/markup.ts'
import type { Markup } from '../../text/markup.ts'
import { frameTables } from '../../text/tables.ts'
import { normalizeLocalFileLinkHref } from '../rendering/localFileReferences.ts'
import { escapePattern, PUBLIC_ADDRESS, trimShareLocalFilePathCandidate } from './sharedFiles.ts'
import type { SharedFile } from './sharedFiles.ts'
import { drawFileIcon, SHARE_LOCAL_FILE_ACTION_ICON_URLS } from './sharedIcons.ts'

const drawCard = ({ name, meta }: SharedFile, action: keyof typeof SHARE_LOCAL_FILE_ACTION_ICON_URLS, label: string) =>
  html` <span class="share-inline-local-file__icon-wrap">
      <img class="share-inline-local-file-icon" src="${drawFileIcon(name)}" alt="${name}" loading="lazy"
    /></span>
    <span class="share-inline-local-file__copy">
      <strong class="share-inline-local-file__name">${name}</strong
      ><span class="share-inline-local-file__meta">${meta}</span></span
    >
    <span class="share-inline-local-file__action" aria-hidden="true">
      <img
        class="share-inline-local-file__action-icon"
        src="${SHARE_LOCAL_FILE_ACTION_ICON_URLS[action]}"
        alt="${label}"
        loading="lazy"
    /></span>`

/** Browsers show no such document. Its address has letters and digits alone, and would give "file-28f0b134.docx". */
const IS_KEPT = /\.(?:docx|xlsx?)$/i

/** `block`: on a line of its own. A document that the page can show opens there; any other one, and without scripts all, by its address. */
export function buildShareInlineLocalFileHtml(file: SharedFile, { block = false } = {}): Markup {
  const { name, url, previewId } = file
  const style = `share-inline-local-file${block ? ' is-block' : ''}${previewId && ' is-previewable'}`
  return html`<a
    class="${style}"
    href="${url}"
    target="_blank"
    rel="noopener noreferrer"
    title="${name}"
    aria-label="${name}"
    ${IS_KEPT.test(name) && html` download="${name}"`}
    ${previewId !== '' && html` data-share-preview-id="${previewId}"`}
    >${previewId ? drawCard(file, 'preview', '点击预览') : drawCard(file, 'download', '点击打开')}</a
  >`
}

/** Sums and short code, which no end of a page may tear. */
const WHOLE_LINES = 20
const markShortCode = (markup: string): string =>
  markup.replace(/<pre>(?=(.*?)<\/pre>)/gs, (start, code: string) =>
    code.split('\n').length > WHOLE_LINES ? start : '<pre class="is-whole">',
  )

function parse(markup: string): DocumentFragment {
  const template = document.createElement('template')
  template.innerHTML = markup
  return template.content
}
function mapPaths(files: readonly SharedFile[]): Map<string, SharedFile> {
  const byPath = new Map<string, SharedFile>()
  for (const file of files) {
    for (const path of [file.referencePath, file.path].map(trimShareLocalFilePathCandidate))
      if (path && !byPath.has(path)) byPath.set(path, file)
  }
  return byPath
}

/** The HTML of a reply with a card wherever it names one of the files. Links and pictures that only this machine has become plain words. */
export function decorateShareMarkdownWithLocalFiles(drawn: string, files: readonly SharedFile[]): string {
  const markup = markShortCode(frameTables(drawn, 'share-table'))
  if (files.length === 0 && !/<(?:a |img |td)/.test(markup)) return markup
  const content = parse(markup)
  markCells(content)
  const byPath = mapPaths(files)
  const drawFile = (file: SharedFile, block = false) => parse(buildShareInlineLocalFileHtml(file, { block }).markup)

  for (const link of content.querySelectorAll('a')) {
    const target = link.getAttribute('href') ?? ''
    const file = byPath.get(trimShareLocalFilePathCandidate(normalizeLocalFileLinkHref(target)))
    if (file) link.replaceWith(drawFile(file))
    else if (!PUBLIC_ADDRESS.test(target)) link.replaceWith(...link.childNodes)
  }
  for (const image of content.querySelectorAll('img')) {
    const source = image.getAttribute('src') ?? ''
    const file = byPath.get(trimShareLocalFilePathCandidate(normalizeLocalFileLinkHref(source)))
    if (file) image.src = file.url
    else if (!PUBLIC_ADDRESS.test(source)) image.replaceWith(image.alt)
  }
  for (const code of content.querySelectorAll('code')) {
    const file = byPath.get(trimShareLocalFilePathCandidate(code.textContent))
    const block = code.parentElement?.matches('pre') ? code.parentElement : undefined
    // A link in a link is none.
    if (file && !code.closest('a')) (block ?? code).replaceWith(drawFile(file, block !== undefined))
  }

  const named = [...byPath].filter(([, { name }]) => readMediumKind(name) !== 'image').map(([path]) => path)
  if (named.length > 0) {
    const paths = named.toSorted((one, other) => other.length - one.length)
    const anyPath = new RegExp(`(${paths.map(escapePattern).join('|')})`)
    const walker = document.createTreeWalker(content, NodeFilter.SHOW_TEXT)
    const texts: Text[] = []
    while (walker.nextNode()) texts.push(walker.currentNode as Text)
    for (const text of texts.filter(({ parentElement }) => !parentElement?.closest('a, code'))) {
      const pieces = text.data.split(anyPath)
      if (pieces.length > 1)
        text.replaceWith(...pieces.map((piece, index) => (index % 2 ? drawFile(byPath.get(piece)!) : piece)))
    }
  }
  const holder = document.createElement('div')
  holder.append(content)
  return holder.innerHTML
}
