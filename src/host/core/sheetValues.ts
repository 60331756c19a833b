/**
 * The values of cells, and how Excel takes, compares and adds them. Whatever it may reckon in another way than is known here is
 * `UNKNOWN`: no sum is better than a wrong one.
 */

/** Excel shows it in place of a result: "#DIV/0!". */
export class Fault extends Error {}
/** Not to be told here. */
export class Unknown extends Error {}
export const UNKNOWN = new Unknown()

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

const PLAIN_NUMBER = /^ *[-+]?\d+(?:\.\d+)? *$/
export const isPlainNumber = (text: string) => PLAIN_NUMBER.test(text) && text.length <= 15

export function toNumber(value: Value): number {
  const known = check(value)
  if (typeof known !== 'string') return Number(known ?? 0)
  if (isPlainNumber(known)) return Number(known)
  // "5%", "1,200" and "2027/1/3" are numbers, too, in one country or another.
  throw /\p{N}/u.test(known) ? UNKNOWN : new Fault('#VALUE!')
}

export function toText(value: Value): string {
  const known = check(value)
  if (typeof known === 'boolean') return known ? 'TRUE' : 'FALSE'
  if (typeof known !== 'number') return known ?? ''
  const size = Math.abs(known)
  if (size >= 1e15 || (size > 0 && size < 1e-4)) throw UNKNOWN
  return String(Number(known.toPrecision(15)))
}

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

/** With several cells, one by one, which only SUMPRODUCT asks for. */
export function apply(operator: Operator, a: Operand, b: Operand): Operand {
  const areas = [a, b].filter(isArea).filter((area) => area.isReckoned || area.values.length !== 1)
  if (areas.length === 0) return operator(readOne(a), readOne(b))
  haveSameSize(areas)
  if (areas.some((area) => area.goesOn)) throw UNKNOWN
  const pick = (operand: Operand, at: number) =>
    isArea(operand) && areas.includes(operand) ? operand.values[at] : readOne(operand)
  const values = areas[0]!.values.map((_, at) => operator(pick(a, at), pick(b, at)))
  return { ...areas[0]!, values, isReckoned: true }
}
