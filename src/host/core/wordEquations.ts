/** An equation as one would type it: (a+b)/c, x^2, √(y). */
import { raiseSigns, writeTolerances } from '#shared/raisedSigns.ts'
import { findElement, isElement, listElements, readTexts, type XmlElement } from './wordXml.ts'

const MOST_DEPTH = 60

/** Brackets where several signs belong together. Characters that had to be written as entities count as one. */
const group = (text: string) => (/^(?:[\p{L}\p{M}\p{N}.]*|&[^;]+;|\([^()]*\)|.)$/su.test(text) ? text : `(${text})`)
const raise = (text: string, sign: string) => (text ? sign + group(text) : '')
/** Without its hat or bar, an estimate is the value itself: ŷ, x̄. */
const crown = (text: string, sign = '\u0302') =>
  text.replace(/&[^;]+;|(?<!_)\p{L}/gu, (letter) => (letter.startsWith('&') ? letter : letter + sign))

type Write = (name: string) => string
const SHAPES: Readonly<
  Record<string, (write: Write, element: XmlElement, writeAll: (name: string) => string[]) => string>
> = {
  'm:f': (write) => `${group(write('m:num'))}/${group(write('m:den'))}`,
  'm:sSup': (write) => group(write('m:e')) + raise(write('m:sup'), '^'),
  'm:sSub': (write) => group(write('m:e')) + raise(write('m:sub'), '_'),
  'm:sSubSup': (write) => group(write('m:e')) + raise(write('m:sub'), '_') + raise(write('m:sup'), '^'),
  'm:sPre': (write) => raise(write('m:sub'), '_') + raise(write('m:sup'), '^') + write('m:e'),
  'm:acc': (write, element) => crown(write('m:e'), findElement(element, 'm:accPr', 'm:chr')?.attribs['m:val']),
  'm:bar': (write, element) =>
    crown(write('m:e'), findElement(element, 'm:barPr', 'm:pos')?.attribs['m:val'] === 'top' ? '\u0304' : '\u0332'),
  'm:rad': (write) => `${raiseSigns(write('m:deg'))}√(${write('m:e')})`,
  'm:nary': (write, element) =>
    `${findElement(element, 'm:naryPr', 'm:chr')?.attribs['m:val'] ?? '∫'}${raise(write('m:sub'), '_')}${raise(write('m:sup'), '^')} ${write('m:e')}`,
  'm:d': (_write, element, writeAll) => {
    const sign = (name: string, usual: string) => findElement(element, 'm:dPr', name)?.attribs['m:val'] ?? usual
    return sign('m:begChr', '(') + writeAll('m:e').join(sign('m:sepChr', '|')) + sign('m:endChr', ')')
  },
  'm:func': (write) => `${write('m:fName')} ${write('m:e')}`,
  'm:limLow': (write) => write('m:e') + raise(write('m:lim'), '_'),
  'm:limUpp': (write) => write('m:e') + raise(write('m:lim'), '^'),
  'm:eqArr': (_write, _element, writeAll) => writeAll('m:e').join('; '),
  'm:m': (_write, _element, writeAll) => `[${writeAll('m:mr').join('; ')}]`,
  'm:mr': (_write, _element, writeAll) => writeAll('m:e').join(', '),
}

export function writeEquation(element: XmlElement, depth = 0): string {
  if (depth > MOST_DEPTH || element.name === 'w:del' || element.name.endsWith('Pr')) return ''
  if (element.name === 'm:t' || element.name === 'w:t') return readTexts(element)
  const writeAll = (name: string) => listElements(element, name).map((part) => writeEquation(part, depth + 1))
  const shape = Object.hasOwn(SHAPES, element.name) ? SHAPES[element.name] : undefined
  return shape
    ? shape((name) => writeAll(name).join(''), element, writeAll)
    : element.children
        .filter(isElement)
        .map((part) => writeEquation(part, depth + 1))
        .join('')
}

const MOST_FIELD_LENGTH = 2000
const INNERMOST = /((?:\\[a-z]+ ?\d*)+) ?\(([^()]*)\)/i
/** For brackets that are written by now. */
const [OPENS, CLOSES, RAISED] = ['\u{E000}', '\u{E001}', '\u{E002}']
/** How what was moved up or down begins. */
const PLACE = /^[_\u{E002}]/u

/** Two figures over each other, as in "Ø20(+0.021/0)"; empty for all else that stands so. */
function writeTolerance([over = '', under = '']: readonly string[]): string {
  const [tolerance = ''] = writeTolerances([
    { text: over, place: 'over' },
    { text: under, place: 'under' },
  ])
  return tolerance === over ? '' : OPENS + tolerance.slice(1, -1) + CLOSES
}

function writeSwitch(switches: string, args: string): string {
  // An entity ends in ";", too.
  const parts = args.split(/,|(?<!&[#\w]{1,8});/)
  const enclose = (text: string) => (text.length > 1 ? OPENS + text + CLOSES : text)
  if (/^\\f/i.test(switches)) return parts.map(enclose).join('/')
  if (/^\\r/i.test(switches))
    return `${parts.length > 1 ? raiseSigns(parts[0]!.trim()) : ''}√${OPENS}${parts.at(-1)}${CLOSES}`
  const tolerance =
    /^\\[aos]/i.test(switches) && parts.length === 2 && writeTolerance(parts.map((part) => part.replace(PLACE, '')))
  if (tolerance) return tolerance
  if (/^\\s/i.test(switches)) return `${/\\do/i.test(switches) ? '_' : RAISED}${parts.join('')}`
  const [first = '', word = ''] = parts
  return /^\\o/i.test(switches) && first.startsWith(RAISED) ? `${word}（${first.slice(1)}）` : parts.join('')
}

/** The older way to write one, in which older documents also say how a word is spoken: `EQ \o\ad(\s\up 9(かし),瑕疵)`. Empty for all other fields. */
export function writeEquationField(instruction: string): string {
  const [, code = ''] = (instruction.length <= MOST_FIELD_LENGTH && /^\s*eq\s(.*)$/is.exec(instruction)) || []
  let text = code.replace(/\\\* *(?:"[^"]*"|\w+) */g, '').trim()
  for (let next = text; ; text = next) {
    next = text.replace(INNERMOST, (_all, switches: string, args: string) => writeSwitch(switches, args))
    if (next === text) return text.replaceAll(OPENS, '(').replaceAll(CLOSES, ')').replaceAll(RAISED, '^')
  }
}
