import { buffer } from 'node:stream/consumers'
import yazl from 'yazl'
import type { ParsedDocument } from '#bridge/chat.ts'
import { parseDocumentAttachmentPayload } from '#host/documents/documents.ts'
import { runApart } from '#host/core/apart.ts'
import { buildInjectedDocumentMessage } from '#shared/chat/envelopes/document.ts'
import { buildDocumentChunks } from '#shared/chat/passages.ts'
import type { ChatAttachment } from '#shared/chat/record.ts'
import { median } from './support/client.ts'

const ROUNDS = 9
const FRAME_MS = 1000 / 60
const WORD = 'xmlns:w="http://schemas.openxmlformats.org/wordprocessingml/2006/main"'
const NUMBERING = `<w:numbering ${WORD}><w:abstractNum w:abstractNumId="0"><w:lvl w:ilvl="0"><w:start w:val="1"/><w:numFmt w:val="chineseCountingThousand"/><w:lvlText w:val="第%1条"/></w:lvl></w:abstractNum><w:num w:numId="1"><w:abstractNumId w:val="0"/></w:num></w:numbering>`
const LOOK =
  '<w:rPr><w:rFonts w:ascii="宋体" w:eastAsia="宋体" w:hAnsi="宋体" w:hint="eastAsia"/><w:sz w:val="24"/></w:rPr>'
const SENTENCE =
  '甲方应当在收到乙方开具的合格发票之后三十个工作日之内支付相应款项，逾期按日支付违约金，直至全部付清为止。'

const writeParagraph = (text: string, isClause: boolean) =>
  `<w:p><w:pPr>${isClause ? '<w:numPr><w:ilvl w:val="0"/><w:numId w:val="1"/></w:numPr>' : ''}${LOOK}</w:pPr>${text
    .split('，')
    .map((part) => `<w:r>${LOOK}<w:t>${part}</w:t></w:r>`)
    .join('')}</w:p>`

/** 1 MB of text as Word writes it, with a clause every ten paragraphs. */
function buildWordDocument(): Promise<Buffer> {
  const paragraphs = Array.from({ length: 6500 }, (_, at) =>
    at % 10 === 0 ? writeParagraph(`付款 ${at}`, true) : writeParagraph(SENTENCE, false),
  )
  const archive = new yazl.ZipFile()
  const add = (name: string, text: string) => archive.addBuffer(Buffer.from(text), name)
  add('[Content_Types].xml', '<Types xmlns="http://schemas.openxmlformats.org/package/2006/content-types"/>')
  add('_rels/.rels', '<Relationships xmlns="http://schemas.openxmlformats.org/package/2006/relationships"/>')
  add('word/numbering.xml', NUMBERING)
  add('word/document.xml', `<w:document ${WORD}><w:body>${paragraphs.join('')}</w:body></w:document>`)
  archive.end()
  return buffer(archive.outputStream)
}

async function measure(run: () => unknown): Promise<number> {
  const startedAt = performance.now()
  await run()
  return performance.now() - startedAt
}

/** A long document is attached, and asked about. */
export async function run() {
  const file = await buildWordDocument()
  const library = new URL('./support/wordLibrary.ts', import.meta.url)
  const times = { own: [] as number[], library: [] as number[], choosing: [] as number[] }
  let parsed: ParsedDocument | undefined
  // By turns, as the machine is not equally fast all the time.
  for (let round = 0; round < ROUNDS; round += 1) {
    times.own.push(
      await measure(async () => {
        parsed = await parseDocumentAttachmentPayload({
          fileName: 'a.docx',
          mimeType: '',
          buffer: new Uint8Array(file),
        })
      }),
    )
    times.library.push(await measure(() => runApart(library, {}, { bytes: file, maxMemoryMb: 1024 })))
    const document: ChatAttachment = {
      id: 'a',
      kind: 'document',
      name: 'a.docx',
      mimeType: '',
      url: 'https://files.example/a.docx',
      extractedSummary: parsed!.summary,
      documentChunks: buildDocumentChunks(parsed!.sections, parsed!.text),
    }
    times.choosing.push(await measure(() => buildInjectedDocumentMessage('第四十五条怎么约定付款？', [document])))
  }
  return [
    {
      name: 'a Word text of 1 MB is read',
      value: median(times.own),
      unit: 'ms',
      yardstick: { name: 'its library alone', value: median(times.library) },
      aim: 'at most 1.5 times',
    },
    {
      name: 'its passages for a question are chosen',
      value: median(times.choosing),
      unit: 'ms',
      yardstick: { name: 'a frame', value: FRAME_MS },
      aim: 'within one',
    },
  ]
}
