/** A reply as programs for writing and reckoning take it. */
import { prepareTables, writeOutBlanks } from '../../text/copying.ts'
import { renderChatMarkdown } from '../../text/markdown.ts'

export function buildFormattedCopy(text: string): string {
  const template = document.createElement('template')
  template.innerHTML = renderChatMarkdown(text)
  prepareTables(template.content)
  writeOutBlanks(template.content)
  // Only this machine has the others.
  for (const picture of template.content.querySelectorAll('img:not([src^="http"])'))
    picture.replaceWith(picture.getAttribute('alt') ?? '')
  return template.innerHTML
}
