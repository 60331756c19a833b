/** A reply as programs for writing and reckoning take it. */
import { prepareTables } from '../../text/copying.ts'
import { renderChatMarkdown } from '../../text/markdown.ts'

export function buildFormattedCopy(text: string): string {
  const template = document.createElement('template')
  template.innerHTML = renderChatMarkdown(text)
  prepareTables(template.content)
  // Word keeps no other blanks that follow one another.
  for (const words of template.content.querySelectorAll('[style="white-space:pre-wrap"]'))
    words.replaceWith(words.textContent.replaceAll('  ', '\u00a0 '))
  // Only this machine has the others.
  for (const picture of template.content.querySelectorAll('img:not([src^="http"])'))
    picture.replaceWith(picture.getAttribute('alt') ?? '')
  return template.innerHTML
}
