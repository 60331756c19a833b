const ESCAPES: Record<string, string> = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;' }

/**
 * The page itself scrolls sideways: a sheet that did would have its bar below hundreds of rows, and its head would not stay.
 * In a wide sheet, such as a month's shifts, columns are narrow, and the first one stays in sight, as it names the rows.
 * A Word table keeps to the page: what stands side by side in it is read side by side, and the empty rows of a form are as
 * high as others. Browsers shrink what they print to two thirds at most, and leave out the columns behind that: a sheet keeps
 * to it, with its numbers whole. The marks of comments are no text, and stay behind when it is copied. Of the dots below the characters that an exam asks about, only the larger kind can be seen.
 */
const STYLE = `
:root { color-scheme: light; font: 14px/1.7 -apple-system, "Segoe UI", "PingFang SC", "Microsoft YaHei", "Noto Sans CJK SC", sans-serif; color: #2a3f53; }
body { margin: 28px 32px 56px; overflow-wrap: anywhere; }
img { max-width: 100%; }
h1, h2, h3, h4, h5, h6 { margin: 1.4em 0 .6em; font-size: 15px; line-height: 1.5; color: #14283b; }
h1 { font-size: 22px; }
h2 { font-size: 18px; }
p, li, h1, h2, h3 { unicode-bidi: plaintext; white-space: pre-wrap; }
body > :first-child, .sheet > h2 { margin-top: 0; }
.sheet { margin-bottom: 32px; }
.sheet > h2 { position: sticky; left: 32px; width: fit-content; }
table { min-width: 100%; width: max-content; border-collapse: collapse; font-size: 13px; }
body > table, td table { width: 100%; }
td td { min-width: 0; }
body > table td { height: 1.7em; }
th, td { min-width: 88px; max-width: 480px; padding: 6px 10px; border: 1px solid #d3dbe1; text-align: left; vertical-align: top; white-space: pre-wrap; }
td[data-t="n"] { text-align: right; white-space: pre; }
tr { background: #fff; }
tr:nth-child(even) { background: #f5f7f8; }
.sheet tr:has(> :nth-child(12)) > td { min-width: 0; }
.sheet > table:not(:has([rowspan])) tr:has(> :nth-child(12)) > td:first-child { position: sticky; left: 0; max-width: 160px; background: linear-gradient(#d3dbe1 0 0) right / 1px no-repeat; background-color: inherit; }
th, .sheet tr:first-child, .sheet tr:first-child > td { background-color: #ecf0f2; }
th, .sheet tr:first-child > td { position: sticky; top: -1px; z-index: 1; }
.sheet tr:first-child > td:first-child { z-index: 2; }
[class^="look-"] tr { background: none; }
td > p, th > p { margin: 0; }
.dotted { text-emphasis: circle; text-emphasis-position: under right; }
.remarked { color: #a8690c; user-select: none; }
td[title] { box-shadow: inset -3px 0 #d99a2b; }
@media print { body { margin: 0; } .preview-note, .remarked { display: none; } tr { break-inside: avoid; } .sheet > table { max-width: 1040px; } .sheet tr > td { min-width: 0; overflow-wrap: break-word; } .sheet tr:has(> :nth-child(12)) > td { padding: 5px 3px; } }
.preview-note { position: sticky; left: 32px; width: fit-content; padding: 10px 14px; border-radius: 10px; background: #f5f7f8; color: #5a6c7d; }`

/**
 * The host calls red words on a yellow ground "look-ff0000-ffff00". As rules of the page their colours stay behind when the words are
 * copied. Browsers print no ground unless they are told to.
 */
const writeLooks = (body: string) =>
  [...new Set(body.match(/(?<=class=")look-[\da-f]*-[\da-f]*/g))]
    .map((name) => {
      const [, ink, ground] = name.split('-')
      return `.${name} { ${ink && `color: #${ink};`} ${ground && `background: #${ground}; print-color-adjust: exact;`} }`
    })
    .join('\n')

/**
 * A page of its own for what the host made of a Word or Excel document. Its frame runs no scripts. The base lets contents
 * and footnotes lead to places in the document itself.
 */
export const buildRichDocumentPreviewHtml = (body: string, title: string): string => `<!doctype html>
<html lang="zh-CN"><head><meta charset="utf-8"><base href="about:srcdoc"><meta name="viewport" content="width=device-width, initial-scale=1"><title>${(title || '文档预览').replace(/[&<>"]/g, (character) => ESCAPES[character]!)}</title><style>${STYLE}
${writeLooks(body)}</style></head><body>${body}</body></html>`
