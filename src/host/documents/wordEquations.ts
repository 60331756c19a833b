/** An equation as one would type it: (a+b)/c, x², √(y). `joinFormulas` puts it into its line. */
import { crownSigns, FUNCTION, hasFraction, GAP, joinFormulas, writeFraction } from '#shared/formulaSigns.ts'
import { lowerSigns, raiseSigns, writeTolerances } from '#shared/raisedSigns.ts'
import { writeNumber } from './wordNumbers.ts'
import {
  findElement,
  isElement,
  listElements,
  makeText,
  readSetting,
  readTexts,
  type XmlElement,
  type XmlNode,
} from './wordXml.ts'

const MOST_DEPTH = 60

const BRACKETS = String.raw`\((?:[^()]|\([^()]*\))*\)`
/** Characters that had to be written as entities count as one, and so does a gap to be filled in. */
const SINGLE = String.raw`&[^;]+;|${BRACKETS}|（\s*）|_+|.`
const SMALL = String.raw`[\p{Lm}\p{No}⁺⁻₊₋⁽⁾]`
const make = (pattern: string) => new RegExp(`^(?:${pattern}|${SINGLE})$`, 'su')
/** What needs no brackets: in its place, */
const PRODUCT = make(String.raw`(?:[\p{L}\p{M}\p{N}\p{Script=Han}.!∂√_^⁺⁻₊₋⁽⁾${GAP}]|${BRACKETS})*|.*[|∣‖]`)
/** under a fraction, where "1/2x" could be read as half of x, */
const FACTOR = make(
  String.raw`(?:[\d.]+|\p{Script=Han}+|[A-Z]{2}|[d∂Δ]?\p{L}\p{M}*\d*|√?${BRACKETS})${SMALL}*!?(?:[_^](?:[\p{L}\p{N}]+|${BRACKETS})${GAP}?)?`,
)
/** and over or under the line. */
const POWER = make(String.raw`\p{L}\p{M}*|[\d.]+`)
const INDEX = make(String.raw`[\p{L}\p{M}]+|[\d.]+`)
const enclose = (text: string, plain: RegExp) => (plain.test(text) ? text : `(${text})`)

/** In small signs where they exist: "e^2x" would be e²x, and "log_28" no logarithm of 8. */
function place(text: string, sign: '^' | '_'): string {
  const small = sign === '^' ? raiseSigns(text) : lowerSigns(text)
  if (small !== text || !text.trim()) return small
  const written = sign + enclose(text, sign === '^' ? POWER : INDEX)
  return written.endsWith(')') ? written : written + GAP
}
const raise = (text: string) => (/^[′″‴°∘]+$/.test(text) ? text.replace('∘', '°') : place(text, '^'))
const lower = (text: string) => place(text, '_')
/** What an exponent or index stands at has the brackets that the page shows. Only a fraction needs more on one line. */
const hold = (base: string) => (hasFraction(base) ? enclose(base, PRODUCT) : base)
export const divide = (over: string, under: string): string =>
  writeFraction(enclose(over || '□', PRODUCT), enclose(under || '□', FACTOR))

const root = (degree: string, text: string) => `${degree && GAP + raiseSigns(degree)}√(${text})`

const BRACE = /[⏞⏟]$/
/** What stands at a brace tells how many signs it holds, and is no power of the last. */
function limit(text: string, bound: string, write: (text: string) => string): string {
  if (BRACE.test(bound)) return text + bound
  if (!BRACE.test(text)) return text + write(bound)
  return `(${text.slice(0, -1)})（${/\p{Script=Han}/u.test(bound) ? bound : `共${bound}个`}）`
}

type Write = (name: string) => string
const SHAPES: Readonly<
  Record<string, (write: Write, element: XmlElement, writeAll: (name: string) => string[]) => string>
> = {
  'm:f': (write, element) => {
    if (findElement(element, 'm:fPr', 'm:type')?.attribs['m:val'] !== 'noBar')
      return divide(write('m:num'), write('m:den'))
    const isBinomial = (element.parent?.parent as XmlElement | undefined)?.name === 'm:d'
    return write('m:num') + (isBinomial ? ' choose ' : '; ') + write('m:den')
  },
  'm:sSup': (write) => hold(write('m:e')) + raise(write('m:sup')),
  'm:sSub': (write) => hold(write('m:e')) + lower(write('m:sub')),
  'm:sSubSup': (write) => {
    const [base, under, over] = [write('m:e'), write('m:sub'), write('m:sup')]
    return hold(base) + ((/\d$/.test(base) && writeTolerance([over, under])) || lower(under) + raise(over))
  },
  'm:sPre': (write) => raise(write('m:sup')) + lower(write('m:sub')) + write('m:e'),
  'm:acc': (write, element) => crown(write('m:e'), findElement(element, 'm:accPr', 'm:chr')?.attribs['m:val']),
  'm:bar': (write, element) =>
    crown(write('m:e'), findElement(element, 'm:barPr', 'm:pos')?.attribs['m:val'] === 'top' ? '\u0304' : '\u0332'),
  'm:groupChr': (write, element) => {
    const sign = findElement(element, 'm:groupChrPr', 'm:chr')?.attribs['m:val'] ?? '⏟'
    return /[=←-⇿⟵-⟿]/u.test(sign) ? sign + raise(write('m:e')) : write('m:e') + sign
  },
  'm:borderBox': (write) => `[${write('m:e')}]`,
  'm:rad': (write) => root(write('m:deg'), write('m:e')),
  'm:nary': (write, element) =>
    `${findElement(element, 'm:naryPr', 'm:chr')?.attribs['m:val'] ?? '∫'}${lower(write('m:sub'))}${raise(write('m:sup'))} ${write('m:e')}`,
  'm:d': (_write, element, writeAll) => {
    const sign = (name: string, usual: string) => findElement(element, 'm:dPr', name)?.attribs['m:val'] ?? usual
    return sign('m:begChr', '(') + writeAll('m:e').join(sign('m:sepChr', '|')) + sign('m:endChr', ')')
  },
  'm:func': (write) => {
    const [name, value] = [write('m:fName'), write('m:e')]
    return `${name} ${FUNCTION.test(name) && hasFraction(value) ? enclose(value, FACTOR) : value}`
  },
  'm:limLow': (write) => limit(write('m:e'), write('m:lim'), lower),
  'm:limUpp': (write) => limit(write('m:e'), write('m:lim'), raise),
  // Its lines are aligned at "&".
  'm:eqArr': (_write, _element, writeAll) => writeAll('m:e').join('; ').replaceAll('&amp;', ''),
  'm:m': (_write, _element, writeAll) => `[${writeAll('m:mr').join('; ')}]`,
  'm:mr': (_write, _element, writeAll) => writeAll('m:e').join(', '),
}
const crown = (text: string, sign = '\u0302') => crownSigns(text, sign) ?? text + raise(sign)

export function writeEquation(element: XmlElement, depth = 0): string {
  if (depth > MOST_DEPTH || element.name === 'w:del' || element.name.endsWith('Pr')) return ''
  // Some programs fill empty places with a sign that nobody sees.
  if (element.name === 'm:t' || element.name === 'w:t') return readTexts(element).replaceAll('\u200B', '')
  const writeAll = (name: string) => listElements(element, name).map((part) => writeEquation(part, depth + 1))
  const shape = Object.hasOwn(SHAPES, element.name) ? SHAPES[element.name] : undefined
  return shape
    ? shape((name) => writeAll(name).join(''), element, writeAll)
    : element.children
        .filter(isElement)
        .map((part) => writeEquation(part, depth + 1))
        .join('')
}

/** Those of paragraphs within this one are whole by now. */
const listTexts = (nodes: readonly XmlNode[]): XmlElement[] =>
  nodes.filter(isElement).flatMap((node) => {
    if (node.name === 'w:p') return []
    return node.name === 'w:t' ? [node] : listTexts(node.children)
  })

/** With the words of their paragraph: "2" can stand before an equation that holds but "3/5". */
export function joinEquations(words: readonly XmlNode[]): void {
  const texts = listTexts(words)
  const written = texts.map(readTexts)
  const joined = joinFormulas(written)
  for (const [at, text] of texts.entries())
    if (joined[at] !== written[at]) text.children = makeText(joined[at]!)[0]!.children
}

const MOST_FIELD_LENGTH = 2000
const FIELD_PARTS = /\\[a-z]+ ?\d*|\\.|&[^;]+;|[(),;]|[^\\&(),;]+|./gis
/** How what was moved up or down begins. */
const PLACE = /^[_^]/

/** Two figures over each other, as in "Ø20(+0.021/0)"; empty for all else that stands so. */
function writeTolerance([over = '', under = '']: readonly string[]): string {
  const [tolerance = ''] = writeTolerances([
    { text: over, place: 'over' },
    { text: under, place: 'under' },
  ])
  return tolerance === over ? '' : tolerance
}

/** Over a letter, an arrow or a dot belongs to it; words over an arrow are its conditions. */
function putOver(text: string, part: string): string {
  if (part.startsWith('_')) return text + lower(part.slice(1))
  return part.startsWith('^') ? crown(text, part.slice(1)) : text + part
}

const CLOSING: Readonly<Record<string, string>> = { '(': ')', '[': ']', '{': '}' }
type WriteSwitch = (parts: readonly string[], switches: string, isOver: boolean) => string
/** By their letter, with all that is said there, as in `\b\lc\{\rc\}`. */
const SWITCHES: Readonly<Record<string, WriteSwitch>> = {
  f: ([over = '', under = '']) => divide(over, under),
  r: (parts) => root(parts.length > 1 ? parts[0]!.trim() : '', parts.at(-1)!),
  x: ([text = ''], switches) => (/\\to/i.test(switches) ? crown(text, '\u0304') : text),
  s: (parts, switches, isOver) => {
    const isUnder = /\\do/i.test(switches)
    if (isOver) return (isUnder ? '_' : '^') + parts.join('')
    return (isUnder ? lower : raise)(parts.join(''))
  },
  o: ([first = '', ...others], switches) => {
    const [second = ''] = others
    if (first === '○' && /^(?:1?[1-9]|[12]0)$/.test(second)) return writeNumber(Number(second), 'decimalEnclosedCircle')
    if (/\\al/i.test(switches) && others.length === 1 && !PLACE.test(first)) return lower(second) + raise(first)
    if (!first.startsWith('^')) return others.reduce(putOver, first)
    return crownSigns(second, first.slice(1)) ?? `${second}（${first.slice(1)}）`
  },
  i: ([from = '', to = '', of = ''], switches) =>
    `${/\\su/i.test(switches) ? '∑' : /\\pr/i.test(switches) ? '∏' : '∫'}${lower(from)}${raise(to)} ${of}`,
  b: ([text = ''], switches) => {
    const open = /\\[lb]c ?\\(.)/i.exec(switches)?.[1] ?? '('
    return (open + text + (/\\rc ?\\(.)/i.exec(switches)?.[1] ?? CLOSING[open] ?? open)).trim()
  },
  a: (parts, switches) => {
    const columns = Number(/\\co ?(\d+)/i.exec(switches)?.[1] ?? 1)
    return parts.reduce((text, part, at) => text + (at % columns === 0 ? '; ' : ', ') + part)
  },
}

function writeSwitch(switches: string, parts: readonly string[], isOver: boolean): string {
  const tolerance =
    /^\\[aos]/i.test(switches) && parts.length === 2 && writeTolerance(parts.map((part) => part.replace(PLACE, '')))
  return tolerance || (SWITCHES[switches[1]!.toLowerCase()]?.(parts, switches, isOver) ?? parts.join(''))
}

/** Its exponents are but small letters. */
export function readInstruction(element: XmlElement): string {
  const place = readSetting(element.parent as XmlElement, 'w:rPr', 'w:vertAlign')
  const text = readTexts(element)
  return place === 'superscript' ? raiseSigns(text) : place === 'subscript' ? lowerSigns(text) : text
}

/** The older way to write one, in which older documents also say how a word is spoken: `EQ \o\ad(\s\up 9(かし),瑕疵)`. Empty for all other fields. */
export function writeEquationField(instruction: string): string {
  const [, code = ''] = (instruction.length <= MOST_FIELD_LENGTH && /^\s*eq\s(.*)$/is.exec(instruction)) || []
  const tokens = code.replace(/\\\* *(?:"[^"]*"|\w+) */g, '').match(FIELD_PARTS) ?? []
  let at = 0
  /** What stands between commas, up to the closing bracket. */
  function readParts(isOver = false): string[] {
    const parts = ['']
    const add = (text: string) => parts.push(parts.pop()! + text)
    let switches = ''
    while (at < tokens.length) {
      const token = tokens[at++]!
      if (token === ')') break
      if (token === '(') {
        const inner = readParts(/^\\o/i.test(switches))
        add(switches ? writeSwitch(switches, inner, isOver) : `(${inner.join(',')})`)
        switches = ''
      } else if (/^\\[a-z]/i.test(token) || (switches && token.startsWith('\\'))) switches += token
      else if (/^[,;]$/.test(token)) parts.push('')
      else if (!switches || token.trim()) add(token.replace(/^\\/, ''))
    }
    return parts
  }
  return readParts().join(',').trim()
}
