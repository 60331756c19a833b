/** The footnotes of copied documents. */
import { readCell } from './pastedRows.ts'

/** As LibreOffice and Word name them. */
const NOTES = ['sdfootnote', 'ftn', 'sdendnote', 'edn'].map((name) => `div[id^="${name}"]`).join()

/**
 * Office programs write them into the formatted text alone: of a sentence about a rare character, its "¹" would be left. They stand below
 * the words, named as the agent reads them in a document.
 */
export function addNotes(text: string, html: string): string {
  if (!html.includes('note')) return text
  const { body } = new DOMParser().parseFromString(html, 'text/html')
  const plain = text.replace(/\s/g, '')
  const notes = [...body.querySelectorAll(NOTES)].flatMap((note) => {
    // Web pages have them in their plain text, too.
    if (plain.includes(note.textContent.replace(/\s/g, ''))) return []
    const sign = note.querySelector('a')
    const number = sign?.textContent.replace(/[[\]\s]/g, '') ?? ''
    sign?.remove()
    return `${/^(?:sd)?e/.test(note.id) ? '尾注' : '注'}${number}：${readCell(note).join(' ')}`
  })
  return notes.length > 0 ? [text.trimEnd(), ...notes].join('\n') : text
}
