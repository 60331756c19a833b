import path from 'node:path'
import { decodeLeniently } from '#shared/url.ts'
import { isWindows } from './machine.ts'

/** Names and addresses of files that somebody else chose. */

/** The address of a download; a sentence for the user when it is none. */
export function readDownloadAddress(address: string): URL {
  if (address === '') throw new Error('下载链接不能为空')
  const url = URL.parse(address)
  if (!url) throw new Error('下载链接格式不正确')
  if (!['http:', 'https:'].includes(url.protocol)) throw new Error('仅支持下载 http/https 资源')
  return url
}

/** The last name in an address's path; empty without one. */
export const lastNameOf = ({ pathname }: URL): string =>
  decodeLeniently(pathname)
    .split('/')
    .findLast((name) => name !== '')
    ?.trim() ?? ''

const LONGEST_NAME_BYTES = 200

// oxlint-disable-next-line no-control-regex -- control characters are among them
const REFUSED_IN_NAMES = /[<>:"/\\|?*\u0000-\u001F]+/g
/** Names of devices to Windows, whatever their extension: what is written there is gone. */
const DEVICE = /^(?:con|prn|aux|nul|(?:com|lpt)[1-9¹²³])(?=\s*(?:\.|$))/i

/** What this system, and nearly every other, refuses in a name; empty when nothing else was in it. */
export function replaceRefusedSigns(name: string): string {
  const taken = name
    .replace(REFUSED_IN_NAMES, '_')
    .trim()
    .replace(/[. ]+$/, '')
  return isWindows() ? taken.replace(DEVICE, '$&_') : taken
}

/** A name of no more than the usual length that this system takes, and that stays in its folder. */
export function cleanFileName(name: string, fallback: string): string {
  const clean = replaceRefusedSigns(name) || fallback
  if (Buffer.byteLength(clean) <= LONGEST_NAME_BYTES) return clean
  const { name: stem, ext } = path.parse(clean)
  const extension = Buffer.byteLength(ext) <= LONGEST_NAME_BYTES / 4 ? ext : ''
  // What is cut through in the middle of a character leaves a mark.
  const start = Buffer.from(stem)
    .subarray(0, LONGEST_NAME_BYTES - Buffer.byteLength(extension))
    .toString()
    .replace(/\uFFFD+$/, '')
  return start + extension
}
