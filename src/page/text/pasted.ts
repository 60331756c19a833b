/** What a paste brings besides its text. */
import { extractPlainTextFromRichText } from './richText.ts'

/** Browsers call every picture so that is no file. */
export const NAMELESS = 'image.png'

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

/** The plain text of a paste. A Mac's desktop puts the names of copied files beside them, and nobody means those. */
export function readPastedWords(clipboard: DataTransfer): string {
  const text = clipboard.getData('text/plain')
  const names = [...clipboard.files].map(({ name }) => name.normalize('NFC'))
  const isName = (line: string) => names.some((name) => name === line || name.startsWith(`${line}.`))
  const lines = text.normalize('NFC').split(/[\r\n]+/)
  return names.length > 0 && lines.filter(Boolean).every(isName) ? '' : text
}

/** For `v-on` of a form with attachments: files that are pasted or let go anywhere in it count as chosen. */
export const takeBroughtFiles = (add: (files: File[]) => unknown) => {
  const take = (event: Event, files: File[]) => {
    if (files.length === 0) return
    event.preventDefault()
    add(files)
  }
  return {
    paste: (event: ClipboardEvent) => take(event, readPastedFiles(event.clipboardData)),
    drop: (event: DragEvent) => take(event, [...(event.dataTransfer?.files ?? [])]),
    dragover: (event: DragEvent) => {
      if (event.dataTransfer?.types.includes('Files')) event.preventDefault()
    },
  }
}
