/** What a paste brings besides its text. */
import { extractPlainTextFromRichText } from './richText.ts'

/** Browsers call every picture so that is no file. */
const NAMELESS = 'image.png'

/** The files of a paste. Office programs put a picture of what was copied beside its words, and nobody means that. */
export function readPastedFiles(clipboard: DataTransfer | null): File[] {
  const files = [...(clipboard?.files ?? [])]
  const offered =
    files.length > 0
      ? files
      : [...(clipboard?.items ?? [])].map((item) => item.getAsFile()).filter((file) => file !== null)
  const isText =
    offered.some(({ name }) => name === NAMELESS) &&
    extractPlainTextFromRichText(clipboard?.getData('text/html')) !== ''
  return isText ? offered.filter(({ name }) => name !== NAMELESS) : offered
}
