/** A reply as programs for writing and reckoning take it. */
import { trimBlankLines } from '#shared/chat/text.ts'
import { decodeLeniently } from '#shared/url.ts'
import { prepareTables } from '../../text/copiedCells.ts'
import { readMarkedText, writeOutLooks } from '../../text/copiedWords.ts'
import { renderChatMarkdown } from '../../text/markdown.ts'

export function buildFormattedCopy(text: string): string {
  const template = document.createElement('template')
  template.innerHTML = renderChatMarkdown(text)
  prepareTables(template.content)
  writeOutLooks(template.content)
  // Only this machine has the others.
  for (const picture of template.content.querySelectorAll('img:not([src^="http"])'))
    picture.replaceWith(picture.getAttribute('alt') ?? '')
  return template.innerHTML
}

/** "www.hotel.test" says where it leads. */
const isNamed = (link: HTMLAnchorElement, address = decodeLeniently(link.getAttribute('href')!)): boolean =>
  link.textContent.includes('://') || address.replace(/^https?:\/\/|\/$/g, '') === link.textContent.replace(/\/$/, '')

/** A reply as somebody would type it to a customer: its words without marks, and addresses that can be opened. */
export function buildTypedCopy(text: string): string {
  const copied = document.createElement('div')
  copied.innerHTML = renderChatMarkdown(text)
  for (const picture of copied.querySelectorAll('img[src^="http"]'))
    picture.replaceWith(` ${picture.getAttribute('src')} `)
  for (const link of copied.querySelectorAll<HTMLAnchorElement>('a[href^="http"]'))
    if (!isNamed(link)) link.after(` ${link.getAttribute('href')} `)
  return trimBlankLines(readMarkedText(copied))
}
