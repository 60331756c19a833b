/** An equation as one would type it: (a+b)/c, x^2, √(y). */
import { findElement, isElement, listElements, type XmlElement } from './wordXml.ts'

const MOST_DEPTH = 60

/** Brackets where several signs belong together. Characters that had to be written as entities count as one. */
const group = (text: string) => (/^(?:[\p{L}\p{N}.]*|&[^;]+;|\([^()]*\)|.)$/su.test(text) ? text : `(${text})`)
const raise = (text: string, sign: string) => (text ? sign + group(text) : '')

type Write = (name: string) => string
const SHAPES: Readonly<Record<string, (write: Write, element: XmlElement, writeAll: (name: string) => string[]) => string>> = {
  'm:f': (write) => `${group(write('m:num'))}/${group(write('m:den'))}`,
  'm:sSup': (write) => group(write('m:e')) + raise(write('m:sup'), '^'),
  'm:sSub': (write) => group(write('m:e')) + raise(write('m:sub'), '_'),
  'm:sSubSup': (write) => group(write('m:e')) + raise(write('m:sub'), '_') + raise(write('m:sup'), '^'),
  'm:sPre': (write) => raise(write('m:sub'), '_') + raise(write('m:sup'), '^') + write('m:e'),
  'm:rad': (write) => `${write('m:deg')}√(${write('m:e')})`,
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

const readTexts = (element: XmlElement): string => element.children.map((node) => ('data' in node ? node.data : '')).join('')

export function writeEquation(element: XmlElement, depth = 0): string {
  if (depth > MOST_DEPTH || element.name === 'w:del' || element.name.endsWith('Pr')) return ''
  if (element.name === 'm:t' || element.name === 'w:t') return readTexts(element)
  const writeAll = (name: string) => listElements(element, name).map((part) => writeEquation(part, depth + 1))
  const shape = Object.hasOwn(SHAPES, element.name) ? SHAPES[element.name] : undefined
  return shape ? shape((name) => writeAll(name).join(''), element, writeAll) : element.children.filter(isElement).map((part) => writeEquation(part, depth + 1)).join('')
}
