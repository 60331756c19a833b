import { belongsToEachRow } from '../mergedCells.ts'

// "403" may stand once beside fifty pupils, merged or above empty cells. Whoever gets some of these rows must know whose they are.

/** "小计", "合 计" and "销售部小计". */
const TOTAL = /(?:^|\t)(?:[小合总共][ \u3000]*计|[^\t]{1,20}[小合总]计(?=\t|$)|(?:sub|grand )?total\b|summe\b)/i
/** Of grade 3, the first class may be "3.1". */
const FIGURES = /^[\d.]+$/

/** Rows that may stand under one key. */
interface Group {
  /** The keys further left. */
  parent: string
  value: string
  rows: string[][]
  hasGap: boolean
}

function listGroups(rows: readonly string[][], parents: readonly string[], column: number): Group[] {
  const groups: Group[] = []
  for (const [at, row] of rows.entries()) {
    const [parent, value] = [parents[at]!, row[column] ?? '']
    const last = groups.at(-1)
    const goesOn = parent === last?.parent && (value === '' || value === rows[at - 1]![column])
    if (!goesOn) groups.push({ parent, value, rows: [row], hasGap: value === '' })
    else {
      last.rows.push(row)
      last.hasGap ||= value === ''
    }
  }
  return groups
}

const isName = ({ value }: Group) => value !== '' && belongsToEachRow(value)

/** "3.10" comes behind "3.9". */
const { compare } = new Intl.Collator('en', { numeric: true })

/**
 * No key comes again, and most stand above gaps: of marks, and of numbers that somebody forgot, one of both is wrong. Further right,
 * keys part the rows of the one before, as classes do those of a grade. Figures are sums unless they are sorted, and there count up.
 */
function areKeys(groups: readonly Group[], isFirst: boolean): boolean {
  const paths = new Set(groups.map(({ parent, value }) => `${parent}\t${value}`))
  const above = groups.filter(({ hasGap }) => hasGap).length
  const areSorted = groups.every((group, at) => {
    const last = groups[at - 1]
    if (last?.parent !== group.parent || isName(last) || isName(group)) return true
    return isFirst ? compare(last.value, group.value) < 0 : Number(group.value) === Number(last.value) + 1
  })
  const isParted = groups.some(({ parent }, at) => parent === groups[at - 1]?.parent)
  return (
    isParted &&
    paths.size === groups.length &&
    groups.every((group) => isName(group) || FIGURES.test(group.value)) &&
    areSorted &&
    (isFirst ? above > groups.length / 2 : above === groups.length)
  )
}

/** "1, 2, 3", also when each class begins again. */
const areNumbered = (rows: readonly string[][]) =>
  rows.every(([number], at) => number === '1' || Number(number) === Number(rows[at - 1]?.[0]) + 1)

/**
 * The rows of a table, each with the keys that it stands under. `tops` are the first ones of further pages: a merged cell goes on
 * there, and is empty.
 */
export function repeatKeys(rows: readonly string[], tops: ReadonlySet<number> = new Set()): string[] {
  const cells = rows.map((row) => row.split('\t'))
  const places = [...rows.keys()].filter((at) => cells[at]!.filter(Boolean).length > 1 && !TOTAL.test(rows[at]!))
  const own = places.map((at) => cells[at]!)
  let parents = own.map(() => '')
  for (let column = 0; new Set(parents).size < own.length && own.some((row) => row[column]); column++) {
    if (own.some((row) => !row[column])) {
      const groups = listGroups(own, parents, column)
      const isOverleaf =
        groups.length <= own.length / 2 &&
        groups.every(isName) &&
        own.every((row, at) => row[column] || !own[at - 1]?.[column] || tops.has(places[at]!))
      if (!isOverleaf && !areKeys(groups, parents[0] === '')) break
      for (const { value, rows: below } of groups) for (const row of below) row[column] = value
    }
    if (column > 0 || !areNumbered(own)) parents = own.map((row, at) => `${parents[at]}\t${row[column]}`)
  }
  return cells.map((row) => row.join('\t'))
}
