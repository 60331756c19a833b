/**
 * What a formula of a sheet comes to, as in Excel. Whatever Excel may reckon in another way than is known here is `UNKNOWN`: no sum
 * is better than a wrong one.
 */

/** Excel shows it in place of a result: "#DIV/0!". */
export class Fault extends Error {}
/** Not to be told here. */
export class Unknown extends Error {}
/**
 * One instance serves for each throw, so its stack doesn't tell which rule gave up. IFERROR and
 * ISERROR catch only a Fault and throw this on: a doubt must not pass for an error of the sheet.
 */
export const UNKNOWN = new Unknown()

/** An empty cell has none. */
export type Value = number | string | boolean | Fault | undefined
/**
 * The values lie row by row: the cell in row r and column c, both from 0, is values[r * columns +
 * c]. What select returns has fewer values but still the old rows and columns, so only its values
 * count.
 */
export interface Area {
  values: Value[]
  rows: number
  columns: number
  /** More rows follow, all empty: "A:A". */
  goesOn?: boolean
  /** No cells, but what was reckoned from each of them: `A1:A9>60`. */
  isReckoned?: boolean
}
type Operand = Value | Area
/**
 * Parsing builds these and reckons nothing; each call reckons anew. That lets IF, IFS and IFERROR
 * leave alone what they don't need.
 */
type Reckon = () => Operand
export interface Reference {
  /** In small letters. */
  sheet: string
  /**
   * Counted from 0, with the last row and column included: "A2:B3" has top 1, bottom 2, left 0 and
   * right 1. For whole columns the bottom is Infinity.
   */
  top: number
  bottom: number
  left: number
  right: number
}

/**
 * A Fault is an object as well and has to be left out here, or an error in a cell would be read as
 * an area.
 */
const isArea = (operand: Operand): operand is Area => typeof operand === 'object' && !(operand instanceof Fault)

/**
 * A Fault lies in a cell as a plain value and is thrown only where it is read, so an error in a
 * cell that the result doesn't need does no harm.
 */
function check(value: Value): Exclude<Value, Fault> {
  if (value instanceof Fault) throw value
  return value
}

/** Of several cells, old and new Excels take different ones. */
function readOne(operand: Operand): Exclude<Value, Fault> {
  if (!isArea(operand)) return check(operand)
  if (operand.isReckoned || operand.values.length !== 1) throw UNKNOWN
  return check(operand.values[0])
}

function readArea(operand: Operand): Area {
  if (!isArea(operand) || operand.isReckoned) throw UNKNOWN
  return operand
}

const PLAIN_NUMBER = /^ *[-+]?\d+(?:\.\d+)? *$/
/**
 * With more figures a number loses its end, and two long codes that differ only there would seem
 * the same. Blanks, sign and point count towards the 15, too.
 */
const isPlainNumber = (text: string) => PLAIN_NUMBER.test(text) && text.length <= 15

function toNumber(value: Value): number {
  const known = check(value)
  if (typeof known !== 'string') return Number(known ?? 0)
  if (isPlainNumber(known)) return Number(known)
  // "5%", "1,200" and "2027/1/3" are numbers, too, in one country or another.
  throw /\p{N}/u.test(known) ? UNKNOWN : new Fault('#VALUE!')
}

function toText(value: Value): string {
  const known = check(value)
  if (typeof known === 'boolean') return known ? 'TRUE' : 'FALSE'
  if (typeof known !== 'number') return known ?? ''
  const size = Math.abs(known)
  if (size >= 1e15 || (size > 0 && size < 1e-4)) throw UNKNOWN
  // toPrecision rounds to 15 figures, and Number drops the zeros at the end: 0.1+0.2 becomes
  // "0.300000000000000" and then "0.3".
  return String(Number(known.toPrecision(15)))
}

function toTruth(value: Value): boolean {
  const known = check(value)
  if (typeof known === 'string') throw UNKNOWN
  return Boolean(known)
}

/** Excel compares 15 figures: 0.1+0.2 is 0.3. */
function compareNumbers(a: number, b: number): number {
  if (a === b) return 0
  // What a subtraction leaves of equal amounts.
  if ((a === 0 || b === 0) && Math.abs(a - b) < 1e-9) throw UNKNOWN
  // Only numbers this close are rounded before they are subtracted: 0.1+0.2 and 0.3 both become
  // 0.3 and give 0. Others keep their plain difference.
  return Math.abs(a - b) < Math.abs(a) * 1e-13 ? Number(a.toPrecision(15)) - Number(b.toPrecision(15)) : a - b
}

/**
 * Values of different types are ordered by type alone: text is above numbers, and TRUE and FALSE
 * are above both.
 */
const RANKS = ['number', 'string', 'boolean']
/**
 * An empty cell takes the type of the other side, so it equals 0, "" and FALSE alike. Two empty
 * ones are both taken for 0.
 */
const EMPTY: Record<string, Value> = { number: 0, string: '', boolean: false }

/** Below, above or 0 for the same. */
function compare(one: Value, other: Value): number {
  const a = check(one) ?? EMPTY[typeof other] ?? 0
  const b = check(other) ?? EMPTY[typeof a] ?? 0
  if (typeof a !== typeof b) return RANKS.indexOf(typeof a) - RANKS.indexOf(typeof b)
  if (typeof a !== 'string') return compareNumbers(Number(a), Number(b))
  // NaN means "not the same, order not known": "<>" sees that it isn't 0 and holds, "=" fails, and
  // "<" stops with UNKNOWN in inOrder.
  return a.toLowerCase() === String(b).toLowerCase() ? 0 : Number.NaN
}

/** Which of two names comes first depends on the language. */
function inOrder(difference: number): number {
  if (Number.isNaN(difference)) throw UNKNOWN
  return difference
}

/**
 * JavaScript goes on with Infinity for too large a result and with NaN for (-8)**0.5; here both
 * become #NUM!.
 */
function finite(result: number): number {
  if (!Number.isFinite(result)) throw new Fault('#NUM!')
  return result
}

function divide(a: number, b: number): number {
  if (b === 0) throw new Fault('#DIV/0!')
  return finite(a / b)
}

type Operator = (a: Value, b: Value) => Value
const ofNumbers =
  (reckon: (a: number, b: number) => number): Operator =>
  (a, b) =>
    reckon(toNumber(a), toNumber(b))
/**
 * These three have names because the parser needs them by themselves: minus for a sign, over for
 * "%", and plus and minus to tell by identity whether a residue may be dropped.
 */
const minus = ofNumbers((a, b) => finite(a - b))
const plus = ofNumbers((a, b) => finite(a + b))
const over = ofNumbers(divide)
/** Those that bind least come first. */
const OPERATORS: Record<string, Operator>[] = [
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

function haveSameSize(areas: readonly Area[]): void {
  const [first] = areas
  if (areas.some(({ rows, columns }) => rows !== first!.rows || columns !== first!.columns)) throw UNKNOWN
}

/** With several cells, one by one, which only SUMPRODUCT asks for. */
function apply(operator: Operator, a: Operand, b: Operand): Operand {
  // A single plain cell counts as a value here. The areas that remain set the size of the result.
  const areas = [a, b].filter(isArea).filter((area) => area.isReckoned || area.values.length !== 1)
  if (areas.length === 0) return operator(readOne(a), readOne(b))
  haveSameSize(areas)
  // The empty rows that were left out would give results of their own: A:A=0 holds for each of
  // them.
  if (areas.some((area) => area.goesOn)) throw UNKNOWN
  const pick = (operand: Operand, at: number) =>
    isArea(operand) && areas.includes(operand) ? operand.values[at] : readOne(operand)
  // A value beside an area is used again for each cell: with 1, 2, 3 in A1:A3, A1:A3*2 gives 2, 4,
  // 6. A Fault in one cell is thrown and ends the whole.
  const values = areas[0]!.values.map((_, at) => operator(pick(a, at), pick(b, at)))
  // The mark makes readOne and readArea refuse these values. SUMPRODUCT takes them, since it asks
  // only isArea.
  return { ...areas[0]!, values, isReckoned: true }
}

const readNumber = (reckon: Reckon | undefined) => toNumber(readOne(reckon!()))
/** Text between numbers doesn't count, unless it stands in the formula itself. */
const readNumbers = (list: readonly Reckon[]): number[] =>
  list.flatMap((reckon) => {
    const operand = reckon()
    if (!isArea(operand)) return toNumber(operand)
    // check runs on each cell though only numbers are kept: a Fault among them has to come out as
    // the result.
    return readArea(operand).values.filter((value) => typeof check(value) === 'number') as number[]
  })
const sum = (numbers: readonly number[]) => numbers.reduce((total, number) => total + number, 0)
const choose = (numbers: readonly number[], better: (a: number, b: number) => number) =>
  numbers.length > 0 ? numbers.reduce((best, number) => better(best, number)) : 0
const average = (numbers: readonly number[]) => divide(sum(numbers), numbers.length)

/** Of 1.005 the machine has a little less, and Excel makes 1.01 of it. */
function shift(number: number, places: number): number {
  // The places are moved in the written number, not by multiplying: 1.005 by 2 is
  // "1.00500000000000e2", so 100.5, while 1.005*100 is a little less.
  const [figures, power = 0] = number.toPrecision(15).split('e')
  return Number(`${figures}e${Number(power) + places}`)
}
function roundTo(value: number, places: number, round: (size: number) => number): number {
  // The size is rounded without its sign, which comes back at the end. So Math.round takes -2.5 to
  // -3, not -2, Math.ceil goes away from 0 and Math.floor towards it.
  const size = shift(Math.abs(value), places)
  // Of 0.285*100 a machine makes a little less than 28.5: programs don't agree whether it goes up or down.
  const isBetween = round === Math.round ? places <= 0 && size % 1 === 0.5 : Number.isInteger(size)
  // The shifted size has lost what lies beyond 15 figures. If it stands right on a limit and the
  // value had more, the side is in doubt: 0.1+0.2 rounded up to 1 place has the size 3, but isn't
  // quite 0.3.
  if (isBetween && Number(value.toPrecision(15)) !== value) throw UNKNOWN
  return Math.sign(value) * shift(round(size), -places)
}
const roundBy =
  (round: (size: number) => number) =>
  (...[value, places]: Reckon[]): number =>
    roundTo(readNumber(value), Math.trunc(readNumber(places)), round)

/** "张三", 60, ">=60", "<>", "*公司". */
function readCondition(condition: Value): (value: Value) => boolean {
  const known = check(condition)
  if (known === undefined || typeof known === 'boolean') throw UNKNOWN
  // A condition without a sign means "=". The signs of two characters must stand first, or ">=60"
  // would be read as ">" and "=60".
  const [, sign = '=', text = ''] = /^(<>|<=|>=|=|<|>)?(.*)$/s.exec(toText(known))!
  if (isPlainNumber(text)) {
    const wanted = Number(text)
    const holds = OPERATORS[0]![sign]!
    const isEquality = sign === '=' || sign === '<>'
    return (value) => {
      if (typeof value === 'number') return holds(value, wanted) as boolean
      // Text that looks like the number is as good as the number, but only for "=" and "<>"; ">50"
      // passes it over. Empty cells, truth values and Faults meet "<>60".
      return (
        isEquality && (typeof value === 'string' && isPlainNumber(value) && Number(value) === wanted) === (sign === '=')
      )
    }
  }
  if (!/^(?:=|<>)$/.test(sign) || /~|\d{16}/.test(text) || (text === '' && known !== '')) throw UNKNOWN
  // The brackets in split keep "*" and "?" as parts of their own. In the rest, whatever isn't a
  // plain letter, digit or "_" gets a backslash, 张 as well, which a pattern allows only without
  // the flag u.
  const parts = text.split(/([*?])/).map((part) => ({ '*': '.*', '?': '.' })[part] ?? part.replace(/\W/g, '\\$&'))
  const pattern = new RegExp(`^${parts.join('')}$`, 'is')
  return (value) => {
    // It may be a day, or have a unit.
    if (typeof value === 'number' && /\p{N}/u.test(text)) throw UNKNOWN
    return (typeof value === 'string' || value === undefined ? pattern.test(value ?? '') : false) === (sign === '=')
  }
}

/** What stands in `wanted` beside the cells that meet all conditions, or these cells themselves. */
function select(conditions: readonly (Reckon | undefined)[], wanted?: Reckon): Area {
  const areas = conditions.filter((_, at) => at % 2 === 0).map((reckon) => readArea(reckon!()))
  const tests = conditions.filter((_, at) => at % 2 === 1).map((reckon) => readCondition(readOne(reckon!())))
  const chosen = wanted ? readArea(wanted()) : areas[0]!
  haveSameSize([chosen, ...areas])
  // An area without its condition can't be told. Nor can whole columns if an empty cell meets all
  // conditions, since the rows left out below would count, too.
  if (areas.length !== tests.length || (chosen.goesOn && tests.every((test) => test(undefined)))) throw UNKNOWN
  return { ...chosen, values: chosen.values.filter((_, at) => tests.every((test, on) => test(areas[on]!.values[at]))) }
}

function lookUp(key: Value, { values, columns }: Area, column: number, isNear: boolean): Value {
  const wanted = check(key) ?? 0
  if (!(column >= 1 && column <= columns) || /[*?~]/.test(String(wanted))) throw UNKNOWN
  let found: number | undefined
  for (let at = 0; at < values.length; at += columns) {
    const each = values[at]
    // From the worst mark to the best.
    if (isNear && (typeof each !== 'number' || (at > 0 && each <= Number(values[at - columns])))) throw UNKNOWN
    const difference = typeof each === typeof wanted ? compare(each, wanted) : Number.NaN
    // In a near search the last row not above the key wins: with 0, 60, 80 and the key 75 it is
    // the row of 60. Otherwise the first equal row does.
    if (isNear ? difference <= 0 : difference === 0) found = at
    if (!isNear && found !== undefined) break
  }
  if (found === undefined) throw new Fault('#N/A')
  return values[found + Math.floor(column) - 1]
}

function rank(number: number, numbers: readonly number[], isRising: boolean): number {
  if (!numbers.includes(number)) throw new Fault('#N/A')
  // Equals share a rank, and the next one is left out: 90, 80, 80, 70 get 1, 2, 2, 4.
  return 1 + numbers.filter((other) => (isRising ? other < number : other > number)).length
}

/** The number that Excel has for it, from March 1900 on. */
function readDay(reckon: Reckon | undefined): Date {
  const days = Math.floor(readNumber(reckon))
  if (days <= 60) throw UNKNOWN
  // Excel counts a 29 February 1900 that never was. From day 61 on, the first of March, the count
  // therefore fits if it starts at 30 December 1899.
  return new Date(Date.UTC(1899, 11, 30 + days))
}

function countDays(year: number, month: number, day: number): number {
  // The way back from readDay: the days since 1970, plus the number that 1 January 1970 has.
  // Months count from 0, and what is out of range rolls over: day 0 is the last day of the month
  // before.
  const days = Date.UTC(year, month, day) / 86_400_000 + 25_569
  if (days <= 60) throw UNKNOWN
  return days
}
/** The same day of another month, where it has one, else its last. */
function moveMonths(from: Date, months: number, day = from.getUTCDate()): number {
  const [year, month] = [from.getUTCFullYear(), from.getUTCMonth() + Math.trunc(months)]
  // A day that the month doesn't have rolls into the next month, past the last day, so the smaller
  // one is taken: a month after 31 January, 3 March loses to 28 February.
  return Math.min(countDays(year, month, day), countDays(year, month + 1, 0))
}

/** The place of the first one, counted from 1. */
function findPlace(key: Value, { values }: Area): number {
  const wanted = check(key)
  if (wanted === undefined || /[*?~]/.test(String(wanted))) throw UNKNOWN
  // The types are compared first: otherwise an empty cell would be found for 0, and a Fault passed
  // on the way would be thrown.
  const at = values.findIndex((value) => typeof value === typeof wanted && compare(value, wanted) === 0)
  if (at < 0) throw new Fault('#N/A')
  return at + 1
}

function readPlace({ values, rows, columns }: Area, first: number, second: number | undefined): Value {
  // In a single row a lone number counts columns: 3 in A1:E1 is C1. Elsewhere it counts rows.
  const [row, column] = rows === 1 && second === undefined ? [1, first] : [first, second ?? 1]
  if (!(row >= 1 && column >= 1) || (columns > 1 && rows > 1 && second === undefined)) throw UNKNOWN
  if (row > rows || column > columns) throw new Fault('#REF!')
  return values[(Math.floor(row) - 1) * columns + Math.floor(column) - 1]
}

/** The one at a place, as if they stood in their order. */
function pickInOrder(numbers: readonly number[], place: number): number {
  if (!(place >= 1 && place <= numbers.length)) throw new Fault('#NUM!')
  // A copy is sorted, as sort changes the list itself, and by difference, since by default 10
  // would come before 9.
  return [...numbers].sort((a, b) => a - b)[Math.ceil(place) - 1]!
}

const readString = (reckon: Reckon | undefined) => toText(readOne(reckon!()))
function readLength(reckon: Reckon | undefined): number {
  const length = reckon ? Math.trunc(readNumber(reckon)) : 1
  if (length < 0) throw new Fault('#VALUE!')
  return length
}

function isFault(reckon: Reckon | undefined): boolean {
  try {
    readOne(reckon!())
    return false
  } catch (error) {
    if (error instanceof Fault) return true
    throw error
  }
}

/**
 * All are read before AND or OR decides, so AND(FALSE,1/0) is #DIV/0! and not FALSE.
 */
const readTruths = (list: readonly Reckon[]): boolean[] => list.map((reckon) => toTruth(readOne(reckon())))

const FUNCTIONS: Record<string, (...list: Reckon[]) => Operand> = {
  SUM: (...list) => sum(readNumbers(list)),
  AVERAGE: (...list) => average(readNumbers(list)),
  MIN: (...list) => choose(readNumbers(list), Math.min),
  MAX: (...list) => choose(readNumbers(list), Math.max),
  COUNT: (...list) => sum(list.map((reckon) => readArea(reckon()).values.filter((v) => typeof v === 'number').length)),
  COUNTA: (...list) => sum(list.map((reckon) => readArea(reckon()).values.filter((v) => v !== undefined).length)),
  ROUND: roundBy(Math.round),
  ROUNDUP: roundBy(Math.ceil),
  ROUNDDOWN: roundBy(Math.floor),
  ABS: (number) => Math.abs(readNumber(number)),
  INT: (number) => roundTo(readNumber(number), 0, readNumber(number) < 0 ? Math.ceil : Math.floor),
  // Only one branch is reckoned, so IF(A1=0,0,B1/A1) doesn't divide by 0.
  IF: (test, yes, no = () => false) => (toTruth(readOne(test!())) ? yes!() : no()),
  IFERROR(reckon, otherwise) {
    try {
      return readOne(reckon!())
    } catch (error) {
      if (error instanceof Fault) return otherwise!()
      throw error
    }
  },
  AND: (...list) => readTruths(list).every(Boolean),
  OR: (...list) => readTruths(list).some(Boolean),
  NOT: (test) => !toTruth(readOne(test!())),
  SUMPRODUCT(...list) {
    const areas = list.map((reckon) => reckon()).map((o) => (isArea(o) ? o : { values: [o], rows: 1, columns: 1 }))
    haveSameSize(areas)
    // Truth values count as 0: SUMPRODUCT(A1:A9>60) is 0, while (A1:A9>60)*B1:B9 already consists
    // of numbers.
    const read = (value: Value) => (typeof check(value) === 'number' ? (value as number) : 0)
    return sum(areas[0]!.values.map((_, at) => areas.reduce((product, { values }) => product * read(values[at]), 1)))
  },
  SUMIF: (area, test, wanted) => sum(readNumbers([() => select([area, test], wanted)])),
  SUMIFS: (wanted, ...conditions) => sum(readNumbers([() => select(conditions, wanted)])),
  AVERAGEIF: (area, test, wanted) => average(readNumbers([() => select([area, test], wanted)])),
  AVERAGEIFS: (wanted, ...conditions) => average(readNumbers([() => select(conditions, wanted)])),
  COUNTIF: (...conditions) => select(conditions).values.length,
  COUNTIFS: (...conditions) => select(conditions).values.length,
  VLOOKUP: (key, area, column, isNear = () => true) =>
    lookUp(readOne(key!()), readArea(area!()), readNumber(column), toTruth(readOne(isNear()))),
  INDEX: (area, first, second) => readPlace(readArea(area!()), readNumber(first), second && readNumber(second)),
  MATCH(key, area, kind) {
    if (!kind || readNumber(kind) !== 0) throw UNKNOWN
    return findPlace(readOne(key!()), readArea(area!()))
  },
  MEDIAN(...list) {
    const numbers = readNumbers(list)
    return (pickInOrder(numbers, numbers.length / 2) + pickInOrder(numbers, Math.floor(numbers.length / 2) + 1)) / 2
  },
  SMALL: (area, place) => pickInOrder(readNumbers([area!]), readNumber(place)),
  LARGE(area, place) {
    const numbers = readNumbers([area!])
    return pickInOrder(numbers, numbers.length + 1 - Math.ceil(readNumber(place)))
  },
  YEAR: (day) => readDay(day).getUTCFullYear(),
  MONTH: (day) => readDay(day).getUTCMonth() + 1,
  DAY: (day) => readDay(day).getUTCDate(),
  DATE: (year, month, day) => countDays(readNumber(year), readNumber(month) - 1, readNumber(day)),
  EDATE: (day, months) => moveMonths(readDay(day), readNumber(months)),
  EOMONTH: (day, months) => moveMonths(readDay(day), readNumber(months), 31),
  LEN: (text) => readString(text).length,
  LEFT: (text, length) => readString(text).slice(0, readLength(length)),
  // slice(-0) would give the whole text, so a length of 0 becomes Infinity, which leaves nothing.
  RIGHT: (text, length) => readString(text).slice(-readLength(length) || Infinity),
  MID: (text, from, length) => readString(text).slice(readLength(from) - 1, readLength(from) - 1 + readLength(length)),
  CONCATENATE: (...list) => list.map(readString).join(''),
  HYPERLINK: (address, name = address) => readOne(name!()),
  IFS(...list) {
    const at = list.findIndex((test, place) => place % 2 === 0 && toTruth(readOne(test())))
    if (at < 0) throw new Fault('#N/A')
    return list[at + 1]!()
  },
  ISBLANK: (value) => readOne(value!()) === undefined,
  ISNUMBER: (value) => !isFault(value) && typeof readOne(value!()) === 'number',
  ISERROR: isFault,
  RANK: (number, area, isRising = () => false) =>
    rank(readNumber(number), readNumbers([area!]), toTruth(readOne(isRising()))),
}

/** A cell, several, or whole columns, with the name of their sheet. What follows must not make another word of it. */
const REFERENCE =
  /(?:('(?:[^']|'')+'|[\p{L}_][\p{L}\p{N}_.]*)!)?\$?([A-Z]{1,3})\$?(\d*)(?::\$?([A-Z]{1,3})\$?(\d*))?(?![\p{L}\p{N}_.(!:[#])/iuy
/**
 * Like REFERENCE, it matches only where lastIndex points. "<>" and "<=" stand before "<", or they
 * would be cut in two. A word counts as a function only with "(" right behind it.
 */
const OTHERS =
  /"(?:[^"]|"")*"|(?:\d+\.?\d*|\.\d+)(?:E[-+]?\d+)?|[A-Z][A-Z\d.]*(?=\()|TRUE|FALSE|<>|<=|>=|[-+*/^&=<>%(),]/iy

/** Where equal amounts are taken from each other at last, Excel shows no 0.0000000000018. */
function dropResidue(result: Operand, from: Operand): Operand {
  if (typeof result !== 'number' || Math.abs(result) > 1e-6) return result
  // 0.3-0.2-0.1 leaves about -2.8E-17. Measured against the 0.1 from which the last part is taken,
  // that is below the limit and becomes 0.
  return Math.abs(result) < Math.abs(toNumber(readOne(from))) * 1e-12 ? 0 : result
}

const MOST_COLUMNS = 16_384
function readReference([, sheet, left, top, right = left, bottom]: RegExpExecArray, ownSheet: string): Reference {
  // "A:A" has two empty rows, while a lone "A" has no bottom at all: that is a name and ends as
  // UNKNOWN.
  const isWhole = top === '' && bottom === ''
  if ((top === '' || bottom === '') && !isWhole) throw UNKNOWN
  // The letters are figures to the base 26, with A as 1: "AB" is 1*26+2 = 28.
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
 * The text comes without the "=" in front. What can't be parsed throws UNKNOWN at once, but a
 * function that isn't known does so only when it is reckoned. What is returned reads the cells
 * anew at each call.
 */
export function parseFormula(
  text: string,
  ownSheet: string,
  readCells: (reference: Reference) => Area,
): () => Exclude<Value, Fault> {
  // The three go together: token is the one in hand, reference its cells if it names some, and at
  // the place just behind it. Only next moves them.
  let at = 0
  let token = ''
  let reference: Reference | undefined
  function next(): void {
    while (/\s/.test(text.charAt(at))) at++
    // Both must be set each time, as exec moves lastIndex on or puts it back to 0.
    REFERENCE.lastIndex = OTHERS.lastIndex = at
    const cells = REFERENCE.exec(text)
    reference = cells ? readReference(cells, ownSheet) : undefined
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
    if (token === ')') return []
    const list = [readArgument()]
    while (token === ',') {
      next()
      list.push(readArgument())
    }
    return list
  }
  // An argument left empty, as in IF(A1,2,), is given all the same: it comes to an empty value and
  // doesn't call up the default.
  const readArgument = (): Reckon => (token === ',' || token === ')' ? () => undefined : readLevel(0))

  function readOperand(): Reckon {
    // Both are copied, as next overwrites them long before the functions below are called.
    const written = token
    const cells = reference
    if (written === '(') {
      next()
      const inner = readLevel(0)
      take(')')
      // The new function has a purpose: a subtraction in brackets is then not the same as last, so
      // (A1-B1) keeps its residue.
      return () => inner()
    }
    if (/^[A-Z].*/i.test(written) && !cells && text.charAt(at) === '(') {
      const name = written.toUpperCase()
      next()
      const list = readList()
      take(')')
      return () => {
        const reckon = Object.hasOwn(FUNCTIONS, name) ? FUNCTIONS[name] : undefined
        if (!reckon) throw UNKNOWN
        return reckon(...list)
      }
    }
    next()
    if (cells) return () => readCells(cells)
    // The sign is read with its operand and so binds closer than "^": -2^2 is 4, as in Excel.
    if (written === '-') {
      const inner = readOperand()
      return () => apply(minus, 0, inner())
    }
    if (written === '+') return readOperand()
    if (written.startsWith('"')) return () => written.slice(1, -1).replaceAll('""', '"')
    if (/^[\d.]/.test(written)) return () => Number(written)
    if (/^(?:TRUE|FALSE)$/i.test(written)) return () => written.toUpperCase() === 'TRUE'
    throw UNKNOWN
  }

  // Each level has its operands read by the next, which binds closer, and leaves operators it
  // doesn't know to its caller: in 1+2*3 the level of "+" gets 2*3 as its right side. Equal ones
  // go from the left: 2^3^2 is 64. Past the last entry only "%" is left.
  function readLevel(level: number): Reckon {
    const operators = OPERATORS[level]
    let left = operators ? readLevel(level + 1) : readOperand()
    while (operators ? Object.hasOwn(operators, token) : token === '%') {
      const operator = operators ? operators[token]! : over
      // left gets a new function below; without this copy that function would call itself without
      // end.
      const before = left
      next()
      const after = operators ? readLevel(level + 1) : () => 100
      const both = () => {
        const a = before()
        const result = apply(operator, a, after())
        // last is set after parsing but before any call, so only the plus or minus that is
        // reckoned last in the whole formula drops a residue.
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
