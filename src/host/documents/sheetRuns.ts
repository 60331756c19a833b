/** Cells that are written in several ways: signs of other fonts, exponents, what was crossed out. */
import type { CellObject } from '@e965/xlsx'
import { codePoint } from 'dingbat-to-unicode'
import { writePlacedTexts, type PlacedText } from '#shared/raisedSigns.ts'
import type { DocumentUse } from './wordDocument.ts'
import { escapeHtml, FONT_SIGN, readPlain, readTick, STRUCK } from './wordXml.ts'

const RUN = /<(?:\w+:)?r>/
const RUN_TEXT = /<(?:\w+:)?t\b[^<>]*>([^<]*)/
const RUN_LOOKS = /<(?:\w+:)?rPr\b/
const RAISED = /<(?:\w+:)?vertAlign val="superscript"|<sup>/
const LOWERED = /<(?:\w+:)?vertAlign val="subscript"|<sub>/
const findPlace = (run: string): PlacedText['place'] =>
  RAISED.test(run) ? 'over' : LOWERED.test(run) ? 'under' : undefined
const CROSSED_OUT = /<(?:\w+:)?strike\b(?! val="(?:0|false)")/
const listRuns = ({ r }: CellObject): string[] => (typeof r === 'string' ? r.split(RUN).slice(1) : [])
export const hasRuns = (cell: CellObject): boolean => listRuns(cell).length > 0 || !!cell.h?.includes('<span ')
/** Some programs write such texts into the sheet itself, and of those the reader has only its own markup. */
const MARKED_RUN = /(<span .*?<\/span>)/s

const FONT_SIGNS = new RegExp(FONT_SIGN, 'g')
const readSigns = (text: string, font: string) =>
  text.replace(FONT_SIGNS, (sign) => {
    const code = sign.charCodeAt(0) % 0x100
    return readTick(font, code) ?? codePoint(font, code)?.string ?? sign
  })

const RUN_FONT = /<(?:\w+:)?rFont val="([^"]*)"/
/** Fonts that draw pictures in place of letters make "☑有 □无" of "R有 £无". */
export function keepSigns(cell: CellObject, cellFont = ''): void {
  const { t, v } = cell
  const runs = listRuns(cell)
  if (t !== 's' || !(cellFont || runs.some((run) => RUN_FONT.test(run)))) return
  if (runs.length === 0) runs.push(`<t>${escapeHtml(String(v))}`)
  const written = runs.map((run) => {
    const font = RUN_LOOKS.test(run) ? RUN_FONT.exec(run)?.[1] : cellFont
    const text = readPlain(RUN_TEXT.exec(run)?.[1] ?? '')
    return { run, text, signs: readSigns(text, font ?? '') }
  })
  if (written.every(({ text, signs }) => signs === text)) return
  const signs = written.map((each) => each.signs).join('')
  const marked = written.map((each) => `<r>${each.run.replace(RUN_TEXT, () => `<t>${escapeHtml(each.signs)}`)}`)
  Object.assign(cell, { v: signs, w: signs, r: marked.join('') })
  delete cell.h
}

interface Run extends PlacedText {
  isStruck: boolean
}

/** What says nothing of its looks has those of the cell. */
function readRuns(cell: CellObject, isStruck: boolean): Run[] {
  const { v, h = '' } = cell
  const written = listRuns(cell)
  const runs =
    written.length > 0
      ? written.map((run) => ({
          text: readPlain(RUN_TEXT.exec(run)?.[1] ?? ''),
          place: findPlace(run),
          isStruck: RUN_LOOKS.test(run) ? CROSSED_OUT.test(run) : isStruck,
        }))
      : h.split(MARKED_RUN).map((run) => ({
          text: run.replaceAll('<br/>', '\n').replace(/<[^<>]*>/g, ''),
          place: findPlace(run),
          isStruck: run.startsWith('<span') ? run.includes('<s>') : isStruck,
        }))
  return runs.map(({ text }) => text).join('') === v ? runs : []
}

const tellRun = ({ text, isStruck }: Run) => (isStruck && text.trim() ? `[${STRUCK}：${text}]` : text)
const drawRun = ({ text, isStruck }: Run) => (isStruck ? `<s>${escapeHtml(text)}</s>` : escapeHtml(text))

/**
 * A cell that is written in several ways, such as 10⁵, whose text would be 105, or that is crossed out. The reader's markup takes
 * "<LOD" in it for a tag.
 */
export function writeOutRuns(cell: CellObject, use: DocumentUse, isStruck: boolean): void {
  const { t, v, w = String(v) } = cell
  const isMixed = t === 's' && hasRuns(cell)
  if (t === 'z' || !(isMixed || isStruck)) return
  const found = isMixed ? readRuns(cell, isStruck) : []
  if (isMixed && String(v).includes('<')) delete cell.h
  // A figure that was crossed out makes no exponent and no tolerance with the new one: something stands between them.
  const pieces = found.flatMap((run, at): PlacedText[] => [
    run,
    { text: '', place: found[at + 1]?.isStruck === run.isStruck ? run.place : undefined },
  ])
  const texts = writePlacedTexts(pieces, false).filter((_text, at) => at % 2 === 0)
  const runs: Run[] =
    found.length > 0 ? found.map((run, at) => ({ ...run, text: texts[at]! })) : [{ text: w, isStruck }]
  const hasStruck = runs.some((run) => run.isStruck)
  if (!hasStruck && texts.join('') === v) return
  if (use === 'preview' && hasStruck) cell.h = runs.map(drawRun).join('')
  cell.w = runs
    .map(use === 'text' ? tellRun : ({ text }) => text)
    .join('')
    .replaceAll(`][${STRUCK}：`, '')
  if (t === 's') cell.v = cell.w
}
