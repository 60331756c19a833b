/** What other programs say in ways that the kit, or a finished description, knows nothing of. */
import { writePlacedTexts } from '#shared/raisedSigns.ts'
import { isLoopbackHostname } from '#shared/url.ts'
import { listPlacedTexts } from '../placedTexts.ts'
import { normalizeContentAlign, normalizeFontSize, normalizeTextColor, sanitizeImageSrc } from '../richText.ts'

const BLOCKS =
  'address, article, blockquote, center, dd, div, dl, dt, figure, h1, h2, h3, h4, h5, h6, hr, img, li, ol, p, pre, section, table, ul'
/** Word writes these by their names. */
const NAMED_COLORS: Record<string, string> = {
  aqua: '#00ffff',
  blue: '#0000ff',
  fuchsia: '#ff00ff',
  gray: '#808080',
  green: '#008000',
  lime: '#00ff00',
  maroon: '#800000',
  navy: '#000080',
  olive: '#808000',
  purple: '#800080',
  red: '#ff0000',
  silver: '#c0c0c0',
  teal: '#008080',
  yellow: '#ffff00',
}

/** Blocks of code have each line in an element of its own in WeChat's articles, which would run together. */
function writeLines(code: Element): void {
  for (const end of code.querySelectorAll('br')) end.replaceWith('\n')
  const lines = [...code.querySelectorAll(':scope > code, :scope > div')]
  if (lines.length > 1) code.textContent = lines.map((line) => line.textContent.replace(/\n$/, '')).join('\n')
}

/** WeChat's articles and many web pages have no paragraphs, and say beside their words where those stand. */
function makeParagraphs(content: DocumentFragment): void {
  for (const place of content.querySelectorAll('section, div, center, td, th'))
    if (place.textContent.trim() && !place.querySelector(BLOCKS) && !place.closest('pre')) {
      const paragraph = document.createElement('p')
      paragraph.append(...place.childNodes)
      place.append(paragraph)
    }
  for (const block of content.querySelectorAll<HTMLElement>('p, h1, h2, h3, h4, h5, h6')) {
    const place = block.closest<HTMLElement>('center, [align]:not(table), [style*="text-align"]')
    // A table that stands in the middle has its words where its cells say.
    if (!place || block.closest('td, th')?.contains(place) === false) continue
    const align = place.matches('center') ? 'center' : place.style.textAlign || place.getAttribute('align')
    // The kit puts the styles of a whole Word document behind those of its single paragraphs.
    if (normalizeContentAlign(align)) block.style.setProperty('text-align', align, 'important')
  }
}

/** The editor shows no colour and no size that readers won't see. */
function dressWords(words: HTMLElement): void {
  const { style } = words
  // What a browser copies has the looks of its page: pale letters, when that is dark.
  const isOfPage = words.getAttribute('style')!.includes('text-decoration-color: initial')
  const points = /^([\d.]+)pt$/.exec(style.fontSize)?.[1]
  const pixels = Math.round(points ? (Number(points) * 4) / 3 : parseFloat(style.fontSize))
  const size = normalizeFontSize(`${pixels}px`)
  style.fontSize = size && !isOfPage ? `${size}px` : ''
  style.color = isOfPage ? '' : normalizeTextColor(NAMED_COLORS[style.color] ?? style.color)
}

/** Parts of a table may stand alone in it, and nothing in it runs or loads. */
function parse(html: string): HTMLTemplateElement {
  const template = document.createElement('template')
  template.innerHTML = html
  return template
}

/** Pictures of Word's files and of previewed pages, which only this machine can show: for readers they would be holes. */
const findOwnPictures = (content: DocumentFragment): Element[] =>
  [...content.querySelectorAll('img[src]')].filter((image) => {
    const address = sanitizeImageSrc(image.getAttribute('src'))
    return !address || isLoopbackHostname(new URL(address).hostname)
  })
export const hasOwnPictures = (html: string): boolean => findOwnPictures(parse(html).content).length > 0

/** For `transformPastedHTML`. */
export function readPastedHtml(html: string): string {
  const template = parse(html)
  const { content } = template
  // Its own words.
  if (content.querySelector('[data-pm-slice]')) return html
  for (const picture of findOwnPictures(content)) picture.remove()
  for (const code of content.querySelectorAll('pre')) writeLines(code)
  const texts = listPlacedTexts(content)
  for (const [at, text] of writePlacedTexts(texts).entries()) texts[at]!.node.data = text
  for (const list of content.querySelectorAll('ul, ol'))
    if (!list.textContent.trim() && !list.querySelector('img')) list.remove()
  makeParagraphs(content)
  // The kit reads looks from spans alone.
  for (const strong of content.querySelectorAll(':is(strong, b, em, i)[style]')) {
    const words = document.createElement('span')
    words.setAttribute('style', strong.getAttribute('style')!)
    words.append(...strong.childNodes)
    strong.append(words)
  }
  for (const words of content.querySelectorAll<HTMLElement>('span[style]')) dressWords(words)
  return template.innerHTML
}
