import { fileURLToPath } from 'node:url'
import { isWindows } from '../core/machine.ts'
import { expandUserHomePath } from '../core/paths.ts'

/**
 * Pages that agents write name files by their places on this machine, which a page from a server may not load.
 * Each such reference becomes an address of the preview server; `addressOf` gives it, or an empty text without a server.
 */
type AddressOf = (file: string) => string

/** Everything else, relative references above all, stays: the frame resolves it against the document's own address. */
function convertLocalFileReferenceToPreviewUrl(given: string, addressOf: AddressOf): string {
  const reference = given.trim()
  if (/^file:/i.test(reference)) return convertFileAddress(reference, addressOf)
  const isLocal = /^~[\\/]/.test(reference) || (isWindows() && /^(?:[a-z]:[\\/]|\\\\)/i.test(reference))
  return (isLocal && addressOf(expandUserHomePath(reference))) || reference
}

function convertFileAddress(reference: string, addressOf: AddressOf): string {
  const url = URL.parse(reference)
  if (!url) return reference
  const { search, hash } = url
  url.search = url.hash = ''
  try {
    const address = addressOf(fileURLToPath(url, { windows: isWindows() }))
    return (address && `${address}${search}${hash}`) || reference
  } catch {
    return reference
  }
}

// The patterns never run over the same text twice, however a document is written: it may be ten megabytes long.
export const CSS_URL = /\burl\((?:\s*(?:"([^"\n]*)"|'([^'\n]*)')\s*|([^"'()]*))\)/gi
const CSS_IMPORT = /@import\s+(["'])([^"']*)\1/gi
const HTML_ATTRIBUTE = /\b(src|href|poster|data|action)(\s*=\s*)(["'])([^"']*)\3/gi

export function rewriteLocalPreviewCssReferences(css: string, addressOf: AddressOf): string {
  const rewrite = (found: string, reference: string, write: (converted: string) => string) => {
    const converted = convertLocalFileReferenceToPreviewUrl(reference, addressOf)
    return converted === reference ? found : write(converted)
  }
  return (
    css
      // Without quotes it stays without them: inside a style attribute they would end it.
      .replace(CSS_URL, (found, double: string | undefined, single: string | undefined, bare: string | undefined) => {
        const quote = double !== undefined ? '"' : single !== undefined ? "'" : ''
        return rewrite(
          found,
          double ?? single ?? bare?.trim() ?? '',
          (converted) => `url(${quote}${converted}${quote})`,
        )
      })
      .replace(CSS_IMPORT, (found, quote: string, reference: string) =>
        rewrite(found, reference, (converted) => `@import ${quote}${converted}${quote}`),
      )
  )
}

/** Attributes, and then the CSS of style elements and attributes. */
export function rewriteLocalPreviewHtmlReferences(html: string, addressOf: AddressOf): string {
  const withAddresses = html.replace(
    HTML_ATTRIBUTE,
    (found, name: string, equals: string, quote: string, reference: string) => {
      const converted = convertLocalFileReferenceToPreviewUrl(reference, addressOf)
      return converted === reference ? found : `${name}${equals}${quote}${converted}${quote}`
    },
  )
  return rewriteLocalPreviewCssReferences(withAddresses, addressOf)
}
