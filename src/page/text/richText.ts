import { cutText } from '#shared/values.ts'
import { resolveApiBaseUrl } from '../launcher/buildValues.ts'
import { escapeHtml } from './markup.ts'

/** Rich text from forms and servers, reduced to what screens may show: its nodes are built anew from the lists below. */

const ALLOWED_TAGS = new Set([
  'a',
  'blockquote',
  'br',
  'code',
  'em',
  'h1',
  'h2',
  'h3',
  'h4',
  'h5',
  'h6',
  'hr',
  'img',
  'li',
  'ol',
  'p',
  'pre',
  's',
  'span',
  'strong',
  'table',
  'tbody',
  'td',
  'th',
  'thead',
  'tr',
  'u',
  'ul',
])
const BLOCK_TAGS = new Set([
  'blockquote',
  'div',
  'h1',
  'h2',
  'h3',
  'h4',
  'h5',
  'h6',
  'li',
  'ol',
  'p',
  'pre',
  'table',
  'tr',
  'ul',
])
const STRIP_CONTENT_TAGS = new Set(['script', 'style', 'iframe', 'object', 'embed', 'link', 'meta'])
const RENAMED_TAGS: Readonly<Record<string, string>> = { b: 'strong', i: 'em' }
const MEANINGFUL = 'br, hr, img, li, ul, ol, table, thead, tbody, tr, th, td, pre, code'
const LONGEST_CAPTION = 180

const normalizeSource = (value: unknown) =>
  String(value ?? '')
    .replace(/\r\n?/g, '\n')
    .trim()
const TAG = /<\/?([a-z][a-z\d]*)(?=[\s/>])[^<]*>/gi
/** "Li Lei <lilei@a.test>" and "List<String>" are plain text. */
const looksLikeHtml = (text: string): boolean =>
  [...text.matchAll(TAG)].some(([, tag]) => !(document.createElement(tag!) instanceof HTMLUnknownElement))
/** The document is inert: nothing in it runs or loads. */
const parse = (html: string) => new DOMParser().parseFromString(html, 'text/html')

function convertPlainTextToRichTextHtml(text: string): string {
  const blocks = text
    .split(/\n{2,}/)
    .map((block) => block.trim())
    .filter(Boolean)
  return blocks.map((block) => `<p>${block.split('\n').map(escapeHtml).join('<br>')}</p>`).join('')
}

/** HTML that is safe to show and to send on; plain text becomes paragraphs. */
export function normalizeRichTextHtml(value: unknown): string {
  const source = normalizeSource(value)
  if (!source) return ''
  const { body } = parse(looksLikeHtml(source) ? source : convertPlainTextToRichTextHtml(source))
  const container = body.ownerDocument.createElement('div')
  container.append(...sanitizeChildren(body))
  return container.innerHTML.trim()
}

const sanitizeChildren = (parent: Node): Node[] => [...parent.childNodes].flatMap(sanitizeNode)

function sanitizeNode(node: Node): Node[] {
  if (node.nodeType === Node.TEXT_NODE) return [node.ownerDocument!.createTextNode(node.textContent ?? '')]
  if (node.nodeType !== Node.ELEMENT_NODE) return []
  const source = node as HTMLElement
  const written = source.localName.toLowerCase()
  if (!written || STRIP_CONTENT_TAGS.has(written)) return []
  const tag = RENAMED_TAGS[written] ?? written
  if (!ALLOWED_TAGS.has(tag)) return sanitizeChildren(source)

  const element = source.ownerDocument.createElement(tag)
  if (tag === 'br' || tag === 'hr') return [element]
  if (tag === 'img') return dressImage(element, source) ? [element] : []
  const children = sanitizeChildren(source)
  if (tag === 'a') {
    const href = sanitizeHref(source.getAttribute('href'))
    if (!href) return children
    setAttributes(element, { href, target: '_blank', rel: 'noopener noreferrer' })
  }
  const style = tag === 'span' ? readSpanStyle(source) : /^(?:p|h[1-6])$/.test(tag) ? readBlockStyle(source) : ''
  if (tag === 'span' && !style) return children
  setAttributes(element, { style })
  element.append(...children)
  return (tag === 'a' || BLOCK_TAGS.has(tag)) && !hasMeaningfulChildren(element) ? [] : [element]
}

const hasMeaningfulChildren = (element: Element) =>
  (element.textContent ?? '').trim() !== '' || element.querySelector(MEANINGFUL) !== null

function setAttributes(element: Element, attributes: Record<string, string>): void {
  for (const [name, value] of Object.entries(attributes)) if (value) element.setAttribute(name, value)
}

function dressImage(image: Element, source: HTMLElement): boolean {
  const src = sanitizeImageSrc(source.getAttribute('src'))
  const caption = (name: string) => cutText((source.getAttribute(name) ?? '').trim(), LONGEST_CAPTION)
  setAttributes(image, {
    src,
    alt: caption('alt'),
    title: caption('title'),
    width: normalizeImageDimension(source.getAttribute('width') || getInlineStyleDeclaration(source, 'width')),
    'data-align': normalizeContentAlign(source.getAttribute('data-align') || source.getAttribute('align')) || 'left',
  })
  return src !== ''
}

// ---- addresses

function resolveRichTextBaseUrls(): string[] {
  const bases = [resolveApiBaseUrl(), /^https?:/.test(location.origin) ? location.origin : '']
  return bases.filter(Boolean).map((base) => base.replace(/\/?$/, '/'))
}

function sanitizeHref(value: string | null): string {
  const address = (value ?? '').trim()
  if (!address) return ''
  const url = URL.parse(address, /^https?:/.test(location.origin) ? location.origin : resolveRichTextBaseUrls()[0])
  return url && ['http:', 'https:', 'mailto:', 'tel:'].includes(url.protocol) ? url.href : ''
}

/** On machines of the user's own network there may be no encryption to switch to. */
const shouldPreserveHttpImageUrl = (hostname: string) =>
  /^(?:localhost|127\.0\.0\.1|\[::1\])$|^(?:10|192\.168|172\.(?:1[6-9]|2\d|3[01]))\./.test(hostname)

function normalizeImageUrl(address: string, base?: string): string {
  const url = URL.parse(address, base)
  if (!url || !/^https?:$/.test(url.protocol)) return ''
  if (url.protocol === 'http:' && !shouldPreserveHttpImageUrl(url.hostname)) url.protocol = 'https:'
  return url.href
}

export function sanitizeImageSrc(value: string | null): string {
  const address = (value ?? '').trim()
  if (!address || /^data:/i.test(address)) return ''
  if (address.startsWith('//')) return normalizeImageUrl(`https:${address}`)
  if (/^https?:\/\//i.test(address)) return normalizeImageUrl(address)
  return (
    resolveRichTextBaseUrls()
      .map((base) => normalizeImageUrl(address, base))
      .find(Boolean) ?? ''
  )
}

// ---- styles

function getInlineStyleDeclaration(element: HTMLElement, property: string): string {
  const written = (element.getAttribute('style') ?? '')
    .split(';')
    .map((declaration) => declaration.trim())
    .findLast((declaration) => declaration.split(':', 1)[0]!.trim().toLowerCase() === property)
  return written?.slice(written.indexOf(':') + 1).trim() || element.style?.getPropertyValue(property) || ''
}

const withoutQuotes = (value: string | null) => (value ?? '').replace(/["']/g, '').trim()

export function normalizeTextColor(value: string): string {
  const color = withoutQuotes(value)
  if (/^#(?:[\da-f]{3}|[\da-f]{6})$/i.test(color)) return color.toLowerCase()
  return /^rgba?\(\s*\d{1,3}\s*(?:,\s*\d{1,3}\s*){2}(?:,\s*(?:0|1|0?\.\d+)\s*)?\)$/i.test(color) ? color : ''
}

/** The number of a length, when it lies within the bounds. */
function readPixels(value: string | null, form: RegExp, least: number, most: number): string {
  const number = Number(form.exec(withoutQuotes(value))?.[1])
  return number >= least && number <= most ? String(number) : ''
}
export const normalizeFontSize = (value: string) => readPixels(value, /^(\d{1,2})px$/i, 10, 32)
export const normalizeImageDimension = (value: string) => readPixels(value, /^(\d{2,4})(?:px)?$/i, 24, 4096)

export function normalizeContentAlign(value: string | null): string {
  const align = (value ?? '').trim().toLowerCase()
  return ['left', 'center', 'right', 'justify'].includes(align) ? align : ''
}

function readSpanStyle(element: HTMLElement): string {
  const color = normalizeTextColor(getInlineStyleDeclaration(element, 'color'))
  const size = normalizeFontSize(getInlineStyleDeclaration(element, 'font-size'))
  return [color && `color: ${color}`, size && `font-size: ${size}px`].filter(Boolean).join('; ')
}

function readBlockStyle(element: HTMLElement): string {
  const align = normalizeContentAlign(getInlineStyleDeclaration(element, 'text-align'))
  return align && `text-align: ${align}`
}

// ---- plain text

function readPlainText(node: Node): string {
  if (node.nodeType === Node.TEXT_NODE) return node.textContent ?? ''
  if (node.nodeType !== Node.ELEMENT_NODE) return ''
  const tag = (node as Element).localName.toLowerCase()
  if (tag === 'br' || tag === 'hr') return '\n'
  return [...node.childNodes].map(readPlainText).join('') + (BLOCK_TAGS.has(tag) ? '\n' : '')
}

export function extractPlainTextFromRichText(value: unknown): string {
  const source = normalizeSource(value)
  if (!looksLikeHtml(source)) return source.replace(/\n{3,}/g, '\n\n').trim()
  return readPlainText(parse(source).body)
    .replaceAll('\u00a0', ' ')
    .replace(/(?<![ \t])[ \t]+\n/g, '\n')
    .replace(/\n{3,}/g, '\n\n')
    .replace(/[ \t]{2,}/g, ' ')
    .trim()
}

export function createRichTextExcerpt(value: unknown, maxLength = 160): string {
  const text = extractPlainTextFromRichText(value)
  return text.length <= maxLength ? text : `${cutText(text, maxLength - 1).trim()}…`
}
