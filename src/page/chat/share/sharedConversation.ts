/** What a shared page shows: the chosen messages of a conversation, or one document. */
import {
  detectDocumentAttachmentType,
  DOCUMENT_LABELS,
  formatAttachmentSize,
  isDocumentAttachment,
  isDocumentAttachmentIconUrl,
  readMediumKind,
} from '#shared/chat/fileTypes.ts'
import type { ChatAttachment } from '#shared/chat/record.ts'
import { isWebAddress, normalizePublicHttpsUrl } from '#shared/url.ts'
import { mapBetweenFrames } from '../../look/frames.ts'
import type { GoesOn } from '../../look/frames.ts'
import { renderChatMarkdown } from '../../text/markdown.ts'
import { asMarkup, html } from '../../text/markup.ts'
import type { Markup } from '../../text/markup.ts'
import { renderTypedText } from '../../text/typedText.ts'
import { readDisplayText } from '../rendering/displayText.ts'
import { announcesPictures } from '../rendering/messageImages.ts'
import { buildShareInlineLocalFileHtml, decorateShareMarkdownWithLocalFiles } from './fileCards.ts'
import { PUBLIC_ADDRESS } from './sharedFiles.ts'
import type { SharedFile, SharedMessage } from './sharedFiles.ts'
import { drawFileIcon } from './sharedIcons.ts'
import { applyCanonicalImageUrls, collectMessageImages, hasInlineImages } from './sharedImages.ts'
import { buildSharePage } from './sharePage.ts'
import type { SharePreview } from './sharePage.ts'
import { readSharedText } from './shareSelection.ts'

const say = (text: string) => html`<p class="share-empty-copy">${text}</p>`

/**
 * Documents that came with a message, where everybody can open them. Nothing but a web address becomes a link: what a
 * channel or an agent wrote into a message may be a script.
 */
export function listEnclosedDocuments(message: SharedMessage): ChatAttachment[] {
  if (message.isWithoutDocuments) return []
  const enclosed = [...message.attachments, ...readDisplayText(message).documents].filter(isDocumentAttachment)
  return enclosed.flatMap((attachment) => {
    const url = normalizePublicHttpsUrl(attachment.url)
    const name = attachment.name.trim() || '未命名文档'
    return isWebAddress(url) && PUBLIC_ADDRESS.test(url) ? [{ ...attachment, url, name }] : []
  })
}

function buildShareDocumentEntryHtml(attachment: ChatAttachment): Markup {
  const { url, name } = attachment
  const ownIcon = (attachment.iconUrl ?? '').trim()
  const label = DOCUMENT_LABELS.get(detectDocumentAttachmentType(attachment)) ?? '文档'
  const meta = [label, formatAttachmentSize(attachment.size)].filter(Boolean).join(' · ')
  const icon = ownIcon && !isDocumentAttachmentIconUrl(ownIcon) ? ownIcon : drawFileIcon(name)
  return html`<a class="share-document-card" href="${url}" target="_blank" rel="noreferrer">
    <img class="share-document-icon" src="${icon}" alt="${name}" loading="lazy" />
    <span class="share-document-copy"><strong>${name}</strong><span>${meta}</span></span></a
  >`
}

function drawFileAlong(file: SharedFile): Markup {
  const kind = readMediumKind(file.name)
  if (kind === 'video') return html`<video src="${file.url}" controls preload="metadata"></video>`
  return kind === 'audio'
    ? html`<audio src="${file.url}" controls preload="metadata"></audio>`
    : html`<div class="share-markdown">${buildShareInlineLocalFileHtml(file, { block: true })}</div>`
}

function buildMessageBodyHtml(message: SharedMessage): Markup {
  const { role, imageUrlHints = [], externalImages, shareLocalFiles = [], sharedAlong = [] } = message
  const isReply = role === 'assistant'
  const source = isReply
    ? applyCanonicalImageUrls(readSharedText(message), [...imageUrlHints, ...externalImages])
    : readSharedText(message)
  const content = decorateShareMarkdownWithLocalFiles(
    isReply ? renderChatMarkdown(source, { inlineStandaloneImages: true }) : renderTypedText([source]),
    shareLocalFiles,
  )
  const isShown = (url: string) =>
    isReply && hasInlineImages(source) && (source.includes(url) || !announcesPictures(message))
  const isPicture = ({ name }: SharedFile) => readMediumKind(name) === 'image'
  const images = [
    ...collectMessageImages(message).filter(({ url }) => !isShown(url)),
    ...sharedAlong.filter(isPicture).map(({ url, name }) => ({ url, alt: name })),
  ]
  const documents = [
    ...listEnclosedDocuments(message).map(buildShareDocumentEntryHtml),
    ...sharedAlong.filter((file) => !isPicture(file)).map(drawFileAlong),
  ]
  if (!content && images.length === 0 && documents.length === 0) return say('这条消息没有可分享的正文内容。')
  return html` ${content !== '' && html`<div class="share-markdown">${asMarkup(content)}</div>`}
  ${
    images.length > 0 &&
    html`<div class="share-message-gallery${images.length > 1 ? ' is-multi' : ''}">
      ${images.map(
        ({ url, alt }) =>
          html`<figure class="share-message-gallery-item"><img src="${url}" alt="${alt}" loading="lazy" /></figure>`,
      )}
    </div>`
  }
  ${documents.length > 0 && html`<div class="share-document-list">${documents}</div>`}`
}

function buildMessageHtml(message: SharedMessage): Markup {
  const role = message.role === 'user' ? 'user' : 'assistant'
  const body = buildMessageBodyHtml(message)
  // Where it ends, half a number looks like a whole one.
  const isCut = message.unfinished === true || message.isStopped === true
  return html`<section class="share-message-row is-${role}">
    <article class="share-message-bubble ${role}">${body}${isCut && say('回复未完成')}</article>
  </section>`
}

/** People open the page on phones. A document without room in it opens from its own address. */
const MOST_PREVIEW_CHARACTERS = 4_000_000

/** The documents that the page shows by itself, each once. */
function choosePreviewed(messages: readonly SharedMessage[]): SharedFile[] {
  const files = messages.flatMap(({ shareLocalFiles = [], sharedAlong = [] }) =>
    [...shareLocalFiles, ...sharedAlong].filter(({ previewId }) => previewId),
  )
  let room = MOST_PREVIEW_CHARACTERS
  return [...new Map(files.map((file) => [file.previewId, file])).values()].filter(
    ({ previewContent }) => (room -= previewContent.length) >= 0,
  )
}

/** Its place is told as the reply wrote it, which tells nothing more of this machine. */
const drawPreview = ({
  previewId,
  name,
  referencePath,
  url,
  previewContent,
  pictures = [],
}: SharedFile): SharePreview => ({
  previewId,
  title: name,
  path: referencePath,
  downloadUrl: url,
  downloadName: name,
  html:
    decorateShareMarkdownWithLocalFiles(renderChatMarkdown(previewContent), pictures) ||
    say('这个 Markdown 文档目前无法预览，请直接下载查看。').markup,
})

interface SharedThing {
  title: string
  agentName: string
  generatedAt: number
}

/** So many become bytes at once: those of a long page would stop the window. */
const ROWS_AT_ONCE = 50

/** Drawing thousands of messages takes seconds. Undefined when it was ended. */
export async function buildConversationShareHtml(
  { messages, ...about }: SharedThing & { messages: readonly SharedMessage[] },
  goesOn: GoesOn = () => true,
): Promise<Blob | undefined> {
  const previews = await mapBetweenFrames(choosePreviewed(messages), drawPreview, () => goesOn(0))
  const rows = previews && (await mapBetweenFrames(messages, buildMessageHtml, goesOn))
  const groups =
    rows &&
    Array.from({ length: Math.ceil(rows.length / ROWS_AT_ONCE) }, (_, place) =>
      rows.slice(place * ROWS_AT_ONCE, (place + 1) * ROWS_AT_ONCE),
    )
  const body =
    groups &&
    (await mapBetweenFrames(
      groups,
      (group) => new Blob([html`${group}`.markup, '\n']),
      () => goesOn(1),
    ))
  return body && buildSharePage({ ...about, body, previews })
}

export function buildMarkdownDocumentShareHtml({
  content,
  pictures = [],
  ...about
}: SharedThing & Pick<SharedFile, 'pictures'> & { content: string }): Blob {
  const text = decorateShareMarkdownWithLocalFiles(renderChatMarkdown(content), pictures)
  return buildSharePage({
    ...about,
    body: [
      html`<section class="share-document-view">
        <article class="share-document-view-card">
          <div class="share-markdown">${text ? asMarkup(text) : say('这个 Markdown 文档目前是空的。')}</div>
        </article>
      </section>`.markup,
    ],
  })
}
