/** The functions of Excel that people use in sums of a sheet. */
import {
  check,
  compare,
  divide,
  Fault,
  haveSameSize,
  isArea,
  isPlainNumber,
  OPERATORS,
  readArea,
  readOne,
  toNumber,
  toText,
  toTruth,
  UNKNOWN,
  type Area,
  type Operand,
  type Reckon,
  type Value,
} from './sheetValues.ts'

/**
 * After "??" an expression is wanted, where a throw can't stand but a call can.
 */
function unknown(): never {
  throw UNKNOWN
}

const readNumber = (reckon: Reckon | undefined) => toNumber(readOne(reckon!()))
/** Text between numbers doesn't count, unless it stands in the formula itself. */
const readNumbers = (list: readonly Reckon[]): number[] =>
  list.flatMap((reckon) => {
    const operand = reckon()
    if (!isArea(operand)) return toNumber(operand)
    return readArea(operand).values.filter((value) => typeof check(value) === 'number') as number[]
  })
const sum = (numbers: readonly number[]) => numbers.reduce((total, number) => total + number, 0)
/**
 * The arrow function hands on just two numbers: reduce would give Math.min the index and the list
 * as well. Of no numbers at all it makes 0.
 */
const choose = (numbers: readonly number[], better: (a: number, b: number) => number) =>
  numbers.length > 0 ? numbers.reduce((best, number) => better(best, number)) : 0
const average = (numbers: readonly number[]) => divide(sum(numbers), numbers.length)

/** Of 1.005 the machine has a little less, and Excel makes 1.01 of it. */
function shift(number: number, places: number): number {
  const [figures, power = 0] = number.toPrecision(15).split('e')
  // A very small number already has a power, to which the places are added: 1e-7 by 2 becomes
  // "1.00000000000000e-5".
  return Number(`${figures}e${Number(power) + places}`)
}
function roundTo(value: number, places: number, round: (size: number) => number): number {
  const size = shift(Math.abs(value), places)
  // Of 0.285*100 a machine makes a little less than 28.5: programs don't agree whether it goes up or down.
  const isBetween = round === Math.round ? places <= 0 && size % 1 === 0.5 : Number.isInteger(size)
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
  const [, sign = '=', text = ''] = /^(<>|<=|>=|=|<|>)?(.*)$/s.exec(toText(known))!
  if (isPlainNumber(text)) {
    const wanted = Number(text)
    // This relies on the comparisons being the first entry of OPERATORS.
    const holds = OPERATORS[0]![sign]!
    const isEquality = sign === '=' || sign === '<>'
    return (value) => {
      if (typeof value === 'number') return holds(value, wanted) as boolean
      return (
        isEquality && (typeof value === 'string' && isPlainNumber(value) && Number(value) === wanted) === (sign === '=')
      )
    }
  }
  if (!/^(?:=|<>)$/.test(sign) || /~|\d{16}/.test(text) || (text === '' && known !== '')) throw UNKNOWN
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
  // Areas and conditions take turns in the list: areas at 0, 2, 4, their conditions at 1, 3, 5.
  const areas = conditions.filter((_, at) => at % 2 === 0).map((reckon) => readArea(reckon!()))
  const tests = conditions.filter((_, at) => at % 2 === 1).map((reckon) => readCondition(readOne(reckon!())))
  const chosen = wanted ? readArea(wanted()) : areas[0]!
  haveSameSize([chosen, ...areas])
  if (areas.length !== tests.length || (chosen.goesOn && tests.every((test) => test(undefined)))) throw UNKNOWN
  // Since all areas have the same size, the same index means the cell beside. at counts cells and
  // on counts conditions.
  return { ...chosen, values: chosen.values.filter((_, at) => tests.every((test, on) => test(areas[on]!.values[at]))) }
}

/** Where a key stands first. Of a table only the first column counts. */
function findKey(key: Exclude<Value, Fault>, values: readonly Value[], columns = 1): number {
  // An empty key isn't told here. VLOOKUP makes 0 of it beforehand, MATCH doesn't.
  if (key === undefined || /[*?~]/.test(String(key))) throw UNKNOWN
  // The remainder passes over all but the first column, yet the result stays an index into all
  // values: in a table of 3 columns, the third row is 6.
  const at = values.findIndex(
    (value, place) => place % columns === 0 && typeof value === typeof key && compare(value, key) === 0,
  )
  if (at < 0) throw new Fault('#N/A')
  return at
}

/** The last row that doesn't lie above a number. They stand from the worst mark to the best. */
function findBelow(key: Exclude<Value, Fault>, { values, columns }: Area): number {
  let found = -1
  for (let at = 0; at < values.length; at += columns) {
    const each = values[at]
    if (typeof each !== 'number' || (at > 0 && each <= Number(values[at - columns]))) throw UNKNOWN
    // Text as the key finds nothing and ends as #N/A. Later rows are still read after a find,
    // because a break in their order makes the whole result doubtful.
    if (typeof key === 'number' && compare(each, key) <= 0) found = at
  }
  if (found < 0) throw new Fault('#N/A')
  return found
}

function lookUp(key: Exclude<Value, Fault>, table: Area, column: number, isNear: boolean): Value {
  if (!(column >= 1 && column <= table.columns)) throw UNKNOWN
  // Both give the index of the first cell in the row. With 3 columns, a find at 6 and column 2,
  // the value is at 6+2-1 = 7.
  const at = isNear ? findBelow(key, table) : findKey(key, table.values, table.columns)
  return table.values[at + Math.floor(column) - 1]
}

function rank(number: number, numbers: readonly number[], isRising: boolean): number {
  if (!numbers.includes(number)) throw new Fault('#N/A')
  return 1 + numbers.filter((other) => (isRising ? other < number : other > number)).length
}

/** The number that Excel has for it, from March 1900 on. */
function readDay(reckon: Reckon | undefined): Date {
  const days = Math.floor(readNumber(reckon))
  if (days <= 60) throw UNKNOWN
  return new Date(Date.UTC(1899, 11, 30 + days))
}

function countDays(year: number, month: number, day: number): number {
  // Date.UTC counts months from 0 and rolls over what is too much: month 12 is January of the next
  // year.
  const days = Date.UTC(year, month, day) / 86_400_000 + 25_569
  if (days <= 60) throw UNKNOWN
  return days
}
/** The same day of another month, where it has one, else its last. */
function moveMonths(from: Date, months: number, day = from.getUTCDate()): number {
  const [year, month] = [from.getUTCFullYear(), from.getUTCMonth() + Math.trunc(months)]
  // EOMONTH hands in 31 as the day, which no month exceeds, so the second count, the last day of
  // the month, decides.
  return Math.min(countDays(year, month, day), countDays(year, month + 1, 0))
}

/**
 * Year, month and day are those of the local clock, then counted as if in UTC, so no hours of a
 * time zone can shift the day.
 */
const readToday = (now = new Date()) => countDays(now.getFullYear(), now.getMonth(), now.getDate())

/** Whole years, months or days from one day to another: an age, the time that somebody has worked here. */
function countSpan(from: Date, to: Date, unit: string): number {
  if (from > to) throw new Fault('#NUM!')
  const begun = (to.getUTCFullYear() - from.getUTCFullYear()) * 12 + to.getUTCMonth() - from.getUTCMonth()
  // The last month counts only once its day is reached: from 15 March 2020 to 10 March 2024, 48
  // months have begun but 47 are whole. That makes 3 for "Y" and 11 for "YM".
  const months = begun - Number(to.getUTCDate() < from.getUTCDate())
  const spans: Record<string, number> = {
    Y: Math.floor(months / 12),
    M: months,
    D: (to.getTime() - from.getTime()) / 86_400_000,
    YM: months % 12,
  }
  // Other units, such as "MD", are not told.
  return spans[unit.toUpperCase()] ?? unknown()
}

/** "yyyy-mm", "m月d日" */
const DAY_PATTERN = /^(?:yyyy|yy|mm?|dd?|[-/.年月日])+$/i
/** "000", "#,##0.00" and "0.0%" */
const NUMBER_PATTERN = /^(#,##)?(0+)(?:\.(0+))?(%?)$/

function writeText(value: Value, pattern: string): string {
  // Words stay as they are, whatever the pattern, even one that is not known here. Text like "5"
  // goes on as a number.
  if (typeof value === 'string' && !isPlainNumber(value)) return value
  const number = toNumber(value)
  if (DAY_PATTERN.test(pattern)) {
    // The ISO form starts with "2027-01-03T", so the first three parts are the year and the month
    // and day with two figures each.
    const [year, month, day] = readDay(() => number)
      .toISOString()
      .split(/[-T]/)
    return pattern.replace(/[ymd]+/gi, (sign) => {
      const part = { y: year!, m: month!, d: day! }[sign.charAt(0).toLowerCase()]!
      // A single letter drops the zero in front, and longer ones take that many figures from the
      // end: 3 January 2027 is "1月3日" by "m月d日" and "27" by "yy".
      return sign.length === 1 ? String(Number(part)) : part.slice(-sign.length)
    })
  }
  // Without a point in the pattern the group is missing, and the length of the empty text gives 0
  // places. "0.0%" has 1 place and a percent sign.
  const [, hasCommas, whole, { length: places } = '', percent] = NUMBER_PATTERN.exec(pattern) ?? unknown()
  // The sign is left off until the end, so that filling up with zeros and setting commas deal with
  // figures only.
  const size = roundTo(Math.abs(number) * (percent ? 100 : 1), places, Math.round)
  if (size >= 1e15) throw UNKNOWN
  // toFixed brings back the zeros that a number doesn't keep, and the part behind the point is put
  // aside, as commas belong only in front of it.
  const [figures = '', ...rest] = size.toFixed(places).split('.')
  const long = figures.padStart(whole!.length, '0')
  // A comma goes where a multiple of three figures follows up to the end, but not at the very
  // start: 1234.5 by "#,##0.00" is "1,234.50".
  const written = hasCommas ? long.replace(/\B(?=(?:\d{3})+$)/g, ',') : long
  // What is rounded to nothing loses its minus: -0.001 by "0.00" is "0.00".
  return `${number < 0 && size > 0 ? '-' : ''}${[written, ...rest].join('.')}${percent}`
}

function readPlace({ values, rows, columns }: Area, first: number, second: number | undefined): Value {
  // A lone number counts along the only row there is, otherwise down the rows. For a table with
  // several of both, the next line gives up on it.
  const [row, column] = rows === 1 && second === undefined ? [1, first] : [first, second ?? 1]
  if (!(row >= 1 && column >= 1) || (columns > 1 && rows > 1 && second === undefined)) throw UNKNOWN
  if (row > rows || column > columns) throw new Fault('#REF!')
  return values[(Math.floor(row) - 1) * columns + Math.floor(column) - 1]
}

/** The one at a place, as if they stood in their order. */
function pickInOrder(numbers: readonly number[], place: number): number {
  if (!(place >= 1 && place <= numbers.length)) throw new Fault('#NUM!')
  return [...numbers].sort((a, b) => a - b)[Math.ceil(place) - 1]!
}

const readString = (reckon: Reckon | undefined) => toText(readOne(reckon!()))
function readLength(reckon: Reckon | undefined): number {
  // A length left out is 1, so LEFT("abc") is "a". One given but empty is 0.
  const length = reckon ? Math.trunc(readNumber(reckon)) : 1
  if (length < 0) throw new Fault('#VALUE!')
  return length
}

/** What a formula comes to, or something in place of an error. */
function reckonOr(reckon: Reckon | undefined, otherwise: Reckon): Operand {
  try {
    // readOne belongs inside the try: a Fault that lies in a cell is returned as a value and is
    // thrown only by reading it.
    return readOne(reckon!())
  } catch (error) {
    // otherwise runs outside the try, so an error of its own comes out as the result.
    if (error instanceof Fault) return otherwise()
    throw error
  }
}

/**
 * map reads every argument first. With a loop that stops early, an error in a later one would be
 * hidden.
 */
const readTruths = (list: readonly Reckon[]): boolean[] => list.map((reckon) => toTruth(readOne(reckon())))

/** No function of Excel: where HYPERLINK leads, in place of the words that it shows. */
export const LINK_TARGET = 'LINKTARGET'

/**
 * The arguments come unreckoned, and each function decides which of them to reckon, how often, and
 * whether an area will do.
 */
export const FUNCTIONS: Record<string, (...list: Reckon[]) => Operand> = {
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
  INT(reckon) {
    const number = readNumber(reckon)
    // roundTo works on the size without its sign: -2.5 has 2.5, Math.ceil makes 3 of it, and the
    // result is -3, the next whole number below.
    return roundTo(number, 0, number < 0 ? Math.ceil : Math.floor)
  },
  IF: (test, yes, no = () => false) => (toTruth(readOne(test!())) ? yes!() : no()),
  IFERROR: (reckon, otherwise) => reckonOr(reckon, otherwise!),
  AND: (...list) => readTruths(list).every(Boolean),
  OR: (...list) => readTruths(list).some(Boolean),
  NOT: (test) => !toTruth(readOne(test!())),
  SUMPRODUCT(...list) {
    const areas = list.map((reckon) => reckon()).map((o) => (isArea(o) ? o : { values: [o], rows: 1, columns: 1 }))
    haveSameSize(areas)
    // Empty cells, text and truth values count as 0, but a Fault is thrown.
    const read = (value: Value) => (typeof check(value) === 'number' ? (value as number) : 0)
    return sum(areas[0]!.values.map((_, at) => areas.reduce((product, { values }) => product * read(values[at]), 1)))
  },
  // The chosen cells go in as a Reckon, so readNumbers treats them like any area: text is skipped
  // and a Fault is thrown.
  SUMIF: (area, test, wanted) => sum(readNumbers([() => select([area, test], wanted)])),
  SUMIFS: (wanted, ...conditions) => sum(readNumbers([() => select(conditions, wanted)])),
  AVERAGEIF: (area, test, wanted) => average(readNumbers([() => select([area, test], wanted)])),
  AVERAGEIFS: (wanted, ...conditions) => average(readNumbers([() => select(conditions, wanted)])),
  COUNTIF: (...conditions) => select(conditions).values.length,
  COUNTIFS: (...conditions) => select(conditions).values.length,
  VLOOKUP: (key, area, column, isNear = () => true) =>
    lookUp(readOne(key!()) ?? 0, readArea(area!()), readNumber(column), toTruth(readOne(isNear()))),
  INDEX: (area, first, second) => readPlace(readArea(area!()), readNumber(first), second && readNumber(second)),
  MATCH(key, area, kind) {
    // Without a kind, or with one other than 0, the list would have to be in order, which isn't
    // tested here.
    if (!kind || readNumber(kind) !== 0) throw UNKNOWN
    return findKey(readOne(key!()), readArea(area!()).values) + 1
  },
  MEDIAN(...list) {
    const numbers = readNumbers(list)
    return (pickInOrder(numbers, numbers.length / 2) + pickInOrder(numbers, Math.floor(numbers.length / 2) + 1)) / 2
  },
  SMALL: (area, place) => pickInOrder(readNumbers([area!]), readNumber(place)),
  LARGE(area, place) {
    const numbers = readNumbers([area!])
    // The place from the top is turned into one from the bottom: of 5 numbers the second largest
    // is at 5+1-2 = 4.
    return pickInOrder(numbers, numbers.length + 1 - Math.ceil(readNumber(place)))
  },
  TODAY: () => readToday(),
  DATEDIF: (from, to, unit) => countSpan(readDay(from), readDay(to), readString(unit)),
  TEXT: (value, pattern) => writeText(readOne(value!()), readString(pattern)),
  YEAR: (day) => readDay(day).getUTCFullYear(),
  MONTH: (day) => readDay(day).getUTCMonth() + 1,
  DAY: (day) => readDay(day).getUTCDate(),
  DATE: (year, month, day) => countDays(readNumber(year), readNumber(month) - 1, readNumber(day)),
  EDATE: (day, months) => moveMonths(readDay(day), readNumber(months)),
  EOMONTH: (day, months) => moveMonths(readDay(day), readNumber(months), 31),
  LEN: (text) => readString(text).length,
  LEFT: (text, length) => readString(text).slice(0, readLength(length)),
  // A length of 0 gives -0, which slice would take as the start of the text; Infinity leaves
  // nothing instead.
  RIGHT: (text, length) => readString(text).slice(-readLength(length) || Infinity),
  MID(text, from, length) {
    // Excel counts characters from 1 and slice from 0: MID("abcdef",2,3) takes 1 to 4, so "bcd".
    const [whole, start] = [readString(text), readLength(from) - 1]
    return whole.slice(start, start + readLength(length))
  },
  CONCATENATE: (...list) => list.map(readString).join(''),
  HYPERLINK: (address, name = address) => readOne(name!()),
  // It takes the arguments of HYPERLINK as they stand and reads only the first, so the one name
  // can be put in place of the other.
  [LINK_TARGET]: (address) => readOne(address!()),
  IFS(...list) {
    // Tests stand at even places, each with its result behind it. The search stops at the first
    // test that holds, so later ones aren't reckoned and can't bring in an error.
    const at = list.findIndex((test, place) => place % 2 === 0 && toTruth(readOne(test())))
    if (at < 0) throw new Fault('#N/A')
    return list[at + 1]!()
  },
  ISBLANK: (value) => readOne(value!()) === undefined,
  ISNUMBER: (value) =>
    reckonOr(
      () => typeof readOne(value!()) === 'number',
      () => false,
    ),
  ISERROR(value) {
    const pass = () => {
      // The value itself doesn't matter, only whether reading it throws a Fault. UNKNOWN still
      // comes out, as reckonOr throws it on.
      readOne(value!())
      return false
    }
    return reckonOr(pass, () => true)
  },
  RANK: (number, area, isRising = () => false) =>
    rank(readNumber(number), readNumbers([area!]), toTruth(readOne(isRising()))),
}
