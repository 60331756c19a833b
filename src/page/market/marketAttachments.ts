/** Files that a creator shows with an agent. */
import { decodeLeniently } from '#shared/url.ts'
import { isRecord, readFirstText, readList, readNumber } from '#shared/values.ts'

export interface MarketAttachment {
  name: string
  url: string
  fileType: string
  size: number
}

const MOST_ATTACHMENTS = 3

/** A list, or the JSON text of one. */
function readFiles(value: unknown): unknown[] {
  if (typeof value !== 'string') return readList(value)
  try {
    return readList(JSON.parse(value))
  } catch {
    return []
  }
}

/** The last part of the address as people would write it. */
export const resolveFileNameFromUrl = (address: string): string =>
  decodeLeniently((URL.parse(address)?.pathname ?? address).split('/').at(-1)!)

export function normalizeMarketAttachments(value: unknown): MarketAttachment[] {
  return readFiles(value)
    .filter(isRecord)
    .flatMap((file) => {
      const { name, fileName, fileType, type, size } = file
      const url = readFirstText(file.url, file.fileUrl)
      return url
        ? [
            {
              name: readFirstText(name, fileName) || resolveFileNameFromUrl(url) || '附件',
              url,
              fileType: readFirstText(fileType, type),
              size: readNumber(size),
            },
          ]
        : []
    })
    .slice(0, MOST_ATTACHMENTS)
}
