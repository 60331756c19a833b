/** The numbers that Word puts before paragraphs by itself: 第四条, 1.1, (a). A document holds only the rules for them. */
import { writeChineseNumber } from '#shared/chineseNumbers.ts'
import { writeLetter, writeRoman } from '#shared/listNumbers.ts'
import {
  findElement,
  isElement,
  isOn,
  listElements,
  readPlain,
  readSetting,
  readTick,
  readWhole,
  type XmlElement,
} from './wordXml.ts'

export interface WordNumber {
  /** With the gap behind it; empty for a paragraph without a number. */
  text: string
  level: number
  /** "1.1" tells its place itself, "1." below "1." and whatever stands below a point only by its indentation. */
  needsIndent: boolean
}

interface Level {
  start: number
  format: string
  /** "%1.%2" */
  text: string
  gap: string
  /** Goes on counting unless a level up to this one came in between. */
  restartsAfter: number
  isLegal: boolean
  /** Paragraphs of this style stand on this level. */
  style: string | undefined
}
interface Numbering {
  levels: ReadonlyMap<number, Level>
  link: string | undefined
}
interface Instance {
  numbering: string
  starts: Map<number, number>
  levels: Map<number, Level>
}
interface Style {
  id?: string
  level?: number
  basedOn?: string
}

/** Whatever sign the document has. A hyphen would make "-5℃" of a point. */
export const POINT = '• '
/** Forms are ticked by their points, too, and what a tender marks with a star is a must. */
const TELLING_POINT = /^[□☐☑☒√✓✔✗✘★▲※]$/
const NO_NUMBER: WordNumber = { text: '', level: 0, needsIndent: false }
const MOST_LEVELS = 9
const MOST_STYLES = 20
/** Word's own limit. */
const MOST_TEXT = 255

// ---- the ways to count

const among = (signs: Iterable<string>) => (value: number) => [...signs][value - 1]
const within = (first: number, count: number) => (value: number) =>
  value >= 1 && value <= count ? String.fromCodePoint(first + value - 1) : undefined
const FORMAL: Readonly<Record<string, string>> = {
  一: '壹',
  二: '贰',
  三: '叁',
  四: '肆',
  五: '伍',
  六: '陆',
  七: '柒',
  八: '捌',
  九: '玖',
  十: '拾',
  百: '佰',
  千: '仟',
}

/** "一〇" */
const ideographs = (value: number) => String(value).replace(/\d/g, (digit) => '〇一二三四五六七八九'[Number(digit)]!)

const FORMATS: Readonly<Record<string, (value: number) => string | undefined>> = {
  none: () => '',
  decimalZero: (value) => String(value).padStart(2, '0'),
  lowerLetter: writeLetter,
  upperLetter: (value) => writeLetter(value)?.toUpperCase(),
  lowerRoman: writeRoman,
  upperRoman: (value) => writeRoman(value)?.toUpperCase(),
  chineseCounting: writeChineseNumber,
  chineseCountingThousand: writeChineseNumber,
  japaneseCounting: writeChineseNumber,
  taiwaneseCounting: writeChineseNumber,
  taiwaneseCountingThousand: writeChineseNumber,
  chineseLegalSimplified: (value) => writeChineseNumber(value).replace(/./g, (sign) => FORMAL[sign] ?? sign),
  ideographDigital: ideographs,
  japaneseDigitalTenThousand: ideographs,
  taiwaneseDigital: ideographs,
  ideographTraditional: among('甲乙丙丁戊己庚辛壬癸'),
  ideographZodiac: among('子丑寅卯辰巳午未申酉戌亥'),
  decimalEnclosedCircle: within(0x2460, 20),
  decimalEnclosedCircleChinese: within(0x2460, 20),
  decimalEnclosedParen: within(0x2474, 20),
  decimalEnclosedFullstop: within(0x2488, 20),
  ideographEnclosedCircle: within(0x3280, 10),
  decimalFullWidth: (value) => String(value).replace(/\d/g, (digit) => String.fromCodePoint(0xff10 + Number(digit))),
  numberInDash: (value) => `- ${value} -`,
  chicago: among('* † ‡ § ** †† ‡‡ §§'.split(' ')),
}
/** Plain digits for whatever is rarer, or has run out of signs. "0001, 0002, 0003, ..." tells by its first number how long they are. */
export const writeNumber = (value: number, format: string): string =>
  (Object.hasOwn(FORMATS, format) ? FORMATS[format]!(value) : undefined) ??
  String(value).padStart(/^0{1,9}1(?=,)/.exec(format)?.[0].length ?? 0, '0')

// ---- the rules

/** The paragraphs of a patent are [0001], [0002]: what Word 2007 didn't know stands beside what it would write. */
const readOwnFormat = (element: XmlElement) =>
  findElement(element, 'mc:AlternateContent', 'mc:Choice', 'w:numFmt')?.attribs['w:format']

function readPoint(level: XmlElement): string {
  const text = readPlain(readSetting(level, 'w:lvlText') ?? '')
  const font = findElement(level, 'w:rPr', 'w:rFonts')?.attribs['w:ascii'] ?? ''
  // What goes on below a point has one that nobody sees.
  if (!text.trim()) return ''
  const sign = readTick(font, text.charCodeAt(0) % 0x100) ?? text
  return TELLING_POINT.test(sign) ? `${sign} ` : POINT
}

function readShown(level: XmlElement): string {
  // It only counts, for the "1.2" below it.
  if (isOn(findElement(level, 'w:rPr', 'w:vanish'))) return ''
  return readSetting(level, 'w:numFmt') === 'bullet'
    ? readPoint(level)
    : (readSetting(level, 'w:lvlText') ?? '').slice(0, MOST_TEXT)
}

function readLevel(element: XmlElement): Level {
  const text = readShown(element)
  return {
    start: readWhole(readSetting(element, 'w:start')) ?? 0,
    format: readOwnFormat(element) ?? readSetting(element, 'w:numFmt') ?? 'decimal',
    text,
    gap: readSetting(element, 'w:suff') === 'nothing' || text.endsWith('、') ? '' : ' ',
    restartsAfter: readWhole(readSetting(element, 'w:lvlRestart')) ?? MOST_LEVELS,
    isLegal: isOn(findElement(element, 'w:isLgl')),
    style: readSetting(element, 'w:pStyle'),
  }
}
/** "%1." and "%2." look the same. */
const looksLike = (level: Level, above: Level | undefined) =>
  above?.format === level.format && above.text.replace(/\d/g, '') === level.text.replace(/\d/g, '')
const readPlace = (element: XmlElement) => readWhole(element.attribs['w:ilvl']) ?? 0
const readLevels = (element: XmlElement) =>
  new Map(listElements(element, 'w:lvl').map((level) => [readPlace(level), readLevel(level)]))

function readInstance(element: XmlElement): Instance {
  const changes = listElements(element, 'w:lvlOverride')
  return {
    numbering: readSetting(element, 'w:abstractNumId') ?? '',
    starts: new Map(
      changes.flatMap((change) => {
        const start = readWhole(readSetting(change, 'w:startOverride'))
        return start === undefined ? [] : [[readPlace(change), start] as const]
      }),
    ),
    levels: new Map(
      changes.flatMap((change) =>
        listElements(change, 'w:lvl').map((level) => [readPlace(change), readLevel(level)] as const),
      ),
    ),
  }
}

function readStyle(element: XmlElement): Style {
  const properties = findElement(element, 'w:pPr', 'w:numPr')
  const [id, level, basedOn] = [
    readSetting(properties, 'w:numId'),
    readWhole(readSetting(properties, 'w:ilvl')),
    readSetting(element, 'w:basedOn'),
  ]
  return {
    ...(id !== undefined && { id }),
    ...(level !== undefined && { level }),
    ...(basedOn !== undefined && { basedOn }),
  }
}

const byId = <Value>(elements: readonly XmlElement[], id: string, read: (element: XmlElement) => Value) =>
  new Map(elements.map((element) => [element.attribs[id] ?? '', read(element)]))

/** Answers each paragraph's number by its properties. Paragraphs are asked about once, in their order. */
export function createWordNumbers(
  numberingPart: XmlElement | undefined,
  stylesPart: XmlElement | undefined,
): (properties: XmlElement) => WordNumber {
  const numberings = byId(listElements(numberingPart, 'w:abstractNum'), 'w:abstractNumId', (element): Numbering => ({
    levels: readLevels(element),
    link: readSetting(element, 'w:numStyleLink'),
  }))
  const instances = byId(listElements(numberingPart, 'w:num'), 'w:numId', readInstance)
  const styles = byId(listElements(stylesPart, 'w:style'), 'w:styleId', readStyle)
  const counts = new Map<Numbering, (number | undefined)[]>()
  const begun = new Set<string>()

  /** What a style says itself counts before what the styles below it say. */
  function readStyles(name: string | undefined): Style {
    let found: Style = {}
    for (
      let rest = MOST_STYLES, style = styles.get(name ?? '');
      style && rest > 0;
      rest -= 1, style = styles.get(style.basedOn ?? '')
    )
      found = { ...style, ...found }
    return found
  }

  /** Some numberings only name the style that has one. */
  function findNumbering(id: string): Numbering | undefined {
    const numbering = numberings.get(instances.get(id)?.numbering ?? '')
    const linked = numbering?.link === undefined ? undefined : styles.get(numbering.link)?.id
    return linked === undefined ? numbering : numberings.get(instances.get(linked)?.numbering ?? '')
  }

  return (properties) => {
    const styleName = readSetting(properties, 'w:pStyle')
    const style = readStyles(styleName)
    const id = readSetting(properties, 'w:numPr', 'w:numId') ?? style.id ?? ''
    const numbering = findNumbering(id)
    const instance = instances.get(id)
    if (!numbering || !instance) return NO_NUMBER

    const ofStyle =
      styleName === undefined ? undefined : [...numbering.levels].find(([, level]) => level.style === styleName)?.[0]
    const place = readWhole(readSetting(properties, 'w:numPr', 'w:ilvl')) ?? ofStyle ?? style.level ?? 0
    const levelAt = (at: number) => instance.levels.get(at) ?? numbering.levels.get(at)
    const level = levelAt(place)
    if (!level || place >= MOST_LEVELS) return NO_NUMBER

    const count = counts.get(numbering) ?? []
    counts.set(numbering, count)
    const start = instance.starts.get(place)
    const startsAnew = start !== undefined && !begun.has(`${id} ${place}`)
    begun.add(`${id} ${place}`)
    count[place] = startsAnew ? start : (count[place] ?? level.start - 1) + 1
    for (let below = place + 1; below < MOST_LEVELS; below += 1)
      if (place < (levelAt(below)?.restartsAfter ?? 0)) count[below] = undefined
    if (level.format === 'bullet') return { text: level.text, level: place, needsIndent: true }

    const text = level.text.replace(/%([1-9])/g, (_, digit: string) => {
      const at = Number(digit) - 1
      const shown = levelAt(at)
      const format = shown?.format ?? 'decimal'
      // "Section 1.01" below "Article I."
      const isPlain = level.isLegal && format !== 'decimalZero'
      return writeNumber(count[at] ?? shown?.start ?? 1, isPlain ? 'decimal' : format)
    })
    if (!text.trim()) return NO_NUMBER
    const above = Array.from({ length: place }, (_, at) => levelAt(at))
    const needsIndent = above.some((other) => other?.format === 'bullet' || looksLike(level, other))
    return { text: text + level.gap, level: place, needsIndent }
  }
}

/** What is text by now must not be counted once more. */
export function dropNumbers(numbering: XmlElement): void {
  for (const element of listElements(numbering, 'w:abstractNum')) {
    element.children = element.children.filter(
      (node) =>
        !isElement(node) ||
        node.name !== 'w:lvl' ||
        (readSetting(node, 'w:numFmt') === 'bullet' && readPoint(node) === POINT),
    )
  }
}
