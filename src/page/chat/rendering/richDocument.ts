const ESCAPES: Record<string, string> = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;' }

const STYLE = `
:root { color-scheme: light; font: 14px/1.7 -apple-system, "Segoe UI", "PingFang SC", "Microsoft YaHei", "Noto Sans CJK SC", sans-serif; color: #2a3f53; }
body { margin: 28px 32px 56px; overflow-wrap: anywhere; }
img { max-width: 100%; }
h2 { font-size: 18px; color: #14283b; }
.sheet { overflow-x: auto; }
table { min-width: 100%; width: max-content; border-collapse: collapse; font-size: 13px; }
th, td { min-width: 88px; padding: 6px 10px; border: 1px solid #d3dbe1; text-align: left; vertical-align: top; white-space: pre-wrap; }
th { position: sticky; top: 0; background: #ecf0f2; }
tr:nth-child(even) { background: #f5f7f8; }
.preview-note { padding: 10px 14px; border-radius: 10px; background: #f5f7f8; color: #5a6c7d; }`

/** A page of its own for what the host made of a Word or Excel document. Its frame runs no scripts. */
export const buildRichDocumentPreviewHtml = (body: string, title: string): string => `<!doctype html>
<html lang="zh-CN"><head><meta charset="utf-8"><meta name="viewport" content="width=device-width, initial-scale=1"><title>${(title || '文档预览').replace(/[&<>"]/g, (character) => ESCAPES[character]!)}</title><style>${STYLE}</style></head><body>${body}</body></html>`
