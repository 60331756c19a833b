/**
 * The values of cells, and how Excel takes, compares and adds them. Whatever it may reckon in another way than is known here is
 * `UNKNOWN`: no sum is better than a wrong one.
 */

/** Excel shows it in place of a result: "#DIV/0!". */
export class Fault extends Error {}
/** Not to be told here. */
export class Unknown extends Error {}
export const UNKNOWN = new Unknown()

function fail(error: Error): never {
  throw error
}
export const unknown = (): never => fail(UNKNOWN)

/** An empty cell has none. */
export type Value = number | string | boolean | Fault | undefined
export interface Area {
  values: Value[]
  rows: number
  columns: number
  /** More rows follow, all empty: "A:A". */
  goesOn?: boolean
  /** No cells, but what was reckoned from each of them: `A1:A9>60`. */
  isReckoned?: boolean
  /** `{0,60,90}` stands in the formula itself, and all Excels take it and what is reckoned from it alike. */
  isWritten?: boolean
  /** Which of the cells are subtotals, and whether the sheet hides rows. */
  subtotals?: ReadonlySet<number>
  hidesRows?: boolean
}
export type Operand = Value | Area
export type Reckon = () => Operand

export const isArea = (operand: Operand): operand is Area => typeof operand === 'object' && !(operand instanceof Fault)

export function check(value: Value): Exclude<Value, Fault> {
  if (value instanceof Fault) throw value
  return value
}

/** Of several cells, old and new Excels take different ones. */
export function readOne(operand: Operand): Exclude<Value, Fault> {
  if (!isArea(operand)) return check(operand)
  if (operand.isReckoned || operand.values.length !== 1) throw UNKNOWN
  return check(operand.values[0])
}

export function readArea(operand: Operand): Area {
  if (!isArea(operand) || operand.isReckoned) throw UNKNOWN
  return operand
}

/** More figures no sheet keeps. */
const LONGEST_NUMBER = 15
const NUMBER_TEXT = /^ *[-+]?(?:\d{1,3}(?:,\d{3})+|\d+)(?:\.\d+)?%? *$/
const DAY_TEXT = /^ *((?:19|20)\d\d)([-/])(0?[1-9]|1[0-2])\2(\d{1,2})(?= *$| +\d)/
const TIME_TEXT = /^ *(\d{1,2}):([0-5]\d)(?::([0-5]\d))? *$/

/** Online systems write "1,200.50", "2027-01-03 08:31" and "5%" as texts. Excel reckons with them as with numbers. */
export function readFigures(text: string): number | undefined {
  if (NUMBER_TEXT.test(text) && text.length <= LONGEST_NUMBER)
    return Number(text.replace(/[,% ]/g, '')) / (text.includes('%') ? 100 : 1)
  const [day = '', year, , month, date] = DAY_TEXT.exec(text) ?? []
  const rest = text.slice(day.length)
  const [time, hours = 0, minutes = 0, seconds = 0] = TIME_TEXT.exec(rest) ?? []
  const begin = new Date(Date.UTC(Number(year), Number(month) - 1, Number(date)))
  if (!(day || time) || (!time && rest.trim()) || (day && begin.getUTCDate() !== Number(date))) return undefined
  const days = day ? begin.getTime() / 86_400_000 + 25_569 : 0
  return days + (Number(hours) * 3600 + Number(minutes) * 60 + Number(seconds)) / 86_400
}

export function toNumber(value: Value): number {
  const known = check(value)
  if (typeof known !== 'string') return Number(known ?? 0)
  // Of "3/1", "¥30" and "3,5", each country makes something else.
  return readFigures(known) ?? fail(/\p{N}/u.test(known) ? UNKNOWN : new Fault('#VALUE!'))
}

export function toText(value: Value): string {
  const known = check(value)
  if (typeof known === 'boolean') return known ? 'TRUE' : 'FALSE'
  if (typeof known !== 'number') return known ?? ''
  const size = Math.abs(known)
  if (size >= 1e15 || (size > 0 && size < 1e-4)) throw UNKNOWN
  return String(Number(known.toPrecision(15)))
}

export const readNumber = (reckon: Reckon | undefined) => toNumber(readOne(reckon!()))
export const readString = (reckon: Reckon | undefined) => toText(readOne(reckon!()))

export function toTruth(value: Value): boolean {
  const known = check(value)
  if (typeof known === 'string') throw UNKNOWN
  return Boolean(known)
}

/** Excel compares 15 figures: 0.1+0.2 is 0.3. */
function compareNumbers(a: number, b: number): number {
  if (a === b) return 0
  // What a subtraction leaves of equal amounts.
  if ((a === 0 || b === 0) && Math.abs(a - b) < 1e-9) throw UNKNOWN
  return Math.abs(a - b) < Math.abs(a) * 1e-13 ? Number(a.toPrecision(15)) - Number(b.toPrecision(15)) : a - b
}

const RANKS = ['number', 'string', 'boolean']
const EMPTY: Record<string, Value> = { number: 0, string: '', boolean: false }

/** Below, above or 0 for the same. */
export function compare(one: Value, other: Value): number {
  const a = check(one) ?? EMPTY[typeof other] ?? 0
  const b = check(other) ?? EMPTY[typeof a] ?? 0
  if (typeof a !== typeof b) return RANKS.indexOf(typeof a) - RANKS.indexOf(typeof b)
  if (typeof a !== 'string') return compareNumbers(Number(a), Number(b))
  return a.toLowerCase() === String(b).toLowerCase() ? 0 : Number.NaN
}

/** Which of two names comes first depends on the language. */
function inOrder(difference: number): number {
  if (Number.isNaN(difference)) throw UNKNOWN
  return difference
}

function finite(result: number): number {
  if (!Number.isFinite(result)) throw new Fault('#NUM!')
  return result
}

export function divide(a: number, b: number): number {
  if (b === 0) throw new Fault('#DIV/0!')
  return finite(a / b)
}

type Operator = (a: Value, b: Value) => Value
const ofNumbers =
  (reckon: (a: number, b: number) => number): Operator =>
  (a, b) =>
    reckon(toNumber(a), toNumber(b))
export const minus = ofNumbers((a, b) => finite(a - b))
export const plus = ofNumbers((a, b) => finite(a + b))
export const over = ofNumbers(divide)
/** Those that bind least come first. */
export const OPERATORS: Record<string, Operator>[] = [
  {
    '=': (a, b) => compare(a, b) === 0,
    '<>': (a, b) => compare(a, b) !== 0,
    '<': (a, b) => inOrder(compare(a, b)) < 0,
    '>': (a, b) => inOrder(compare(a, b)) > 0,
    '<=': (a, b) => inOrder(compare(a, b)) <= 0,
    '>=': (a, b) => inOrder(compare(a, b)) >= 0,
  },
  { '&': (a, b) => toText(a) + toText(b) },
  { '+': plus, '-': minus },
  { '*': ofNumbers((a, b) => finite(a * b)), '/': over },
  { '^': ofNumbers((a, b) => (a === 0 && b <= 0 ? finite(Number.NaN) : finite(a ** b))) },
]

export function haveSameSize(areas: readonly Area[]): void {
  const [first] = areas
  if (areas.some(({ rows, columns }) => rows !== first!.rows || columns !== first!.columns)) throw UNKNOWN
}

/** `0/(A1:A9="滨江店")`: LOOKUP passes over those that fail. */
function keepFault(reckon: () => Value): Value {
  try {
    return reckon()
  } catch (error) {
    if (error instanceof Fault) return error
    throw error
  }
}

/** With several cells, one by one, which only SUMPRODUCT and LOOKUP ask for. */
export function apply(operator: Operator, a: Operand, b: Operand): Operand {
  const areas = [a, b].filter(isArea).filter((area) => area.isReckoned || area.isWritten || area.values.length !== 1)
  if (areas.length === 0) return operator(readOne(a), readOne(b))
  haveSameSize(areas)
  if (areas.some((area) => area.goesOn)) throw UNKNOWN
  const pick = (operand: Operand, at: number) =>
    isArea(operand) && areas.includes(operand) ? operand.values[at] : readOne(operand)
  const values = areas[0]!.values.map((_, at) => keepFault(() => operator(pick(a, at), pick(b, at))))
  const isWritten = areas.every((area) => area.isWritten)
  return { ...areas[0]!, values, isReckoned: !isWritten, isWritten }
}
