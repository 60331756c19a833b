/** Puts what is shared online. A document that cannot be uploaded never stops the rest. */
import { resolveApiBaseUrl } from '../../launcher/buildValues.ts'
import { expectAnswer } from '../../launcher/expectAnswer.ts'
import { launcher } from '../../launcher/launcher.ts'
import { mapBetweenFrames } from '../../look/frames.ts'
import type { GoesOn } from '../../look/frames.ts'
import { openDialog } from '../../look/openDialog.ts'
import { uploadFileToOss } from '../../service/ossUpload.ts'
import { useUserStore } from '../../session/user.ts'
import { readDisplayText } from '../rendering/displayText.ts'
import type { MarkdownDocument } from '../rendering/shareAddresses.ts'
import type { ChatRow } from '../row.ts'
import { buildConversationShareHtml, buildMarkdownDocumentShareHtml } from './sharedConversation.ts'
import {
  buildShareLocalFileCacheKey, buildShareLocalFileMeta, createHomeMask, extractSupportedLocalShareFileReferences, rewriteShareOssUrl,
} from './sharedFiles.ts'
import type { SharedFile, SharedMessage } from './sharedFiles.ts'
import { deriveShareTitle } from './shareSelection.ts'

const SHARE_SCENE = 'CONVERSATION_SHARE'
const PAGE_UPLOAD_TIMEOUT_MS = 45_000
/** A page may carry pictures and thousands of messages: it gets the time that a slow line takes. */
const SLOW_BYTES_PER_MS = 50
export interface ShareLink { url: string }

// ── Documents that replies name ────────────────────────────────────────────

const warn = (reference: string) => (error: unknown): undefined => { console.warn('[quelvar] upload local share file failed:', reference, error) }

const learnToHideHome = async () =>
  createHomeMask((await launcher().statLocalPath?.({ targetPath: '~' }).catch(() => undefined))?.path ?? '')

async function uploadLocalShareFileReference(
  reference: string, workspacePath: string, hideHome: (text: string) => string,
): Promise<SharedFile | undefined> {
  const account = { apiBaseUrl: resolveApiBaseUrl(), token: useUserStore().token.trim() }
  const answer = await expectAnswer(
    launcher().uploadLocalShareFile?.({ targetPath: reference, workspace: workspacePath, ...account, scene: SHARE_SCENE }), '上传本地分享文件失败',
  )
  const url = rewriteShareOssUrl(answer.url ?? '')
  if (!url) return undefined
  const path = answer.path?.trim() || reference
  const name = answer.name?.trim() || path.split(/[\\/]/).findLast(Boolean) || '未命名文件'
  const isPreviewable = answer.fileType === 'markdown' && !answer.previewUnavailableReason
  const referencePath = hideHome(reference)
  return {
    referencePath, path: hideHome(path), name, url, meta: buildShareLocalFileMeta(name, answer.size),
    previewId: isPreviewable ? `share-markdown-preview-${buildShareLocalFileCacheKey(referencePath)}` : '', previewContent: hideHome(answer.previewContent ?? ''),
  }
}

/** Agents write for their workspace. Whatever lies elsewhere is public only when the user agrees; undefined: nothing is to be shared. */
async function chooseReferences(references: readonly string[], workspacePath: string): Promise<readonly string[] | undefined> {
  const places = await Promise.all(references.map(async (reference) => {
    const place = await launcher().statLocalPath?.({ targetPath: reference, workspace: workspacePath }).catch(() => undefined)
    return { reference, path: place?.path ?? reference, isThere: place?.isFile === true, isInWorkspace: place?.isInWorkspace === true }
  }))
  const found = places.filter(({ isThere, reference }) => isThere || warn(reference)('It is not there.'))
  const elsewhere = found.filter(({ isInWorkspace }) => !isInWorkspace)
  if (elsewhere.length === 0) return found.map(({ reference }) => reference)
  const isAllowed = await openDialog(() => import('./ShareFilesDialog.vue'), { paths: [...new Set(elsewhere.map(({ path }) => path))] })
  return isAllowed === undefined ? undefined : found.filter(({ isInWorkspace }) => isInWorkspace || isAllowed).map(({ reference }) => reference)
}

interface PreparedMessages { messages: readonly SharedMessage[]; missingFiles: number }

/** The messages with the documents that their replies name; all are uploaded at once, each once. Undefined when nothing is to be shared. */
async function prepareConversationShareMessages(messages: readonly ChatRow[], workspacePath: string, goesOn: GoesOn): Promise<PreparedMessages | undefined> {
  const hideHome = await learnToHideHome()
  const read = await mapBetweenFrames(messages, (message) => ({
    message: { ...message, text: hideHome(message.text) },
    references: message.role === 'assistant' ? extractSupportedLocalShareFileReferences(readDisplayText(message).text, workspacePath) : [],
  }), () => goesOn(0))
  if (!read) return undefined
  const byKey = new Map(read.flatMap(({ references }) => references).map((reference) => [buildShareLocalFileCacheKey(reference), reference]))
  const chosen = byKey.size > 0 && launcher().uploadLocalShareFile ? await chooseReferences([...byKey.values()], workspacePath) : []
  if (!chosen) return undefined
  const files = new Map(await Promise.all(chosen.map(async (reference) =>
    [buildShareLocalFileCacheKey(reference), await uploadLocalShareFileReference(reference, workspacePath, hideHome).catch(warn(reference))] as const)))
  return {
    messages: read.map(({ message, references }) =>
      ({ ...message, shareLocalFiles: references.flatMap((reference) => files.get(buildShareLocalFileCacheKey(reference)) ?? []) })),
    missingFiles: [...files.values()].filter((file) => !file).length,
  }
}

// ── The page ───────────────────────────────────────────────────────────────

async function uploadSharePage(page: Blob, fileStem: string): Promise<ShareLink> {
  const file = new File([page], `${fileStem}.html`, page)
  const timeout = PAGE_UPLOAD_TIMEOUT_MS + file.size / SLOW_BYTES_PER_MS
  const { url } = await uploadFileToOss(file, { scene: SHARE_SCENE, fileStem, extension: '.html', timeout })
  return { url: rewriteShareOssUrl(url) }
}

/**
 * `missingFiles` could not be uploaded: the page only names them. `goesOn` hears of a long page how much is drawn.
 * Undefined when the user decided against it, or has signed out.
 */
export async function createConversationShareLink({ messages, agentName, workspacePath, goesOn }: {
  messages: readonly ChatRow[]
  agentName: string
  workspacePath: string
  goesOn: GoesOn
}): Promise<ShareLink & Pick<PreparedMessages, 'missingFiles'> | undefined> {
  const { token } = useUserStore()
  const prepared = await prepareConversationShareMessages(messages, workspacePath, goesOn)
  if (!prepared) return undefined
  const title = deriveShareTitle(prepared.messages, `${agentName} 对话分享`)
  const page = await buildConversationShareHtml({ messages: prepared.messages, title, agentName, generatedAt: Date.now() }, goesOn)
  if (page === undefined || useUserStore().token !== token) return undefined
  return { ...await uploadSharePage(page, `${agentName || 'conversation'}-${title}`), missingFiles: prepared.missingFiles }
}

export async function createMarkdownDocumentShareLink(
  { path, content, title, agentName, generatedAt }: MarkdownDocument & { generatedAt: number },
): Promise<ShareLink> {
  const name = title.trim() || path.trim().split(/[\\/]/).at(-1)!.replace(/(?<=.)\.[^.]*$/, '') || 'markdown-preview'
  const hideHome = await learnToHideHome()
  return uploadSharePage(buildMarkdownDocumentShareHtml({ content: hideHome(content), title: name, agentName: agentName.trim(), generatedAt }), `${name}-markdown-share`)
}
