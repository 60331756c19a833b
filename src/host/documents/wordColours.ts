/** For a preview: which words, paragraphs and cells somebody coloured or highlighted. Readers pass over it. */
import type { SettingReader } from './wordStyles.ts'
import { findElement, listElements, parseXml, readWritten, type XmlElement, type XmlTree } from './wordXml.ts'

/** Red, green and blue, each up to 255. */
type Colour = readonly number[]

const BLACK = [0, 0, 0]
const WHITE = [255, 255, 255]
const MARKERS: Partial<Record<string, string>> = {
  yellow: 'ffff00',
  green: '00ff00',
  cyan: '00ffff',
  magenta: 'ff00ff',
  blue: '0000ff',
  red: 'ff0000',
  darkBlue: '000080',
  darkCyan: '008080',
  darkGreen: '008000',
  darkMagenta: '800080',
  darkRed: '800000',
  darkYellow: '808000',
  darkGray: '808080',
  lightGray: 'c0c0c0',
  black: '000000',
}

const readColour = (code = ''): Colour | undefined =>
  /^[\da-f]{6}$/i.test(code) ? code.match(/../g)!.map((part) => Number.parseInt(part, 16)) : undefined
const writeColour = (colour: Colour | undefined): string =>
  (colour ?? []).map((part) => Math.round(part).toString(16).padStart(2, '0')).join('')
const mix = (one: Colour, other: Colour, share: number): Colour =>
  one.map((part, at) => part + (other[at]! - part) * share)

/** As eyes see it, up to 1. */
function measureLight(colour: Colour): number {
  const [red, green, blue] = colour.map((part) => (part / 255) ** 2.2) as [number, number, number]
  return 0.2126 * red + 0.7152 * green + 0.0722 * blue
}
function measureContrast(one: Colour, other: Colour): number {
  const [dark, light] = [measureLight(one), measureLight(other)].sort((a, b) => a - b) as [number, number]
  return (light + 0.05) / (dark + 0.05)
}

/** What was pasted from web pages often has a white ground, which is none. Word's own button makes a pattern of 15 % black. */
export function readGround(properties: XmlElement | undefined): Colour | undefined {
  const { 'w:val': pattern = '', 'w:color': dots, 'w:fill': fill } = findElement(properties, 'w:shd')?.attribs ?? {}
  const share = pattern === 'solid' ? 1 : Number(/^pct(\d+)$/.exec(pattern)?.[1] ?? 0) / 100
  const ground = mix(readColour(fill) ?? WHITE, readColour(dots) ?? BLACK, share)
  return ground.every((part) => part > 0xf9) ? undefined : ground
}

const DARK_GROUND = 0.25
const LEAST_CONTRAST = 3
/**
 * Nearly black and white words are as dark or light as their ground asks for: white ones may have stood on a ground that only a
 * style of their table tells. Others keep their colour, as far as they can be read.
 */
function chooseInk(wanted: Colour | undefined, ground: Colour): Colour | undefined {
  const isDark = measureLight(ground) < DARK_GROUND
  if (!wanted || wanted.every((part) => part < 0x40) || wanted.every((part) => part > 0xe0))
    return isDark ? WHITE : undefined
  let ink = wanted
  while (measureContrast(ink, ground) < LEAST_CONTRAST) ink = mix(ink, isDark ? WHITE : BLACK, 0.1)
  return ink
}

/** Name the beginning of a paragraph or a cell, as a bookmark does, with the colour of its ground. */
export const GROUND = 'ground:'
export const CELL_GROUND = 'cell:'

const writePlace = (name: string) => parseXml(`<w:bookmarkStart w:name="${name}"/>`).children

/**
 * Readers know only the names of markers: what a run looks like becomes one, such as "ff0000-ffff00" for red on yellow, and is added
 * to `looks`.
 */
export function drawColours(tree: XmlTree, read: SettingReader, looks: Set<string>): void {
  function drawRun(run: XmlElement, around: Colour, ink: string | undefined): void {
    if (!readWritten([run])) return
    const properties = findElement(run, 'w:rPr')
    const ground = readColour(MARKERS[read(run, 'w:rPr', 'w:highlight') ?? '']) ?? readGround(properties)
    const chosen = chooseInk(readColour(read(run, 'w:rPr', 'w:color')) ?? readColour(ink), ground ?? around)
    const look = `${writeColour(chosen)}-${writeColour(ground)}`
    if (look === '-') return
    looks.add(look)
    const [drawn] = parseXml(`<w:rPr><w:highlight w:val="${look}"/></w:rPr>`).children as [XmlElement]
    if (properties) properties.children.unshift(...drawn.children)
    else run.children.unshift(drawn)
  }

  /** `page` is what all stands on, `around` the ground of the paragraph. The words of a text box come below that. */
  function draw(parent: XmlTree | XmlElement, page: Colour, around = page, ink?: string): void {
    for (const element of listElements(parent)) {
      if (element.name === 'w:r') {
        drawRun(element, around, ink)
        draw(element, page)
      } else if (element.name === 'w:p') {
        const ground = readGround(findElement(element, 'w:pPr'))
        draw(element, page, ground, read(element, 'w:rPr', 'w:color'))
        if (ground) element.children.unshift(...writePlace(GROUND + writeColour(ground)))
      } else if (element.name === 'w:tc') {
        const ground = readGround(findElement(element, 'w:tcPr'))
        draw(element, ground ?? page)
        if (ground) element.children.unshift(...writePlace(CELL_GROUND + writeColour(ground)))
      } else draw(element, page, around, ink)
    }
  }
  draw(tree, WHITE)
}
