import mammoth from 'mammoth'
import { workApart } from '#host/core/apart.ts'

/** What reads Word documents, by itself, in a process like the client's reader. */
workApart(async ({ bytes }: { bytes: Uint8Array }) => {
  const { value } = await mammoth.extractRawText({ buffer: Buffer.from(bytes) })
  return value.length
})
