/** The numbers of copied lists. */
import { writeChineseNumber } from '#shared/chineseNumbers.ts'
import { writeLetter, writeRoman } from '#shared/listNumbers.ts'

const LETTERS = /^a$|(?:alpha|latin)/i
/** By the `type` of a list, or the style that stands for it. Points without a number have others. */
const STYLES: readonly (readonly [RegExp, (number: number) => string | undefined])[] = [
  [/^1$|decimal/, String],
  [LETTERS, writeLetter],
  [/^i$|roman/i, writeRoman],
  [/chinese|ideographic/, writeChineseNumber],
]

const readStyle = (part: Element) =>
  /list-style(?:-type)?:([^;]*)/.exec(part.getAttribute('style') ?? '')?.[1]?.trim() ?? part.getAttribute('type')

function writeNumber(number: number, style: string): string {
  const write = STYLES.find(([name]) => name.test(style))?.[1]
  if (!write || Number.isNaN(number)) return ''
  const written = write(number) ?? String(number)
  return `${/^[AI]$|upper/.test(style) ? written.toUpperCase() : written}${write === writeChineseNumber ? '、' : '. '}`
}

/** Lines of code are counted, too, and nobody means that. */
const CODE = 'pre, code, [style*="mono"]'
/** As much of what follows tells that both texts are the same. */
const NEAR = 8
/** Menus and tabs. */
const HAS_NO_NUMBER = /display:(?! ?list-item)/

const countLists = (place: Element | null): number => (place ? 1 + countLists(place.parentElement!.closest('ol')) : 0)

/**
 * Of a list that the copy begins in, browsers don't tell how many items stood before: the third step would be "1.". Options are
 * copied from A on, and lists that go on after a break from there.
 */
function numberItems(list: Element, copied: string): [item: Element, number: string][] {
  const items = [...list.children].filter(({ localName }) => localName === 'li')
  const [start, style, words] = [list.getAttribute('start'), readStyle(list) ?? '1', list.textContent.trim()]
  const isReversed = list.hasAttribute('reversed')
  const isCut = isReversed && !start ? copied.endsWith(words) : copied.startsWith(words)
  let next = isReversed ? items.length : 1
  if (start) next = Number(start)
  else if (isCut && !LETTERS.test(style)) next = Number.NaN
  return items.map((item) => {
    const number = Number(item.getAttribute('value') ?? next)
    next = number + (isReversed ? -1 : 1)
    const isCounted = item.textContent.trim() && !HAS_NO_NUMBER.test(item.getAttribute('style') ?? '')
    return [item, isCounted ? writeNumber(number, readStyle(item) ?? style) : '']
  })
}

/**
 * Browsers leave the numbers of lists out of the plain text, and nobody could answer "17题选AC". All other programs write them
 * there. By their places in the text.
 */
export function findListNumbers(text: string, html: string): Map<number, string> {
  const found = new Map<number, string>()
  if (!/<ol\b/i.test(html)) return found
  const { body } = new DOMParser().parseFromString(html, 'text/html')
  for (const style of body.querySelectorAll('style, script')) style.remove()
  for (const picture of body.querySelectorAll('img')) picture.replaceWith(picture.alt)
  const copied = body.textContent.trim()
  const lists = [...body.querySelectorAll('ol')].filter((list) => !list.closest(CODE))
  const numbers = new Map(lists.flatMap((list) => numberItems(list, copied)))
  const items = [...body.querySelectorAll('ol > li')].filter((item) => numbers.get(item))
  // Whoever copies one item wants its words.
  if (items.length === 1 && items[0]!.textContent.trim() === copied) return found
  const outermost = Math.min(...items.map(countLists))
  for (const item of items) item.prepend('\0')
  const parts = body.textContent.replace(/\s/g, '').split('\0')
  const places = [...text.matchAll(/\S/g)].map(({ index }) => index)
  // Fields of a form further down tell what is written in them in the plain text alone.
  const last = parts.pop()!.slice(0, NEAR)
  if (
    !text
      .replace(/\s/g, '')
      .toLowerCase()
      .startsWith((parts.join('') + last).toLowerCase())
  )
    return found
  let passed = 0
  for (const [index, item] of items.entries()) {
    passed += parts[index]!.length
    found.set(places[passed]!, ' '.repeat(3 * (countLists(item) - outermost)) + numbers.get(item)!)
  }
  return found
}
