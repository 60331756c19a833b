/** A reply as programs for writing and reckoning take it. */
import { renderChatMarkdown } from '../../text/markdown.ts'

const AMOUNT = /^[-+(]?\s*[¥$€£]?\s*[-+]?(?:0|[1-9]\d{0,2}(?:,\d{3})+|[1-9]\d{0,11})(?:\.\d+)?\s*%?\)?$/
const DAY = /^\d{4}[-/]\d{1,2}[-/]\d{1,2}$/

export function buildFormattedCopy(text: string): string {
  const template = document.createElement('template')
  template.innerHTML = renderChatMarkdown(text)
  for (const table of template.content.querySelectorAll('table')) {
    table.setAttribute('border', '1')
    table.setAttribute('style', 'border-collapse: collapse')
  }
  for (const cell of template.content.querySelectorAll('td')) {
    const words = cell.textContent.trim()
    // Excel would make a day of "1-2", and cut the last figures of a card's number.
    if (!AMOUNT.test(words) && !DAY.test(words)) cell.setAttribute('style', "mso-number-format:'\\@'")
  }
  // Only this machine has the others.
  for (const picture of template.content.querySelectorAll('img:not([src^="http"])')) picture.replaceWith(picture.getAttribute('alt') ?? '')
  return template.innerHTML
}
