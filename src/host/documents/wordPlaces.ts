/** Some programs write "10³" with a small 3 that is moved up by some points, or leave both to a style. Here it is said in the way that readers know. */
import type { SettingReader } from './wordStyles.ts'
import { findElement, hasWords, listNearest, parseXml, type XmlElement, type XmlTree } from './wordXml.ts'

/** In half points. */
const USUAL_SIZE = 20
const MOST_SIZE = 0.85
/** What was made of a PDF has its words a little higher or lower everywhere. */
const LEAST_RAISE = 1 / 6

/** Only beside larger words that stand on the line: signatures and labels are moved, too. */
export function writePlaces(parent: XmlTree | XmlElement, read: SettingReader): void {
  for (const paragraph of listNearest(parent, 'w:p')) {
    const runs = listNearest(paragraph, 'w:r')
    // Text boxes have paragraphs of their own.
    for (const run of runs) writePlaces(run, read)
    const worded = runs.filter(hasWords)
    const moves = worded.map((run) => Number(read(run, 'w:rPr', 'w:position') ?? 0))
    const sizeOf = (run: XmlElement) =>
      Number(read(run, 'w:rPr', 'w:sz') ?? read(paragraph, 'w:rPr', 'w:sz') ?? USUAL_SIZE)
    const findPlace = (run: XmlElement, at: number) => {
      const place = read(run, 'w:rPr', 'w:vertAlign') ?? 'baseline'
      const move = moves[at]!
      if (place !== 'baseline' || !move) return place
      const beside = worded[moves.lastIndexOf(0, at)] ?? worded[moves.indexOf(0)]
      const size = beside ? sizeOf(beside) : 0
      if (sizeOf(run) > size * MOST_SIZE) return place
      if (move < 0) return 'subscript'
      return move >= size * LEAST_RAISE ? 'superscript' : place
    }
    for (const [at, run] of worded.entries()) {
      const place = findPlace(run, at)
      if (place !== 'baseline')
        findElement(run, 'w:rPr')?.children.unshift(...parseXml(`<w:vertAlign w:val="${place}"/>`).children)
    }
  }
}
