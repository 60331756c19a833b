/** The functions of Excel that people use in sums of a sheet. */
import { writeChineseAmount, writeFormally } from '#shared/chineseNumbers.ts'
import { DAY_FUNCTIONS, readDay } from './sheetDays.ts'
import {
  apply,
  check,
  compare,
  divide,
  Fault,
  haveSameSize,
  isArea,
  OPERATORS,
  plus,
  readArea,
  readFigures,
  readNumber,
  readOne,
  readString,
  toNumber,
  toText,
  toTruth,
  unknown,
  UNKNOWN,
  type Area,
  type Operand,
  type Reckon,
  type Value,
} from './sheetValues.ts'

/** Text between numbers doesn't count, unless it stands in the formula itself. */
const readNumbers = (list: readonly Reckon[]): number[] =>
  list.flatMap((reckon) => {
    // A reckoned single value goes through `toNumber`, while of an area only the numbers are kept.
    const operand = reckon()
    if (!isArea(operand)) return toNumber(operand)
    return readArea(operand).values.filter((value) => typeof check(value) === 'number') as number[]
  })
const sum = (numbers: readonly number[]) => numbers.reduce((total, number) => total + number, 0)
/**
 * Nothing to choose from makes 0, where `reduce` alone would throw. The callback hands on just two
 * arguments, since Math.min and Math.max would also take in the index and the array.
 */
const choose = (numbers: readonly number[], better: (a: number, b: number) => number) =>
  numbers.length > 0 ? numbers.reduce((best, number) => better(best, number)) : 0
const multiply = (numbers: readonly number[]) => choose(numbers, (product, number) => product * number)
const average = (numbers: readonly number[]) => divide(sum(numbers), numbers.length)

/** How far numbers lie around their middle. Of a sample there is one less. */
function spread(numbers: readonly number[], missing: number): number {
  // For 1, 2, 3 the middle is 2 and the squares add up to 2: with `missing` 1 that gives the root
  // of 2 / 2, with 0 the root of 2 / 3.
  const middle = average(numbers)
  return Math.sqrt(divide(sum(numbers.map((number) => (number - middle) ** 2)), numbers.length - missing))
}

/** What is paid each month for a loan. */
function payRate(rate: number, months: number, loan: number): number {
  // The rate is that of one month, and the result is negative because it is paid out: 1000 at 0.1
  // over one month gives -1100. A rate of 0 would end in 0 / 0, so the loan is simply split.
  return -(rate === 0 ? divide(loan, months) : (loan * rate) / (1 - (1 + rate) ** -months))
}
/** How much of it is interest: on what is left of the loan before. */
function payInterest(rate: number, month: number, months: number, loan: number): number {
  // `payRate` is negative, so the second part takes off what the earlier payments have settled. In
  // month 1 `grown` is 1, and only loan * rate remains.
  const grown = (1 + rate) ** (month - 1)
  return -(loan * grown * rate + payRate(rate, months, loan) * (grown - 1))
}

/** Of 1.005 the machine has a little less, and Excel makes 1.01 of it. */
function shift(number: number, places: number): number {
  // The point is moved in the written number instead of multiplying: 1.005 becomes
  // "1.00500000000000e2", which is 100.5, rounds to 101 and moves back to 1.01.
  const [figures, power = 0] = number.toPrecision(15).split('e')
  return Number(`${figures}e${Number(power) + places}`)
}
/**
 * Rounding works on the size and puts the sign back afterwards, so -2.5 rounds to -3, and
 * `Math.ceil` always leads away from zero.
 */
function roundTo(value: number, places: number, round: (size: number) => number): number {
  const size = shift(Math.abs(value), places)
  // Of 0.285*100 a machine makes a little less than 28.5: programs don't agree whether it goes up or down.
  const isBetween = round === Math.round ? places <= 0 && size % 1 === 0.5 : Number.isInteger(size)
  // It throws only if the value itself differs from its 15 figures. A plain 28.5 goes through.
  if (isBetween && Number(value.toPrecision(15)) !== value) throw UNKNOWN
  return Math.sign(value) * shift(round(size), -places)
}
/** Overtime counts in half hours. */
const roundToStep = (value: number, step: number, round: (size: number) => number) =>
  value < 0 || step <= 0 ? unknown() : roundTo(value / step, 0, round) * step
const roundBy =
  (round: (size: number) => number) =>
  (...[value, places]: Reckon[]): number =>
    roundTo(readNumber(value), Math.trunc(readNumber(places)), round)

/** "张三", 60, ">=60", "<>", "*公司". */
function readCondition(condition: Value): (value: Value) => boolean {
  const known = check(condition)
  if (known === undefined || typeof known === 'boolean') throw UNKNOWN
  // Two-character signs stand first in the pattern, or ">=60" would split into ">" and "=60".
  // Without a sign the condition means equality.
  const [, sign = '=', text = ''] = /^(<>|<=|>=|=|<|>)?(.*)$/s.exec(toText(known))!
  const wanted = readFigures(text)
  if (wanted !== undefined) {
    const holds = OPERATORS[0]![sign]!
    const isEquality = sign === '=' || sign === '<>'
    return (value) => {
      if (typeof value === 'number') return holds(value, wanted) as boolean
      // A text "60" equals the number 60 here, but no text or empty cell is ever greater or less.
      // Under "<>60" whatever isn't 60 counts, empty cells too.
      return isEquality && (typeof value === 'string' && readFigures(value) === wanted) === (sign === '=')
    }
  }
  // Texts can only be equal or not. An empty condition passes and finds empty cells, but a bare
  // "=" or "<>" is refused.
  if (!/^(?:=|<>)$/.test(sign) || /~|\d{16}/.test(text) || (text === '' && known !== '')) throw UNKNOWN
  const parts = text.split(/([*?])/).map((part) => ({ '*': '.*', '?': '.' })[part] ?? part.replace(/\W/g, '\\$&'))
  // The whole text must fit, in either case of letters. "*公司" becomes ^.*\公\司$, and such
  // backslashes are allowed only as long as the pattern has no u flag.
  const pattern = new RegExp(`^${parts.join('')}$`, 'is')
  return (value) => {
    // It may be a day, or have a unit.
    if (typeof value === 'number' && /\p{N}/u.test(text)) throw UNKNOWN
    // An empty cell is tested as an empty text. Numbers, truths and errors never fit, so they
    // count under "<>" alone.
    return (typeof value === 'string' || value === undefined ? pattern.test(value ?? '') : false) === (sign === '=')
  }
}

/** What stands in `wanted` beside the cells that meet all conditions, or these cells themselves. */
function select(conditions: readonly (Reckon | undefined)[], wanted?: Reckon): Area {
  // Areas and tests take turns in the list: even places hold an area, odd ones the condition for
  // it.
  const areas = conditions.filter((_, at) => at % 2 === 0).map((reckon) => readArea(reckon!()))
  const tests = conditions.filter((_, at) => at % 2 === 1).map((reckon) => readCondition(readOne(reckon!())))
  const chosen = wanted ? readArea(wanted()) : areas[0]!
  haveSameSize([chosen, ...areas])
  // Each area needs its test. With `goesOn` set, tests that all accept an empty cell leave no
  // certain answer.
  if (areas.length !== tests.length || (chosen.goesOn && tests.every((test) => test(undefined)))) throw UNKNOWN
  // Cells are matched by their place in the flat list. `rows` and `columns` stay those of `chosen`
  // though the list gets shorter, so callers may use only `values`.
  return { ...chosen, values: chosen.values.filter((_, at) => tests.every((test, on) => test(areas[on]!.values[at]))) }
}

/** Where a key stands first. Of a table only the first column counts. */
function findKey(key: Exclude<Value, Fault>, values: readonly Value[], columns = 1): number {
  // The result is a place in the flat list, not a row. Kinds must agree: the text "60" doesn't
  // find the number 60. Empty keys and wildcards are refused.
  if (key === undefined || /[*?~]/.test(String(key))) throw UNKNOWN
  const at = values.findIndex(
    (value, place) => place % columns === 0 && typeof value === typeof key && compare(value, key) === 0,
  )
  if (at < 0) throw new Fault('#N/A')
  return at
}

/** The last row that doesn't lie above a number. They stand from the worst mark to the best. */
function findBelow(key: Exclude<Value, Fault>, { values, columns }: Area): number {
  let found = -1
  // The loop runs on after a hit, because the whole first column must prove to be rising numbers.
  // With 0, 60, 90 in a table of two columns, 75 finds place 2, the start of the second row.
  for (let at = 0; at < values.length; at += columns) {
    const each = values[at]
    if (typeof each !== 'number' || (at > 0 && each <= Number(values[at - columns]))) throw UNKNOWN
    if (typeof key === 'number' && compare(each, key) <= 0) found = at
  }
  if (found < 0) throw new Fault('#N/A')
  return found
}

function lookUp(key: Exclude<Value, Fault>, table: Area, column: number, isNear: boolean): Value {
  // Written as a negation so that NaN is refused too. A column of 2.9 counts as 2.
  if (!(column >= 1 && column <= table.columns)) throw UNKNOWN
  const at = isNear ? findBelow(key, table) : findKey(key, table.values, table.columns)
  return table.values[at + Math.floor(column) - 1]
}

/** The last one that doesn't lie above a number, as the marks of an exam stand in their order, or simply the last. */
function findLast(key: number, values: readonly Value[]): number {
  let found = -1
  let before = -Infinity
  for (const [at, value] of values.entries()) {
    // Skipping errors is what makes LOOKUP(1,0/(...),...) work: rows that don't fit are errors,
    // the others 0, and the last 0 wins. Equal neighbours are allowed for the same reason.
    if (value instanceof Fault || value === undefined) continue
    if (typeof value !== 'number' || value < before) throw UNKNOWN
    before = value
    if (compare(value, key) <= 0) found = at
  }
  if (found < 0) throw new Fault('#N/A')
  return found
}

/** Subtotals would count twice. */
function dropSubtotals(reckon: Reckon): Area {
  const area = readArea(reckon())
  if (area.hidesRows) throw UNKNOWN
  // `subtotals` holds places in `values`, so it must be asked before anything is filtered out.
  return { ...area, values: area.values.filter((_, at) => !area.subtotals?.has(at)) }
}
const SUBTOTALS: Record<number, string> = { 1: 'AVERAGE', 2: 'COUNT', 3: 'COUNTA', 4: 'MAX', 5: 'MIN', 9: 'SUM' }

function rank(number: number, numbers: readonly number[], isRising: boolean): number {
  if (!numbers.includes(number)) throw new Fault('#N/A')
  // Equal numbers share a rank and the next one skips: in 90, 90, 80 the 80 comes third.
  return 1 + numbers.filter((other) => (isRising ? other < number : other > number)).length
}

/** "yyyy-mm", "m月d日" */
const DAY_PATTERN = /^(?:(?:yy){1,2}(?!y)|mm?(?!m)|dd?(?!d)|aaaa|[-/.年月日 ])+$/i
/** "h:mm" and "[h]:mm" */
const TIME_PATTERN = /^(?:(hh?)|\[h\]):mm$/i
/** 壹仟贰佰. Formulas look for the point of 壹拾贰.伍, and put "元" in its place. */
const IN_WORDS = /^\[DBNum2\](?:\[\$-804\])?(0|General|G\/通用格式)?$/i
function writeInWords(number: number, kind: string | undefined): string {
  // Only the kind "0" rounds to a whole number first; the others keep their decimals.
  const figures = toText(kind === '0' ? roundTo(number, 0, Math.round) : number)
  return writeFormally(writeChineseAmount(figures)).replace('点', '.')
}
/** "000", "#,##0.00", "0.0%", and the "0-00-00" that makes a day of 19900316. */
const NUMBER_PATTERN = /^(#,##)?(0+)(?:\.(0+))?(%?)$/
const PARTED_PATTERN = /^0+(?:-0+)+$/

function writeText(value: Value, pattern: string): string {
  // Text that isn't a number comes back unchanged, whatever the pattern; a text such as "60" goes
  // on as a number.
  if (typeof value === 'string' && readFigures(value) === undefined) return value
  const number = toNumber(value)
  if (DAY_PATTERN.test(pattern)) {
    const date = readDay(() => number)
    // The ISO text is in UTC, so the weekday below must come from `getUTCDay` as well.
    const [year, month, day] = date.toISOString().split(/[-T]/)
    return pattern.replace(/([ymda])\1*/gi, (sign) => {
      if (/^a/i.test(sign)) return `星期${'日一二三四五六'.charAt(date.getUTCDay())}`
      const part = { y: year!, m: month!, d: day! }[sign.charAt(0).toLowerCase()]!
      // One letter drops the leading zero, and longer runs take that many figures from the end:
      // March is "3" for "m" and "03" for "mm", and "yy" of 2024 is "24".
      return sign.length === 1 ? String(Number(part)) : part.slice(-sign.length)
    })
  }
  const [isTime, hour] = TIME_PATTERN.exec(pattern) ?? []
  if (isTime) {
    // A day is 1, so 1440 makes minutes of it. Without rounding to six places first,
    // 499.9999999999 would fall to 499 instead of 500, which is 8:20.
    const minutes = Math.floor(Number((number * 1440).toFixed(6)))
    if (minutes < 0) throw UNKNOWN
    // `hour` is set for "h" and "hh" only; for "[h]" the remainder by Infinity leaves the hours
    // whole. 1.5 days are 12:00 with "h:mm" and 36:00 with "[h]:mm".
    const hours = String(Math.floor(minutes / 60) % (hour ? 24 : Infinity)).padStart(hour?.length ?? 1, '0')
    return `${hours}:${String(minutes % 60).padStart(2, '0')}`
  }
  if (PARTED_PATTERN.test(pattern)) {
    const digits = [...toText(number)]
    // The figures are filled in from the right, with 0 once they run out. What is left over goes
    // in front: 19900316 in "0-00-00" leaves 199 before "0-03-16", giving 1990-03-16.
    const end = [...pattern].reverse().map((sign) => (sign === '0' ? (digits.pop() ?? '0') : sign))
    return [...digits, ...end.reverse()].join('')
  }
  const inWords = IN_WORDS.exec(pattern)
  if (inWords) return number < 0 ? unknown() : writeInWords(number, inWords[1])
  const [, hasCommas, whole, { length: places } = '', percent] = NUMBER_PATTERN.exec(pattern) ?? unknown()
  const size = roundTo(Math.abs(number) * (percent ? 100 : 1), places, Math.round)
  // `roundTo` keeps only 15 figures, so longer numbers couldn't be written exactly.
  if (size >= 1e15) throw UNKNOWN
  const [figures = '', ...rest] = size.toFixed(places).split('.')
  const long = figures.padStart(whole!.length, '0')
  const written = hasCommas ? long.replace(/\B(?=(?:\d{3})+$)/g, ',') : long
  // The minus depends on the rounded size, so -0.4 in the pattern "0" is written "0" and not "-0".
  return `${number < 0 && size > 0 ? '-' : ''}${[written, ...rest].join('.')}${percent}`
}

function readPlace({ values, rows, columns }: Area, first: number, second: number | undefined): Value {
  // In a single row a lone number means the column, otherwise the row. An area with several of
  // both needs two numbers.
  const [row, column] = rows === 1 && second === undefined ? [1, first] : [first, second ?? 1]
  if (!(row >= 1 && column >= 1) || (columns > 1 && rows > 1 && second === undefined)) throw UNKNOWN
  if (row > rows || column > columns) throw new Fault('#REF!')
  // Values lie row after row: with 3 columns, row 2 and column 3 are at 1 * 3 + 3 - 1 = 5.
  return values[(Math.floor(row) - 1) * columns + Math.floor(column) - 1]
}

/** The one at a place, as if they stood in their order. */
function pickInOrder(numbers: readonly number[], place: number): number {
  if (!(place >= 1 && place <= numbers.length)) throw new Fault('#NUM!')
  // Sorting works on a copy, or the caller's list would change its order. Places count from 1, and
  // a broken one is rounded up.
  return [...numbers].sort((a, b) => a - b)[Math.ceil(place) - 1]!
}

function readLength(reckon: Reckon | undefined): number {
  // Left out, the length is 1, as in LEFT(A1).
  const length = reckon ? Math.trunc(readNumber(reckon)) : 1
  if (length < 0) throw new Fault('#VALUE!')
  return length
}

/** What a formula comes to, or something in place of an error. */
function reckonOr(reckon: Reckon | undefined, otherwise: Reckon, kind = /^/): Operand {
  try {
    // The argument must be reckoned inside the `try`, which is why it comes as a function.
    // `otherwise` runs only after a Fault whose message fits `kind`; anything else is thrown on.
    return readOne(reckon!())
  } catch (error) {
    if (error instanceof Fault && kind.test(error.message)) return otherwise()
    throw error
  }
}

const readTexts = (list: readonly Reckon[]): string[] =>
  list.flatMap((reckon) => {
    const operand = reckon()
    return (isArea(operand) ? readArea(operand).values : [operand]).map(toText)
  })
const readTruths = (list: readonly Reckon[]): boolean[] => list.map((reckon) => toTruth(readOne(reckon())))

/** No function of Excel: where HYPERLINK leads, in place of the words that it shows. */
export const LINK_TARGET = 'LINKTARGET'

/**
 * Arguments arrive unreckoned, and each function calls those it needs, which lets IF and IFERROR
 * leave some alone. Names must be in capitals, as the parser looks them up that way. An entry here
 * replaces one of the same name from DAY_FUNCTIONS.
 */
export const FUNCTIONS: Record<string, (...list: Reckon[]) => Operand> = {
  ...DAY_FUNCTIONS,
  SUM: (...list) => sum(readNumbers(list)),
  AVERAGE: (...list) => average(readNumbers(list)),
  MIN: (...list) => choose(readNumbers(list), Math.min),
  MAX: (...list) => choose(readNumbers(list), Math.max),
  COUNT: (...list) => sum(list.map((reckon) => readArea(reckon()).values.filter((v) => typeof v === 'number').length)),
  COUNTA: (...list) => sum(list.map((reckon) => readArea(reckon()).values.filter((v) => v !== undefined).length)),
  // An empty text counts as blank here but also counts in COUNTA, so the two can add up to more
  // than the number of cells.
  COUNTBLANK: (area) => readArea(area!()).values.filter((value) => value === undefined || value === '').length,
  SUBTOTAL(kind, ...list) {
    // 9 and 109 both lead to SUM, as only the last two figures count.
    const name = SUBTOTALS[readNumber(kind) % 100] ?? unknown()
    return FUNCTIONS[name]!(...list.map((reckon) => () => dropSubtotals(reckon)))
  },
  PRODUCT: (...list) => multiply(readNumbers(list)),
  STDEV: (...list) => spread(readNumbers(list), 1),
  STDEVP: (...list) => spread(readNumbers(list), 0),
  PMT: (rate, months, loan, ...more) =>
    more.length > 0 ? unknown() : payRate(readNumber(rate), readNumber(months), readNumber(loan)),
  IPMT: (rate, month, months, loan, ...more) =>
    more.length > 0
      ? unknown()
      : payInterest(readNumber(rate), readNumber(month), readNumber(months), readNumber(loan)),
  // What is paid less the interest in it: 1000 at 0.1 over one month gives -1100 + 100 = -1000.
  // Further arguments are passed on, so that PMT and IPMT refuse them.
  PPMT: (rate, month, months, ...loan) =>
    toNumber(readOne(FUNCTIONS.PMT!(rate!, months!, ...loan))) -
    toNumber(readOne(FUNCTIONS.IPMT!(rate!, month!, months!, ...loan))),
  MOD(number, divisor) {
    const [all, by] = [readNumber(number), readNumber(divisor)]
    // The result takes the sign of the divisor: MOD(-1, 3) is -1 + 3 = 2, where the % of
    // JavaScript gives -1.
    return all - by * Math.floor(divide(all, by))
  },
  CEILING: (number, step) => roundToStep(readNumber(number), readNumber(step), Math.ceil),
  FLOOR: (number, step) => roundToStep(readNumber(number), readNumber(step), Math.floor),
  POWER: (number, power) => OPERATORS[4]!['^']!(readNumber(number), readNumber(power)),
  SQRT: (number) => OPERATORS[4]!['^']!(readNumber(number), 0.5),
  ROUND: roundBy(Math.round),
  ROUNDUP: roundBy(Math.ceil),
  ROUNDDOWN: roundBy(Math.floor),
  ABS: (number) => Math.abs(readNumber(number)),
  INT(reckon) {
    const number = readNumber(reckon)
    // `roundTo` sees only the size, so a negative number needs `Math.ceil` to go down: -2.5
    // becomes -3.
    return roundTo(number, 0, number < 0 ? Math.ceil : Math.floor)
  },
  // Only the branch chosen is reckoned, so an error in the other doesn't show.
  IF: (test, yes, no = () => false) => (toTruth(readOne(test!())) ? yes!() : no()),
  IFERROR: (reckon, otherwise) => reckonOr(reckon, otherwise!),
  IFNA: (reckon, otherwise) => reckonOr(reckon, otherwise!, /^#N\/A$/),
  CHOOSE: (place, ...list) => (list[Math.trunc(readNumber(place)) - 1] ?? unknown())(),
  SWITCH(wanted, ...list) {
    const known = readOne(wanted!())
    // Values and results take turns. A last one without a partner is the default: asking for
    // `list[place + 1]` keeps it from being compared, and an even count means there is none.
    const at = list.findIndex(
      (value, place) => place % 2 === 0 && list[place + 1] && compare(readOne(value()), known) === 0,
    )
    if (at < 0 && list.length % 2 === 0) throw new Fault('#N/A')
    return list.at(at < 0 ? -1 : at + 1)!()
  },
  // All arguments are reckoned first, even if an early one already decides.
  AND: (...list) => readTruths(list).every(Boolean),
  OR: (...list) => readTruths(list).some(Boolean),
  NOT: (test) => !toTruth(readOne(test!())),
  SUMPRODUCT(...list) {
    const areas = list.map((reckon) => reckon()).map((o) => (isArea(o) ? o : { values: [o], rows: 1, columns: 1 }))
    haveSameSize(areas)
    // Texts, truths and empty cells count as 0 here, so a bare comparison adds nothing until a
    // formula makes numbers of it.
    const read = (value: Value) => (typeof check(value) === 'number' ? (value as number) : 0)
    // {2,3} and {10,20} give 2 * 10 + 3 * 20 = 80.
    return sum(areas[0]!.values.map((_, at) => areas.reduce((product, { values }) => product * read(values[at]), 1)))
  },
  // The selection is wrapped as an argument again, so `readNumbers` skips texts among the chosen
  // cells.
  SUMIF: (area, test, wanted) => sum(readNumbers([() => select([area, test], wanted)])),
  SUMIFS: (wanted, ...conditions) => sum(readNumbers([() => select(conditions, wanted)])),
  MAXIFS: (wanted, ...conditions) => choose(readNumbers([() => select(conditions, wanted)]), Math.max),
  MINIFS: (wanted, ...conditions) => choose(readNumbers([() => select(conditions, wanted)]), Math.min),
  AVERAGEIF: (area, test, wanted) => average(readNumbers([() => select([area, test], wanted)])),
  AVERAGEIFS: (wanted, ...conditions) => average(readNumbers([() => select(conditions, wanted)])),
  COUNTIF(area, test) {
    const count = (condition: Operand) => select([area, () => condition]).values.length
    const wanted = test!()
    if (!isArea(wanted) || (wanted.values.length === 1 && !wanted.isReckoned)) return count(wanted)
    // {"√","△"} asks for both, and whoever counts how many shops there are, for each row's.
    const counts = new Map([...new Set(wanted.values)].map((value) => [value, count(value)]))
    // Each different value is counted once and then put back at every place where it stood: for a,
    // b, a that is 2, 1, 2, and the sum of 1/2, 1/1 and 1/2 gives 2 different values.
    return { ...wanted, values: wanted.values.map((value) => counts.get(value)), isReckoned: !wanted.isWritten }
  },
  COUNTIFS: (...conditions) => select(conditions).values.length,
  // An empty key is looked up as 0. Without the fourth argument the search is for the nearest,
  // which needs a rising first column.
  VLOOKUP: (key, area, column, isNear = () => true) =>
    lookUp(readOne(key!()) ?? 0, readArea(area!()), readNumber(column), toTruth(readOne(isNear()))),
  HLOOKUP(key, area, row, isNear = () => true) {
    const table = readArea(area!())
    // Only an exact search is done, so the fourth argument must be there and be false.
    if (toTruth(readOne(isNear()))) throw UNKNOWN
    // The first row is the first `columns` values, so the place found is also the column, counted
    // from 0.
    const at = findKey(readOne(key!()), table.values.slice(0, table.columns))
    return readPlace(table, readNumber(row), at + 1)
  },
  XLOOKUP(key, area, wanted, otherwise, ...more) {
    if (more.length > 0) throw UNKNOWN
    const find = () => readArea(wanted!()).values[findKey(readOne(key!()), readArea(area!()).values)]
    // Only a missing key leads to `otherwise`; other errors go through.
    return otherwise ? reckonOr(find, otherwise, /^#N\/A$/) : find()
  },
  LOOKUP(key, area, wanted = area) {
    const [known, found] = [area!(), wanted!()]
    if (!isArea(known) || !isArea(found) || Math.min(known.rows, known.columns) > 1) throw UNKNOWN
    return found.values[findLast(readNumber(key), known.values)]
  },
  INDEX: (area, first, second) => readPlace(readArea(area!()), readNumber(first), second && readNumber(second)),
  MATCH(key, area, kind) {
    if (!kind || readNumber(kind) !== 0) throw UNKNOWN
    return findKey(readOne(key!()), readArea(area!()).values) + 1
  },
  MEDIAN(...list) {
    const numbers = readNumbers(list)
    // With 3 numbers both places come to 2, as 1.5 is rounded up; with 4 they are 2 and 3. With
    // none, place 0 gives #NUM!.
    return (pickInOrder(numbers, numbers.length / 2) + pickInOrder(numbers, Math.floor(numbers.length / 2) + 1)) / 2
  },
  SMALL: (area, place) => pickInOrder(readNumbers([area!]), readNumber(place)),
  LARGE(area, place) {
    const numbers = readNumbers([area!])
    // Counted from the smallest: the second largest of 5 stands at place 4.
    return pickInOrder(numbers, numbers.length + 1 - Math.ceil(readNumber(place)))
  },
  VALUE: (text) => apply(plus, 0, text!()),
  TRIM: (text) => readString(text).replace(/ +/g, ' ').replace(/^ | $/g, ''),
  // An empty `old` would match between all letters, so it is refused. The replacement is a
  // function because "$&" in a plain text would have a meaning of its own.
  SUBSTITUTE: (text, old, other, ...place) =>
    place.length > 0 ? unknown() : readString(text).replaceAll(readString(old) || unknown(), () => readString(other)),
  REPLACE(text, from, length, other) {
    const [whole, start] = [readString(text), readLength(from) - 1]
    return whole.slice(0, start) + readString(other) + whole.slice(start + readLength(length))
  },
  FIND(part, text, from = () => 1) {
    // The search may start later, but the place still counts from the beginning of the text.
    // Capital and small letters differ.
    const at = readString(text).indexOf(readString(part), readLength(from) - 1)
    if (at < 0) throw new Fault('#VALUE!')
    return at + 1
  },
  TEXT: (value, pattern) => writeText(readOne(value!()), readString(pattern)),
  LEN: (text) => readString(text).length,
  LEFT: (text, length) => readString(text).slice(0, readLength(length)),
  // For a length of 0 `slice(-0)` would return the whole text; Infinity makes it empty.
  RIGHT: (text, length) => readString(text).slice(-readLength(length) || Infinity),
  MID(text, from, length) {
    const [whole, start] = [readString(text), readLength(from) - 1]
    return whole.slice(start, start + readLength(length))
  },
  CONCATENATE: (...list) => list.map(readString).join(''),
  CONCAT: (...list) => readTexts(list).join(''),
  TEXTJOIN: (sign, dropsEmpty, ...list) =>
    readTexts(list)
      .filter((text) => text || !toTruth(readOne(dropsEmpty!())))
      .join(readString(sign)),
  HYPERLINK: (address, name = address) => readOne(name!()),
  [LINK_TARGET]: (address) => readOne(address!()),
  IFS(...list) {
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
  // The remainder of -3 is -1, so the test is against 0 and not 1.
  ISODD: (number) => Math.trunc(readNumber(number)) % 2 !== 0,
  ISEVEN: (number) => Math.trunc(readNumber(number)) % 2 === 0,
  ISERROR(value) {
    const pass = () => {
      // The value is thrown away; what counts is whether reading it throws a Fault.
      readOne(value!())
      return false
    }
    return reckonOr(pass, () => true)
  },
  RANK: (number, area, isRising = () => false) =>
    rank(readNumber(number), readNumbers([area!]), toTruth(readOne(isRising()))),
}
/** Names that newer Excels have for the same. */
Object.assign(FUNCTIONS, {
  'RANK.EQ': FUNCTIONS.RANK,
  'STDEV.S': FUNCTIONS.STDEV,
  'STDEV.P': FUNCTIONS.STDEVP,
})
