/*
 * Turns the bytes of a PDF into a described document, reading its pages in order. The words and
 * the drawing of a page go through a chain of rewriting steps, where each takes what the one
 * before returned. Finished pages are held back until no table or sheet goes on overleaf, then
 * joined and made into text together. One `before` object is handed along from page to page, and
 * whether underlines matter is decided from the words found on the way, which can send the loop
 * back to the start.
 */
import { createRequire } from 'node:module'
import path from 'node:path'
import type * as Reader from 'pdfjs-dist/legacy/build/pdf.mjs'
import type { ParsedDocument } from '#bridge/chat.ts'
import { ASKS_FOR_LINES } from '#shared/underlined.ts'
import { describePdfDocument, normalizePdfTextItems } from './documentText.ts'
import { joinColumns, listSheetStarts, type SheetPage } from './pdfAside.ts'
import { drawGaps } from './pdfBlanks.ts'
import { findBoxes } from './pdfBoxes.ts'
import { dropMarks } from './pdfCells.ts'
import { joinClipped } from './pdfClipped.ts'
import type { CodeBefore, PdfStyles } from './pdfCode.ts'
import { putDropCapsBack } from './pdfDropCaps.ts'
import { writeOutExponents } from './pdfExponents.ts'
import { writeOutForm } from './pdfForm.ts'
import { writeOutFractions } from './pdfFractions.ts'
import { orderLines, type PdfTextItem } from './pdfGaps.ts'
import { putLateCellsBack } from './pdfLateCells.ts'
import { signLinks } from './pdfLinks.ts'
import { findStrikes, findUnderlined } from './pdfMarks.ts'
import { writeOutNotes } from './pdfNotes.ts'
import { joinOpenCells, mayGoOn } from './pdfOpenCells.ts'
import type { PdfPage } from './pdfOverleaf.ts'
import { joinReadings } from './pdfReadings.ts'
import { listRulings, listStarts } from './pdfRulings.ts'
import { closeSpread } from './pdfSpread.ts'
import { writeOutSymbols } from './pdfSymbols.ts'
import type { TableBefore } from './pdfTables.ts'
import { partCells, placeLetters, readLetterWidths } from './pdfWidths.ts'

/** Plans and maps have hundreds of thousands of lines on a page, which would fill the memory. Their words are found among them, which takes time. */
const MOST_DRAWN_MS = 400
/** For all pages together: a set of plans has many. */
const MOST_DRAWING_MS = 30_000
/** Questions may follow the text whose underlined words they ask about, but whole books are not read twice. */
const MOST_PAGES_AGAIN = 50
/** Where tables go on overleaf. */
const MOST_PAGES_HELD = 100
/**
 * Stands in for a drawing that was left out or failed, so that the later steps run on an empty
 * list of operators and the page keeps its words.
 */
const NO_DRAWING = { fnArray: [], argsArray: [] }

type Page = Awaited<ReturnType<Awaited<ReturnType<typeof Reader.getDocument>['promise']>['getPage']>>
interface Words {
  items: PdfTextItem[]
  styles: PdfStyles
}

/**
 * `takes` is how long the words took in milliseconds, by which the caller tells a crowded page
 * before asking for its drawing.
 */
async function readWords(page: Page): Promise<Words & { takes: number }> {
  const begunAt = performance.now()
  const words = (await page.getTextContent()) as Words
  return { ...words, takes: performance.now() - begunAt }
}

/** What a page says, with all that its reader passes over. */
async function writeOutPage(
  page: Page,
  words: readonly PdfTextItem[],
  drawing: Parameters<typeof listRulings>[0],
  { OPS, isSheet, asksForLines }: { OPS: typeof Reader.OPS; isSheet: boolean; asksForLines: boolean },
): Promise<SheetPage> {
  // A broken one takes no page away.
  const laidOver = await page.getAnnotations().catch(() => [])
  // pdf.js throws when asked for an object that it has not resolved, so `has` comes first and an
  // unknown font has no name.
  const nameFont = (font: string): string | undefined =>
    page.commonObjs.has(font) ? (page.commonObjs.get(font) as { name?: string }).name : undefined
  const starts = listStarts(drawing, OPS)
  const signs = writeOutSymbols(words, nameFont)
  const inPlace = putDropCapsBack(joinReadings(isSheet ? joinClipped(signs, starts) : signs))
  const { items, rulings } = writeOutFractions(inPlace, listRulings(drawing, OPS))
  // Underlines and strikes are looked for with the rulings that `writeOutFractions` gives back,
  // not with the raw ones of the drawing.
  const marks = [
    ...laidOver,
    ...(asksForLines ? findUnderlined(items, rulings.across, laidOver) : []),
    ...findStrikes(items, rulings.across),
  ]
  const widths = readLetterWidths(drawing, OPS)
  const ordered = orderLines(items, (item) => placeLetters(item, widths))
  const parted = partCells(ordered, rulings.upright, starts, widths, isSheet)
  const placed = isSheet ? putLateCellsBack(parted) : parted
  const written = writeOutExponents(closeSpread(drawGaps(placed, rulings.across, widths), widths))
  // The signs put in here are resolved by `writeOut`, which has to run on the finished text of the
  // same page, so it is returned with the items.
  const { signed, writeOut } = signLinks(written, laidOver, widths)
  const answered = writeOutNotes(
    writeOutForm(signed, [...laidOver, ...findBoxes(items, drawing, OPS, rulings.across, laidOver)]),
    marks,
    widths,
  )
  return {
    items: answered,
    rulings: dropMarks(rulings, answered),
    writeOut,
    width: page.view[2]!,
    height: page.view[3]!,
  }
}

export async function parsePdfDocumentBuffer(bytes: Uint8Array): Promise<ParsedDocument> {
  // The reader's painting half asks for these while it loads. Text needs none of it, nor the drawing library that would bring them.
  const painting = function paint() {}
  // Has to run before the import below. That is why pdf.js is imported at the top for its types
  // only: a normal import would load it before this line.
  Object.assign(globalThis, { DOMMatrix: painting, ImageData: painting, Path2D: painting })
  const { getDocument, OPS, VerbosityLevel } = await import('pdfjs-dist/legacy/build/pdf.mjs')
  // Without these tables, the text of many Chinese documents cannot be told.
  const characterMaps = `${path.join(path.dirname(createRequire(import.meta.url).resolve('pdfjs-dist/package.json')), 'cmaps')}/`
  // pdf.js may transfer the buffer it is given to its worker, so it gets a copy and the caller's
  // bytes stay usable. A failure here rejects the whole call, while metadata, annotations and
  // drawings that fail are done without.
  const document = await getDocument({
    data: new Uint8Array(bytes),
    cMapUrl: characterMaps,
    cMapPacked: true,
    useSystemFonts: true,
    useWorkerFetch: false,
    maxImageSize: 1, // Pictures are not read.
    fontExtraProperties: true,
    verbosity: VerbosityLevel.ERRORS,
  }).promise
  const about = await document.getMetadata().catch(() => undefined)
  const isSheet = (about?.info as { Creator?: unknown } | undefined)?.Creator === 'Calc'
  const sheetStarts = isSheet ? await listSheetStarts(document) : []
  let sheet: (SheetPage & Pick<Words, 'styles'>)[] = []
  const pages: PdfPage[] = []
  let before: CodeBefore & TableBefore = {}
  let asksForLines = false
  let spent = 0
  for (let number = 1; number <= document.numPages; number++) {
    const page = await document.getPage(number)
    const { items, styles, takes } = await readWords(page)
    if (!asksForLines && ASKS_FOR_LINES.test(items.map(({ str }) => str).join(''))) {
      asksForLines = true
      // Starts over so that earlier pages get their underlines, too: found on page 7, `number`
      // becomes 0, the loop raises it to 1, and all that was gathered is dropped. Page 1 needs no
      // second reading, as it is not written out yet. Beyond page 50, only this page and later
      // ones get underlines. The flag stays set, so this happens once at most, and `spent` is
      // kept.
      if (number > 1 && number <= MOST_PAGES_AGAIN) {
        ;[number, before, pages.length, sheet] = [0, {}, 0, []]
        continue
      }
    }
    // The first time, fonts are loaded, too.
    const isCrowded = takes > MOST_DRAWN_MS && (await readWords(page)).takes > MOST_DRAWN_MS
    const begunAt = performance.now()
    const isLeftOut = isCrowded || spent > MOST_DRAWING_MS
    const drawing = isLeftOut ? NO_DRAWING : await page.getOperatorList().catch(() => NO_DRAWING)
    spent += performance.now() - begunAt
    sheet.push({ ...(await writeOutPage(page, items, drawing, { OPS, isSheet, asksForLines })), styles })
    page.cleanup()
    const isOfSheet = sheetStarts.length > 0
    // Pages of a spreadsheet are held until the next one begins a new sheet. Others are held while
    // the last may go on, up to 100, and the last page of the document ends either group.
    const goesOn = isOfSheet
      ? !sheetStarts.includes(number + 1)
      : sheet.length < MOST_PAGES_HELD && mayGoOn(sheet.at(-1)!)
    if (goesOn && number < document.numPages) continue
    const whole = isOfSheet ? joinColumns(sheet, pages.length + 1) : sheet
    for (const { note = '', ...joined } of joinOpenCells(whole)) {
      const text = joined.writeOut(normalizePdfTextItems(joined.items, joined.styles, before, joined.rulings))
      // `edges` is read from `before` only after the text was made, since `before` starts empty
      // and is handed to that call. An empty note or text leaves no blank lines.
      pages.push({ text: [note, text].filter(Boolean).join('\n\n'), ...before.edges! })
    }
    sheet = []
  }
  return describePdfDocument(pages)
}
