/** What the controls of a message start. The outcome is told in a toast, or by whoever hears the event. */
import { isPreviewableDocument, readMediumKind } from '#shared/chat/fileTypes.ts'
import type { ChatAttachment } from '#shared/chat/record.ts'
import { isWebAddress, normalizePublicHttpsUrl } from '#shared/url.ts'
import { isHtmlFilePath, isPreviewableLocalDocumentPath } from '../../files/contentFiles.ts'
import { fileNameOf } from '../../files/localMedia.ts'
import { writeFormattedText } from '../../launcher/clipboard.ts'
import { expectAnswer } from '../../launcher/expectAnswer.ts'
import { launcher } from '../../launcher/launcher.ts'
import { attempt } from '../../look/act.ts'
import { resumeWriting } from '../../look/beginWriting.ts'
import { openDialog } from '../../look/openDialog.ts'
import { toast } from '../../look/toast.ts'
import { openExternalUrl, resolveExternalBrowserUrl } from '../../text/externalLink.ts'
import { buildFormattedCopy, buildTypedCopy } from './formattedCopy.ts'
import {
  isSupportedLocalPathReference,
  normalizeLocalFileLinkHref,
  resolveMarkdownAnchorLocalPath,
} from './localFileReferences.ts'
import type { RemoteImage } from './messageImages.ts'
import { findWorkspace, useColleagues } from './namedFiles.ts'

/** A document of this machine that a message names. */
export interface LocalDocumentRequest {
  source: 'local'
  path: string
  workspacePath: string
  name: string
  mode: 'html' | 'markdown'
  /** The colleague whose result the message tells. */
  reporterId?: string | undefined
}
/** What the side panel is asked to show: such a document, or an attachment by its address. */
export type DocumentPreviewRequest =
  | LocalDocumentRequest
  | (Partial<ChatAttachment> & { source?: undefined; url: string; name: string })

export interface BubbleEvents {
  previewDocument: (request: DocumentPreviewRequest) => void
  publishCaseDocument: (request: LocalDocumentRequest) => void
}

const PICTURES = '.chat-bubble-markdown img, .pictures img'

export const downloadFile = (file: string | { url: string; name: string }, success = '文件已下载') =>
  attempt('下载失败', async () => {
    const answer = await launcher().downloadRemoteFile?.(file)
    if (answer?.success) return success
    // Whoever closes the question where to put it has changed their mind.
    if (!answer?.canceled) throw new Error(answer?.error)
  })
/** Copies of the gateway and signed addresses don't tell the picture's own name. */
export const downloadImage = ({ url, alt }: RemoteImage) =>
  downloadFile(readMediumKind(alt) ? { url, name: alt } : url, '图片已下载')

/** Whichever picture of a message is pressed: all of them can be leafed through, in its text and below. */
export function viewPicture(pressed: HTMLImageElement): void {
  const pictures = [...(pressed.closest('.chat-bubble')?.querySelectorAll<HTMLImageElement>(PICTURES) ?? [])]
  const album = pictures.includes(pressed) ? pictures : [pressed]
  void openDialog(() => import('../../look/PictureViewer.vue'), {
    urls: album.map(({ src }) => src),
    index: album.indexOf(pressed),
  }).then(resumeWriting)
}

export async function copyMessageContent(text: string): Promise<void> {
  if (!text) return
  const isCopied = await writeFormattedText(text, buildFormattedCopy(text), buildTypedCopy(text)).catch(() => false)
  if (isCopied) toast.success('内容已复制')
  else toast.error('复制失败，请稍后重试')
}

export function useBubbleActions({
  readWorkspacePath,
  readReporterId,
  previewDocument,
  publishCaseDocument,
}: BubbleEvents & { readWorkspacePath: () => string; readReporterId: () => string | undefined }) {
  const readColleagues = useColleagues()
  function openLocalDocumentPreview(path: string): void {
    previewDocument({
      source: 'local',
      path,
      workspacePath: readWorkspacePath(),
      reporterId: readReporterId(),
      name: fileNameOf(path),
      mode: isHtmlFilePath(path) ? 'html' : 'markdown',
    })
  }
  async function openFileLocation(path: string): Promise<void> {
    const own = readWorkspacePath()
    if (!isSupportedLocalPathReference(path, own)) return
    await attempt('打开目录失败', async () => {
      const workspace = await findWorkspace(path, own, readColleagues(), readReporterId())
      await expectAnswer(launcher().showItemInFolder?.({ targetPath: path, workspace }), '打开目录失败')
    })
  }

  const openLocalFile = (path: string) =>
    isPreviewableLocalDocumentPath(path) ? openLocalDocumentPreview(path) : void openFileLocation(path)

  /** True when the link was one of ours to follow. */
  function followLink(link: HTMLAnchorElement): boolean {
    const href = link.getAttribute('href') ?? ''
    const path = link.dataset.path?.trim() || resolveMarkdownAnchorLocalPath(href, readWorkspacePath())
    const url = path ? '' : resolveExternalBrowserUrl(href)
    if (path) openLocalFile(path)
    else if (url) void openExternalUrl(url)
    return path !== '' || url !== ''
  }
  async function publishPage(path: string): Promise<void> {
    const workspacePath = await findWorkspace(path, readWorkspacePath(), readColleagues(), readReporterId())
    publishCaseDocument({ source: 'local', path, workspacePath, name: fileNameOf(path), mode: 'html' })
  }
  function runFileAction({ dataset }: HTMLElement): void {
    const path = dataset.path?.trim() ?? ''
    if (!isSupportedLocalPathReference(path, readWorkspacePath())) return
    if (dataset.action === 'preview-document-local') openLocalDocumentPreview(path)
    else if (dataset.action !== 'publish-html-case') void openFileLocation(path)
    else if (isHtmlFilePath(path)) void publishPage(path)
  }

  return {
    openFileLocation,
    openLocalDocumentPreview,
    openLocalFile,
    /** For every click inside a rendered text. */
    handleMarkdownActionClick(event: MouseEvent): void {
      const target = event.target as Element
      const link = target.closest<HTMLAnchorElement>('a[href]')
      const action = target.closest<HTMLElement>('.chat-inline-file-action, code.is-openable-path')
      if (!link && target instanceof HTMLImageElement) return viewPicture(target)
      if (!link && !action) return
      take(event)
      if (link && followLink(link)) return
      if (action) runFileAction(action)
      // The window lets nothing else out, and a link that does nothing looks broken.
      else toast.error(describeDeadLink(link?.getAttribute('href') ?? ''))
    },
    async openDocumentAttachment(attachment: ChatAttachment): Promise<void> {
      const url = normalizePublicHttpsUrl(attachment.url)
      if (!isWebAddress(url)) return toast.warning('当前文档链接暂不可用')
      if (isPreviewableDocument(attachment)) return previewDocument({ ...attachment, url })
      await openExternalUrl(url, '打开文档失败')
    },
  }
}

/** "错题本.md" doesn't say where it is, but whoever wrote it knows. */
const describeDeadLink = (href: string) =>
  normalizeLocalFileLinkHref(href) ? '链接不完整，请让智能体给出完整的路径或网址' : '打开链接失败'

function take(event: MouseEvent): void {
  event.preventDefault()
  event.stopPropagation()
}
