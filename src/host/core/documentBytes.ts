/** What the bytes of a user's file are, whatever its name says. */
import yauzl from 'yauzl'
import { decodeReadably } from './encodings.ts'

/**
 * What many programs export as ".xls" is a plain text or a page. The reader would take its letters for those of Western Europe,
 * and "3-1" for a date.
 */
export function describeWorkbook(bytes: Uint8Array): { data: Uint8Array | string; type: 'buffer' | 'string'; raw: boolean; cellNF: boolean } {
  const isText = !bytes.subarray(0, 4096).includes(0)
  return isText ? { data: decodeReadably(bytes), type: 'string', raw: true, cellNF: false } : { data: bytes, type: 'buffer', raw: false, cellNF: true }
}

const OLDER_OFFICE = Buffer.from('d0cf11e0a1b11ae1', 'hex')
/** Since 2007, Office puts a document with a password into a file of the older kind. */
export const isProtectedOffice = (bytes: Buffer): boolean =>
  bytes.subarray(0, 8).equals(OLDER_OFFICE) && bytes.includes(Buffer.from('EncryptedPackage', 'utf16le'))

/** A PDF that breaks off has no end mark, which stands among its last bytes. */
export const isWholePdf = (start: Buffer, end: Buffer): boolean => start.includes('%PDF-') && end.includes('startxref')

/** Far more than any document of 20 MB that people write holds. The thread shares its memory with the client. */
const MOST_UNPACKED_BYTES = 512 * 1024 * 1024

/** Some megabytes can unpack to more than the machine has. Older workbooks are no archives. */
export async function refuseArchiveBomb(bytes: Uint8Array): Promise<void> {
  if (bytes[0] !== 0x50 || bytes[1] !== 0x4b) return
  const archive = await yauzl.fromBufferPromise(Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength), { decodeStrings: false })
  let size = 0
  for await (const { uncompressedSize } of archive.eachEntry()) size += uncompressedSize
  if (size > MOST_UNPACKED_BYTES) throw new Error('内容过大')
}
