/** What a formula of a sheet comes to, as in Excel. */
import { FUNCTIONS } from './sheetFunctions.ts'
import {
  apply,
  type Fault,
  minus,
  OPERATORS,
  over,
  plus,
  readOne,
  toNumber,
  unknown,
  UNKNOWN,
  type Area,
  type Operand,
  type Reckon,
  type Value,
} from './sheetValues.ts'

/**
 * All four count from 0 and both ends belong to it: "B2:C5" gives top 1, bottom 4, left 1, right
 * 2. A whole column runs from 0 to Infinity.
 */
export interface Reference {
  /** In small letters. */
  sheet: string
  top: number
  bottom: number
  left: number
  right: number
}

/** Where a formula stands. Rows and columns count from 0. */
export interface Place {
  /** In small letters. */
  sheet: string
  row: number
  column: number
}

/** A cell, several, or whole columns, with the name of their sheet. What follows must not make another word of it. */
const REFERENCE =
  /(?:('(?:[^']|'')+'|[\p{L}_][\p{L}\p{N}_.]*)!)?\$?([A-Z]{1,3})\$?(\d*)(?::\$?([A-Z]{1,3})\$?(\d*))?(?![\p{L}\p{N}_.(!:[#])/iuy
const OTHERS =
  /"(?:[^"]|"")*"|(?:\d+\.?\d*|\.\d+)(?:E[-+]?\d+)?|[A-Z][A-Z\d.]*(?=\()|TRUE|FALSE|<>|<=|>=|[-+*/^&=<>%(),{};]/iy

/** Where equal amounts are taken from each other at last, Excel shows no 0.0000000000018. */
function dropResidue(result: Operand, from: Operand): Operand {
  // The residue is measured against the left operand: in 0.3-0.1-0.2 about -2.8e-17 is left, far
  // below 0.2 * 1e-12, so it becomes 0. A small result that was really meant stays.
  if (typeof result !== 'number' || Math.abs(result) > 1e-6) return result
  return Math.abs(result) < Math.abs(toNumber(readOne(from))) * 1e-12 ? 0 : result
}

const MOST_COLUMNS = 16_384
function readReference([, sheet, left, top, right = left, bottom]: RegExpExecArray, ownSheet: string): Reference {
  // In "A:A" both row numbers are empty texts, while in "A1" `bottom` is undefined. A lone "A" or
  // a half-open "A1:B" is neither, so it is refused.
  const isWhole = top === '' && bottom === ''
  if ((top === '' || bottom === '') && !isWhole) throw UNKNOWN
  // Letters count in base 26 with A as 1, so "AB" is 1 * 26 + 2 = 28.
  const columns = [left!, right!].map((letters) =>
    [...letters.toUpperCase()].reduce((count, letter) => count * 26 + letter.charCodeAt(0) - 64, 0),
  )
  // What would stand further right is the name of something.
  if (Math.max(...columns) > MOST_COLUMNS) throw UNKNOWN
  const rows = isWhole ? [1, Infinity] : [Number(top), Number(bottom ?? top)]
  return {
    sheet: (sheet?.replace(/^'|'$/g, '').replaceAll("''", "'") ?? ownSheet).toLowerCase(),
    top: Math.min(...rows) - 1,
    bottom: Math.max(...rows) - 1,
    left: Math.min(...columns) - 1,
    right: Math.max(...columns) - 1,
  }
}

/**
 * The whole text is read once, and what can't be read throws here. The function returned can be
 * called again and asks `readCells` anew each time.
 */
export function parseFormula(
  text: string,
  own: Place,
  readCells: (reference: Reference) => Area,
): () => Exclude<Value, Fault> {
  let at = 0
  let token = ''
  let reference: Reference | undefined
  function next(): void {
    while (/\s/.test(text.charAt(at))) at++
    REFERENCE.lastIndex = OTHERS.lastIndex = at
    // Cells are tried first; the lookahead of REFERENCE keeps it from taking the start of a
    // function name such as "LOG10(". An empty token afterwards means the end of the text.
    const cells = REFERENCE.exec(text)
    reference = cells ? readReference(cells, own.sheet) : undefined
    token = (cells ?? OTHERS.exec(text))?.[0] ?? ''
    if (!token && at < text.length) throw UNKNOWN
    at += token.length
  }
  function take(expected: string): void {
    if (token !== expected) throw UNKNOWN
    next()
  }

  function readList(): Reckon[] {
    take('(')
    // The closing bracket is left for the caller to take, here as after a full list.
    if (token === ')') return []
    const list = [readArgument()]
    while (token === ',') {
      next()
      list.push(readArgument())
    }
    return list
  }
  const readArgument = (): Reckon => (token === ',' || token === ')' ? () => undefined : readLevel(0))

  /** `{0,60;90,100}`: numbers and texts, in rows. */
  function readWritten(): Reckon {
    const rows: Value[][] = [[]]
    while (token !== '}') {
      next()
      // Each item is reckoned while reading, so the rows hold finished values.
      rows.at(-1)!.push(readOne(readOperand()()))
      if (token === ';') rows.push([])
      else if (token !== ',' && token !== '}') throw UNKNOWN
    }
    next()
    const [{ length: columns }] = rows as [Value[]]
    if (rows.some((row) => row.length !== columns)) throw UNKNOWN
    return () => ({ values: rows.flat(), rows: rows.length, columns, isWritten: true })
  }

  /** "=ROW()-2" numbers the rows below a title. */
  function readPlace(name: string): Reckon {
    take('(')
    const { top, bottom, left, right } = reference ?? {
      top: own.row,
      bottom: own.row,
      left: own.column,
      right: own.column,
    }
    if (reference) next()
    take(')')
    const [first, last] = name === 'ROW' ? [top, bottom] : [left, right]
    return () => (first === last ? first + 1 : unknown())
  }

  function readOperand(): Reckon {
    // Both are kept before `next()` puts those of the following token in their place.
    const written = token
    const cells = reference
    if (written === '(') {
      next()
      const inner = readLevel(0)
      take(')')
      // The wrapper is never the same function as the sum inside, so "=(0.3-0.1-0.2)" keeps its
      // residue.
      return () => inner()
    }
    if (/^[A-Z].*/i.test(written) && !cells && text.charAt(at) === '(') {
      const name = written.toUpperCase()
      next()
      if (name === 'ROW' || name === 'COLUMN') return readPlace(name)
      const list = readList()
      take(')')
      return () => {
        // The name is looked up only when reckoned, so an unknown function in a branch that IF
        // doesn't take does no harm.
        const reckon = Object.hasOwn(FUNCTIONS, name) ? FUNCTIONS[name] : undefined
        if (!reckon) throw UNKNOWN
        return reckon(...list)
      }
    }
    if (written === '{') return readWritten()
    next()
    if (cells) return () => readCells(cells)
    if (written === '-') {
      // A sign binds tighter than any operator: -2^2 is (-2)^2, which makes 4.
      const inner = readOperand()
      return () => apply(minus, 0, inner())
    }
    if (written === '+') return readOperand()
    if (written.startsWith('"')) return () => written.slice(1, -1).replaceAll('""', '"')
    if (/^[\d.]/.test(written)) return () => Number(written)
    if (/^(?:TRUE|FALSE)$/i.test(written)) return () => written.toUpperCase() === 'TRUE'
    throw UNKNOWN
  }

  // Level 0 binds loosest; each level reads its operands from the next, and past the last one only
  // "%" remains. The loop groups from the left, so 10-4-3 is 3.
  function readLevel(level: number): Reckon {
    const operators = OPERATORS[level]
    let left = operators ? readLevel(level + 1) : readOperand()
    while (operators ? Object.hasOwn(operators, token) : token === '%') {
      const operator = operators ? operators[token]! : over
      const before = left
      next()
      const after = operators ? readLevel(level + 1) : () => 100
      const both = () => {
        const a = before()
        const result = apply(operator, a, after())
        // `last` is the outermost step of the formula, set once reading is done. Sums further
        // inside keep their residue.
        return both === last && (operator === plus || operator === minus) ? dropResidue(result, a) : result
      }
      left = both
    }
    return left
  }

  next()
  const last = readLevel(0)
  if (token) throw UNKNOWN
  return () => readOne(last())
}
