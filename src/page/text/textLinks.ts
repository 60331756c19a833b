import type MarkdownIt from 'markdown-it'

/**
 * Without "http" or "www.", only these are addresses: README.md, order.name, System.in and 0700.HK end like those of a
 * country, and ASP.NET is none. Whoever writes a page behind it means an address with more of them.
 */
const ENDING = String.raw`\.(?:(?:com|cn|net|org|edu|gov)(?![\w.-])|(?:ai|be|cc|co|io|ly|me|tv)/[\w-])`
const WRITTEN_ADDRESS = new RegExp(`^[^/]+${ENDING}`)
/** "[官网](www.hotel.com)" */
const BARE_ADDRESS = new RegExp(String.raw`^(?:www\.|[\w.-]+${ENDING})`, 'i')

/**
 * Where a name ends that is no longer one with Chinese behind it: "…/1.html请下单", "https://example.com请登录". Behind a comma
 * Chinese goes on with the sentence, "…?b=1,谢谢", unless more of the query follows it: "…?from=102.7,25.0,翠湖宾馆&to=…". Marks and
 * pictures end it, too: "**https://example.com/b**下载", "👉https://example.com/b👈".
 */
const SITE = '(?:com|cn|net|org|edu|gov|io|ai|top|vip|xyz|hk|tw)'
const PAGE =
  '(?:s?html?|php|aspx?|jsp|pdf|docx?|xlsx?|pptx?|csv|txt|md|zip|rar|apk|exe|dmg|png|jpe?g|gif|webp|svg|mp[34])'
const WORD_SIGN = String.raw`[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Hangul}]`
/**
 * "…/s/AbC123这期", "…?t=12m35s这里", "…#part2第三段", "…/BV1xx411c7mD/这里": an id has no Chinese in it. Names have ("/2026年报", "/v2报告.pdf",
 * "/wiki/C语言", "/web2024/公告", "#API说明"), and so has what is searched for ("?q=A4纸"), or stands behind other Chinese ("?from=A1出口&to=B2出口").
 */
const ENDS_ID = String.raw`(?<=^(?:https?://)?[^/\s]+/(?:(?:[!-~]*/)?(?:[\w.%@-]*[a-z\d]|(?=[a-z]+\d+[a-z]|\d+[a-z]+\d)\w{7,}/)|[!-~]*[=#](?=[\w.%@-]*\d)[\w.%@-]*[a-z\d]))`
const IN_NAME = String.raw`(?<=/(?:wiki|zh-\w+|item|place|tags?|topics?|search)/[\w-]*|[?&](?:[kq]|kw|wd|\w*(?:addr|dest|key|name|query|text|title|word)\w*)=[^&]*)`
const BEHIND_ID = String.raw`(?=${WORD_SIGN}[^/&=?#]*$)(?![年月日号期周届版章集]|[^/]*\.[a-z]{2,4}\d?(?![a-z\d]))${ENDS_ID}(?!${IN_NAME})`
const END = new RegExp(
  String.raw`${BEHIND_ID}|[，。；：！？、…～→（）《》【】〔〕「」『』“”‘’"\uE000\p{Extended_Pictographic}]|\|(?!(?!https?:)[\w%])|——|\*(?=\*|\p{Script=Han})|~(?!\w)|[:*]$|(?<=[a-z\d])(?=\(\p{Script=Han}[^()]*\)$)(?!${IN_NAME})|[,;](?=https?://|www\.|(?<=[\w/].)\p{Script=Han}(?![\p{Script=Han}\w()-]*&\w+=))|(?=${WORD_SIGN})(?<=^(?:https?://)?[\w.-]+\.${SITE}|/[^?#]*\.${PAGE})`,
  'iu',
)

/** Chinese is written without blanks, so the sentence goes on right behind an address. U+E000 stands for a pill. */
function endBeforeSentence<Link extends { lastIndex: number; raw: string; text: string; url: string }>(
  link: Link,
): Link {
  const end = link.raw.search(END)
  if (end <= 0) return link
  const cut = link.raw.length - end
  return Object.assign(link, {
    lastIndex: link.lastIndex - cut,
    raw: link.raw.slice(0, end),
    text: link.text.slice(0, -cut),
    url: link.url.slice(0, -cut),
  })
}

/** Journals of the nineties name an article by its first page, in angle brackets: "…/16<1661::AID-SIM968>3.0.CO;2-2". */
const FIRST_PAGE = /<[^\s<>]{1,40}>\d\.\d\.[A-Z]{2};\d(?:-[\dA-Z])?/y

function goOnBehindFirstPage<Link extends { lastIndex: number; raw: string; text: string; url: string }>(
  link: Link,
  source: string,
): Link {
  FIRST_PAGE.lastIndex = link.lastIndex
  const [rest = ''] = /\/10\.\d{4,9}\//.test(link.raw) ? (FIRST_PAGE.exec(source) ?? []) : []
  return Object.assign(link, {
    lastIndex: link.lastIndex + rest.length,
    raw: link.raw + rest,
    text: link.text + rest,
    url: link.url + rest,
  })
}

/** Addresses like "ms-msdt:…" start programs of the system. "C:/notes.md" and "notes.md:12" are files. */
function leadsIntoPrograms(address: string): boolean {
  const scheme = /^([a-z][a-z\d+.-]+):(?!\d+(?::\d+)?$)/i.exec(address)?.[1]?.toLowerCase()
  return scheme !== undefined && !['http', 'https', 'mailto', 'tel', 'file'].includes(scheme)
}

/**
 * "论文在https://…", "👉https://…", "官网是www.hotel.com", "发到hr@hotel.com就行": beside a word the parser finds no address, or takes the word
 * for a part of its name, and finds none behind another one and a semicolon. With a blank between them, every sign keeps its place.
 */
const BESIDE_ADDRESS = new RegExp(
  [
    String.raw`[,;\u2010-\u9fff\udc00-\udfff\ufe0f-\uffef](?=https?://|www\.)`,
    String.raw`[\u3000-\u9fff\uff00-\uffef](?=(?:[\w.+-]{1,64}@)?(?:[a-z\d-]{1,63}\.){0,4}[a-z\d-]{1,63}${ENDING})`,
    String.raw`(?<=@[\w.-]{1,64})[,;](?=[\w.+-]{1,64}@)`,
    String.raw`(?<=[a-z\d]\.(?:com|cn|net|org|edu|gov)|//[\w.-]{1,64}:\d{2,5})(?:[|~\u2010-\u9fff\uac00-\ud7af]|[\ud83c-\ud83e].)`,
  ].join('|'),
  'gi',
)
const partFromWords = (text: string) => text.replace(BESIDE_ADDRESS, ({ length }) => ' '.repeat(length))

/** "w[i](x)" and "[&]()" call something: a link leads to a page or to a file. Of "[下载报告]()" the words stay. */
const CALL = /\[(?:[&=*]?\w*(?:, ?[&=*]?\w+)*)\]\(\)|(?<=[\w)\]])\[[^\][\n]*\]\([^\s.:/#\\()]*\)/y

/** How addresses are found in running text, and where links open. */
export function useTextLinks({ inline, linkify, renderer }: MarkdownIt): void {
  inline.ruler.before('link', 'call', (state, silent) => {
    CALL.lastIndex = state.pos
    if (state.src[state.pos] !== '[' || !CALL.test(state.src)) return false
    if (!silent) state.pending += '['
    state.pos++
    return true
  })
  linkify.tlds(['app', 'club', 'dev', 'online', 'shop', 'site', 'store', 'tech', 'top', 'vip', 'wang', 'xyz'], true)
  const match = linkify.match.bind(linkify)
  const matchAtStart = linkify.matchAtStart.bind(linkify)
  for (const name of ['pretest', 'test'] as const) {
    const find = linkify[name].bind(linkify)
    linkify[name] = (text) => find(partFromWords(text))
  }
  linkify.matchAtStart = (text) => {
    // Signed addresses of downloads are long, and texts without blanks are longer.
    const link = matchAtStart(partFromWords(/^[!-~]{0,8000}\S{0,2000}/.exec(text)![0]))
    return link && endBeforeSentence(goOnBehindFirstPage(link, text))
  }
  linkify.match = (text) =>
    match(partFromWords(text))
      ?.filter(({ schema, raw }) => schema !== '' || /^www\./i.test(raw) || WRITTEN_ADDRESS.test(raw))
      .map((link) => endBeforeSentence(goOnBehindFirstPage(link, text))) ?? null
  renderer.rules.link_open = (tokens, index, options, _env, self) => {
    const token = tokens[index]!
    token.attrSet('target', '_blank')
    token.attrSet('rel', 'noopener noreferrer')
    const written = token.attrGet('href')
    const address = written && BARE_ADDRESS.test(written) ? `http://${written}` : written
    if (address) token.attrSet('href', address)
    if (!address || leadsIntoPrograms(address)) token.attrs = token.attrs!.filter(([name]) => name !== 'href')
    return self.renderToken(tokens, index, options)
  }
}
