/** The page that people outside read: one HTML file that needs nothing of the client. */
import { DOWNLOAD_SITE } from '#shared/buildSettings.ts'
import { asMarkup, html } from '../../text/markup.ts'
import pageStyle from './sharePage.css?raw'
import pageScript from './sharePageScript.js?raw'

export interface SharePreview {
  previewId: string
  title: string
  path: string
  html: string
  downloadUrl: string
  downloadName: string
}
interface SharePage {
  title: string
  agentName: string
  generatedAt: number
  /** HTML */ body: readonly BlobPart[]
  previews?: readonly SharePreview[]
}

function formatShareDate(time: number): string {
  const date = new Date(time)
  return `${date.getFullYear()} 年 ${date.getMonth() + 1} 月 ${date.getDate()} 日`
}

/** JSON that can stand inside a script element: nothing in it can end the element or a line of the script. */
const serializeInlineJson = (value: unknown): string =>
  JSON.stringify(value).replace(
    /[<>&\u2028\u2029]/g,
    (sign) => `\\u${sign.charCodeAt(0).toString(16).padStart(4, '0')}`,
  )

const PREVIEW_DRAWER = html` <div id="sharePreviewBackdrop" hidden></div>
  <aside id="sharePreviewDrawer" role="dialog" aria-labelledby="sharePreviewTitle" aria-hidden="true">
    <div class="share-preview-panel">
      <header>
        <div><strong id="sharePreviewTitle">Markdown 预览</strong><code id="sharePreviewPath"></code></div>
        <button type="button" id="sharePreviewClose" aria-label="关闭预览">×</button>
      </header>
      <div id="sharePreviewContent" class="share-markdown share-preview-content"></div>
      <footer><button type="button" id="sharePreviewDismiss">关闭</button></footer>
    </div>
  </aside>`

export function buildSharePage({ title, agentName, generatedAt, body, previews = [] }: SharePage): Blob {
  const previewData = Object.fromEntries(previews.map(({ previewId, ...preview }) => [previewId, preview]))
  const start = html`<!doctype html>
    <html lang="zh-CN">
      <head>
        <meta charset="UTF-8" />
        <meta name="viewport" content="width=device-width, initial-scale=1.0" />
        <title>${title} - quelvar</title>
        <link rel="icon" type="image/x-icon" href="./favicon.ico" />
        <style>${asMarkup(pageStyle)}</style>
      </head>
      <body>
        <main class="share-page">
          <header class="share-header">
            <h1 class="share-title">${title}</h1>
            <p class="share-subtitle">${formatShareDate(generatedAt)} · 内容由 AI 生成，不能完全保障真实</p>
            ${agentName !== '' && html`<p class="share-agent-line">来自 ${agentName} 的对话分享</p>`}
          </header>
          <div class="share-divider"></div>
          <section class="share-message-list">
     `
  const end = html`
</section>
<footer class="share-footer"><strong>quelvar</strong>为你生成了这份分享页面。下载地址：${html`<a
    href="${DOWNLOAD_SITE}"
    target="_blank"
    rel="noopener noreferrer"
    >${DOWNLOAD_SITE}</a
  >`}</footer>
</main>
${PREVIEW_DRAWER}
<script type="application/json" id="shareMarkdownPreviewData">${asMarkup(serializeInlineJson(previewData))}</script>
<script>${asMarkup(pageScript)}</script>
</body>
</html>`
  return new Blob([start.markup, ...body, end.markup], { type: 'text/html;charset=utf-8' })
}
