/** What the bytes of a user's file are, whatever its name says. */
import yauzl from 'yauzl'
import { decodeReadably, markOf } from '../core/encodings.ts'

const SEPARATORS = [';', '\t', '|', ',']
const LINES_LOOKED_AT = 20

/** The sign that stands as often in one row as in the next: "12,50;Seife, flüssig" has two columns. */
function findSeparator(text: string): string | undefined {
  const lines = text
    .slice(0, 64 * 1024)
    .replace(/"[^"]*"/g, '')
    .split(/\r\n?|\n/, LINES_LOOKED_AT)
  const found = SEPARATORS.map((sign) => {
    const counts = lines.map((line) => line.split(sign).length - 1).filter(Boolean)
    const alike = counts.map((count) => counts.filter((other) => other === count).length)
    return { sign, rows: Math.max(0, ...alike), columns: counts[alike.indexOf(Math.max(...alike))] ?? 0 }
  }).sort((a, b) => b.rows - a.rows || b.columns - a.columns)
  return found[0]!.rows > 0 ? found[0]!.sign : undefined
}

/**
 * What many programs export as ".xls" is a plain text or a page. The reader would take its letters for those of Western Europe,
 * and "3-1" for a date.
 */
export function describeWorkbook(bytes: Uint8Array): {
  data: Uint8Array | string
  type: 'buffer' | 'string'
  raw: boolean
  cellNF: boolean
  FS?: string
} {
  const isText = markOf(bytes) !== '' || !bytes.subarray(0, 4096).includes(0)
  if (!isText) return { data: bytes, type: 'buffer', raw: false, cellNF: true }
  const data = decodeReadably(bytes)
  const separator = findSeparator(data)
  return { data, type: 'string', raw: true, cellNF: false, ...(separator && { FS: separator }) }
}

const OLDER_OFFICE = Buffer.from('d0cf11e0a1b11ae1', 'hex')
/** Since 2007, Office puts a document with a password into a file of the older kind. */
export const isProtectedOffice = (bytes: Buffer): boolean =>
  bytes.subarray(0, 8).equals(OLDER_OFFICE) && bytes.includes(Buffer.from('EncryptedPackage', 'utf16le'))

/** A PDF that breaks off has no end mark, which stands among its last bytes. */
export const isWholePdf = (start: Buffer, end: Buffer): boolean => start.includes('%PDF-') && end.includes('startxref')

/** Far more than any document of 20 MB that people write holds. The client is not the only program that needs memory. */
const MOST_UNPACKED_BYTES = 512 * 1024 * 1024

/** Some megabytes can unpack to more than the machine has. Older workbooks are no archives. */
export async function refuseArchiveBomb(bytes: Uint8Array): Promise<void> {
  if (bytes[0] !== 0x50 || bytes[1] !== 0x4b) return
  const archive = await yauzl.fromBufferPromise(Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength), {
    decodeStrings: false,
  })
  let size = 0
  for await (const { uncompressedSize } of archive.eachEntry()) size += uncompressedSize
  if (size > MOST_UNPACKED_BYTES) throw new Error('内容过大')
}
