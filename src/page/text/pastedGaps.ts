/** The gaps of copied worksheets. */

const UNDERLINED = 'u, [style*="underline"]'
const GAP = /^(?:\s{2,}|\t|\u3000)$/
/** So many signs before and behind tell one gap from the others. Numbers of lists stand in one of the two texts alone. */
const AROUND = [
  [8, 8],
  [0, 8],
  [8, 0],
] as const
const WIDE: Readonly<Record<string, string>> = { '\t': '________', '\u3000': '__' }

/** Sources are broken into lines at any blank. */
const countBlanks = (blanks: string) => blanks.replace(/\s*\n\s*/g, ' ').length

/** Where words are to be written in, many worksheets have nothing but underlined blanks. By their places in the plain text. */
export function findGaps(text: string, html: string): Map<number, string> {
  const found = new Map<number, string>()
  if (!/<u\b|underline/i.test(html)) return found
  const { body } = new DOMParser().parseFromString(html, 'text/html')
  for (const style of body.querySelectorAll('style, script')) style.remove()
  for (const part of body.querySelectorAll(UNDERLINED)) if (GAP.test(part.textContent)) part.textContent = '\0'
  const [first = '', ...parts] = body.textContent.split('\0')
  const written = [first, ...parts].join('').replace(/\s/g, '')
  const places = [...text.matchAll(/\S/g)].map(({ index }) => index)
  const plain = text.replace(/\s/g, '')
  let [before, passed, from] = [first, 0, 0]
  for (const behind of parts) {
    passed += before.replace(/\s/g, '').length
    const next = AROUND.map(([most, more]) => {
      const start = Math.max(0, passed - most)
      const near = written.slice(start, passed + more)
      const place = near ? plain.indexOf(near, Math.max(0, from - passed + start)) : -1
      return place < 0 ? place : place + passed - start
    }).find((place) => place >= 0)
    if (next !== undefined) {
      from = next
      const start = next > 0 ? places[next - 1]! + 1 : 0
      const end = places[next] ?? text.length
      const [line] = [...text.slice(start, end).matchAll(/[^\r\n]+/g)].toSorted(
        (one, other) => other[0].length - one[0].length,
      )
      const left = start + (line?.index ?? 0)
      const right = left + (line?.[0].length ?? 0)
      const gap = {
        start: left === start ? left + countBlanks(/\s*$/.exec(before)![0]) : left,
        end: right === end ? right - countBlanks(/^\s*/.exec(behind)![0]) : right,
      }
      for (let place = gap.start; place < gap.end; place++) found.set(place, WIDE[text[place]!] ?? '_')
    }
    before = behind
  }
  return found
}
