/** Rendered text in which files of this machine can be opened. `handleMarkdownActionClick` reads the classes and data back. */
import { isGatewayManagedImageUrl } from '#shared/chat/media.ts'
import { isHtmlFilePath, isPreviewableLocalDocumentPath } from '../../files/contentFiles.ts'
import { fileNameOf, locateMedium } from '../../files/localMedia.ts'
import {
  extractStandaloneLocalDocumentPaths,
  isExplicitOpenableLocalPath,
  isShownPicture,
  isSupportedLocalPathReference,
  normalizeLocalFileLinkHref,
  normalizeExplicitOpenableCodePath,
  readDocumentPathsOfText,
  resolveMarkdownAnchorLocalPath,
} from './localFileReferences.ts'

export interface FileActionOptions {
  /** Relative paths are taken from here. */
  workspacePath?: string
  /** Pages can be published as cases. */
  casePublishable?: boolean
  /** Where the host serves pictures of this machine. */
  mediaAddress?: string
  /** Whether a path names a file of this machine. Much that looks like one is a route, a pattern or a comment. */
  isThere?: (path: string) => boolean
}

type FileAction = 'preview-document-local' | 'open-directory' | 'publish-html-case'

const PREVIEW: FileAction = 'preview-document-local'
const SVG = 'http://www.w3.org/2000/svg'

function build(name: string, className: string, ...children: (Node | string)[]): HTMLElement {
  const element = document.createElement(name)
  element.className = className
  element.append(...children)
  return element
}

function buildIcon(symbol: string): SVGElement {
  const icon = document.createElementNS(SVG, 'svg')
  icon.setAttribute('class', 'icon iconfont-icon chat-inline-file-action-icon')
  icon.setAttribute('aria-hidden', 'true')
  icon.append(document.createElementNS(SVG, 'use'))
  icon.firstElementChild!.setAttribute('href', `#${symbol}`)
  return icon
}

function buildFileActionButton(action: FileAction, path: string, label: string, symbol: string): HTMLElement {
  const button = build(
    'button',
    'chat-inline-file-action',
    buildIcon(symbol),
    build('span', 'chat-inline-file-action-label', label),
  )
  button.setAttribute('type', 'button')
  Object.assign(button.dataset, { path, action })
  if (action !== 'open-directory') for (const name of ['title', 'aria-label']) button.setAttribute(name, label)
  // Whoever comes from button to button hears which file is meant.
  button.setAttribute('aria-description', fileNameOf(path))
  return button
}

function buildFileActions(path: string, casePublishable: boolean): HTMLElement[] {
  if (!isPreviewableLocalDocumentPath(path))
    return [buildFileActionButton('open-directory', path, '打开目录', 'icon-wenjian3')]
  const preview = buildFileActionButton(PREVIEW, path, '点击预览', 'icon-gongsijieshao')
  return casePublishable && isHtmlFilePath(path)
    ? [preview, buildFileActionButton('publish-html-case', path, '发布为案例', 'icon-doc')]
    : [preview]
}

const buildPathCode = (path: string) => build('code', 'is-local-path', path)

function linkFiles(fragment: DocumentFragment, workspacePath: string): void {
  for (const link of fragment.querySelectorAll<HTMLAnchorElement>('a[href]:not(.is-local-file-link)')) {
    const path = resolveMarkdownAnchorLocalPath(link.getAttribute('href')!, workspacePath)
    if (!path) continue
    const isPreviewable = isPreviewableLocalDocumentPath(path)
    link.classList.add('is-local-file-link')
    Object.assign(link.dataset, { path, action: isPreviewable ? PREVIEW : 'open-directory' })
    link.setAttribute('href', '#')
    link.removeAttribute('target')
    link.removeAttribute('rel')
    link.title = isPreviewable ? '点击预览' : '打开目录'
  }
}

/** No page may load a picture of this machine by its path. Where the host doesn't serve it, it stands there as the file that it is. */
function placePictures(fragment: DocumentFragment, { workspacePath = '', mediaAddress = '' }: FileActionOptions): void {
  for (const picture of fragment.querySelectorAll('img')) {
    const address = picture.getAttribute('src') ?? ''
    const path = normalizeLocalFileLinkHref(address)
    if (isGatewayManagedImageUrl(address) || !isShownPicture(path, workspacePath)) continue
    if (!mediaAddress) {
      picture.replaceWith(buildPathCode(path))
      continue
    }
    picture.dataset.path = path
    picture.src = locateMedium(mediaAddress, path, workspacePath)
  }
}

/** The path of a document becomes code, and so gets its buttons. */
function markStandalonePaths(
  fragment: DocumentFragment,
  { workspacePath = '', isThere = () => false }: FileActionOptions,
): void {
  const walker = document.createTreeWalker(fragment, NodeFilter.SHOW_TEXT)
  const texts: Text[] = []
  while (walker.nextNode()) texts.push(walker.currentNode as Text)
  for (const text of texts) {
    const { data, parentElement } = text
    if (
      !parentElement ||
      !/[~/\\:]/.test(data) ||
      parentElement.closest('code, pre, a, button, .chat-inline-file-action-inline, .chat-inline-file-action-row')
    )
      continue
    // "/docs/guide.html" may as well be a page of some web site.
    const paths = readDocumentPathsOfText(data, workspacePath).filter(
      (path) => !isExplicitOpenableLocalPath(path) || isThere(path),
    )
    if (paths.length === 0) continue
    let rest = data
    const parts = paths.flatMap((path) => {
      const [before, after] = rest.includes(path)
        ? [rest.slice(0, rest.indexOf(path)), rest.slice(rest.indexOf(path) + path.length)]
        : ['', '']
      rest = after
      return [before, buildPathCode(path)]
    })
    text.replaceWith(...[...parts, rest].filter((part) => part !== ''))
  }
}

/** Code that lists documents becomes a list of them. */
function splitPathLists(
  fragment: DocumentFragment,
  { workspacePath = '', isThere = () => false }: FileActionOptions,
): void {
  for (const code of fragment.querySelectorAll('code')) {
    if (code.closest('.chat-inline-local-path-list')) continue
    const paths = extractStandaloneLocalDocumentPaths(code.textContent, workspacePath)
    if (paths.length < 2 || !paths.every(isThere)) continue
    const block = code.closest('pre')
    const element = block ? 'div' : 'span'
    const rows = paths.map((path) => build(element, 'chat-inline-local-path-row', buildPathCode(path)))
    ;(block ?? code).replaceWith(build(element, `chat-inline-local-path-list${block ? ' is-block' : ''}`, ...rows))
  }
}

/** "*.md" means many files, "地毯1.4*2米.csv" is the name of one. */
const NO_PATH = /(?<!\d)\*|\*(?!\d)|[?"<>|]|^[\\/]{2}/

/** The path that code is, and not one that it mentions. Asking for a file of another machine would tell that one who is asking. */
function readWholePath(code: HTMLElement, workspacePath: string): string {
  const path = normalizeExplicitOpenableCodePath(code.textContent)
  return NO_PATH.test(path) || !isSupportedLocalPathReference(path, workspacePath) ? '' : path
}

function addButtons(
  fragment: DocumentFragment,
  { workspacePath = '', casePublishable = false, isThere = () => false }: FileActionOptions,
): void {
  for (const code of fragment.querySelectorAll('code')) {
    const path = readWholePath(code, workspacePath)
    if (!path || code.nextElementSibling?.classList.contains('chat-inline-file-action-inline')) continue
    // What stood there as text is marked already, and results of agents may lie with a colleague.
    const isFile = code.classList.contains('is-local-path') || !isExplicitOpenableLocalPath(path) || isThere(path)
    if (!isFile) continue
    code.classList.add('is-local-path')
    if (isPreviewableLocalDocumentPath(path)) {
      code.classList.add('is-openable-path')
      Object.assign(code.dataset, { path, action: PREVIEW })
    }
    const block = code.closest('pre')
    if (!block) {
      code.after(build('span', 'chat-inline-file-action-inline', ...buildFileActions(path, casePublishable)))
    } else if (!block.closest('.chat-local-file-reference')) {
      const reference = build('div', 'chat-local-file-reference')
      block.replaceWith(reference)
      block.classList.add('chat-local-file-reference-path')
      reference.append(block, build('div', 'chat-inline-file-action-row', ...buildFileActions(path, casePublishable)))
    }
  }
}

/** Doing it twice changes nothing. */
export function addFileActions(fragment: DocumentFragment, options: FileActionOptions): void {
  linkFiles(fragment, options.workspacePath ?? '')
  placePictures(fragment, options)
  markStandalonePaths(fragment, options)
  splitPathLists(fragment, options)
  addButtons(fragment, options)
}
