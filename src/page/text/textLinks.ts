import type MarkdownIt from 'markdown-it'

/** Names of files whose ending is also a country's: nobody who writes README.md means a web address. */
const FILE_NAME = /^[^/]+\.(?:cc|md|pl|ps|py|rs|sh|so)$/i

/** Chinese is written without blanks, so the sentence goes on right behind an address. U+E000 stands for a pill. */
function endBeforePunctuation<Link extends { lastIndex: number; raw: string; text: string; url: string }>(link: Link): Link {
  const end = link.raw.search(/[，。；：！？、（）《》【】「」“”‘’\uE000]/)
  if (end <= 0) return link
  const cut = link.raw.length - end
  return Object.assign(link, { lastIndex: link.lastIndex - cut, raw: link.raw.slice(0, end), text: link.text.slice(0, -cut), url: link.url.slice(0, -cut) })
}

/** Addresses like "ms-msdt:…" start programs of the system. "C:/notes.md" and "notes.md:12" are files. */
function leadsIntoPrograms(address: string): boolean {
  const scheme = /^([a-z][a-z\d+.-]+):(?!\d+(?::\d+)?$)/i.exec(address)?.[1]?.toLowerCase()
  return scheme !== undefined && !['http', 'https', 'mailto', 'tel', 'file'].includes(scheme)
}

/** How addresses are found in running text, and where links open. */
export function useTextLinks({ linkify, renderer }: MarkdownIt): void {
  const match = linkify.match.bind(linkify)
  const matchAtStart = linkify.matchAtStart.bind(linkify)
  linkify.matchAtStart = (text) => {
    const link = matchAtStart(text)
    return link && endBeforePunctuation(link)
  }
  linkify.match = (text) => match(text)?.filter((link) => link.schema !== '' || !FILE_NAME.test(link.text)).map(endBeforePunctuation) ?? null
  renderer.rules.link_open = (tokens, index, options, _env, self) => {
    const token = tokens[index]!
    token.attrSet('target', '_blank')
    token.attrSet('rel', 'noopener noreferrer')
    if (leadsIntoPrograms(token.attrGet('href') ?? '')) token.attrs = token.attrs!.filter(([name]) => name !== 'href')
    return self.renderToken(tokens, index, options)
  }
}
