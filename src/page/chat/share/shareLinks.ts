/** Puts what is shared online. A document that cannot be uploaded never stops the rest. */
import { readMediumKind } from '#shared/chat/fileTypes.ts'
import type { AgentRecord } from '#bridge/agents.ts'
import { isGatewayManagedImageUrl } from '#shared/chat/media.ts'
import { fileNameOf } from '../../files/localMedia.ts'
import { resolveApiBaseUrl } from '../../launcher/buildValues.ts'
import { expectAnswer } from '../../launcher/expectAnswer.ts'
import { launcher } from '../../launcher/launcher.ts'
import { mapBetweenFrames } from '../../look/frames.ts'
import type { GoesOn } from '../../look/frames.ts'
import { openDialog } from '../../look/openDialog.ts'
import { uploadFileToOss } from '../../service/ossUpload.ts'
import { useUserStore } from '../../session/user.ts'
import { readDisplayText } from '../rendering/displayText.ts'
import { listSentFiles, readPictureTargets } from '../rendering/localFileReferences.ts'
import type { RemoteImage } from '../rendering/messageImages.ts'
import { findWorkspace } from '../rendering/namedFiles.ts'
import { locateDocument } from '../rendering/shareAddresses.ts'
import type { MarkdownDocument } from '../rendering/shareAddresses.ts'
import type { ChatRow } from '../row.ts'
import {
  buildConversationShareHtml,
  buildMarkdownDocumentShareHtml,
  listEnclosedDocuments,
} from './sharedConversation.ts'
import {
  buildShareLocalFileCacheKey,
  buildShareLocalFileMeta,
  createHomeMask,
  extractSupportedLocalShareFileReferences,
  listNamesAlone,
  rewriteShareOssUrl,
} from './sharedFiles.ts'
import type { SharedFile, SharedMessage } from './sharedFiles.ts'
import { collectMessageImages } from './sharedImages.ts'
import { deriveShareTitle } from './shareSelection.ts'

const SHARE_SCENE = 'CONVERSATION_SHARE'
const PAGE_UPLOAD_TIMEOUT_MS = 45_000
export interface ShareLink {
  url: string
}

// ── Documents that replies name ────────────────────────────────────────────

const warn =
  (reference: string) =>
  (error: unknown): undefined => {
    console.warn('[quelvar] upload local share file failed:', reference, error)
  }

const learnToHideHome = async () =>
  createHomeMask(
    (
      await launcher()
        .statLocalPath?.({ targetPath: '~' })
        .catch(() => undefined)
    )?.path ?? '',
  )

async function uploadLocalShareFileReference(
  reference: string,
  workspacePath: string,
  hideHome: (text: string) => string,
): Promise<SharedFile | undefined> {
  const account = { apiBaseUrl: resolveApiBaseUrl(), token: useUserStore().token.trim() }
  const answer = await expectAnswer(
    launcher().uploadLocalShareFile?.({
      targetPath: reference,
      workspace: workspacePath,
      ...account,
      scene: SHARE_SCENE,
    }),
    '上传本地分享文件失败',
  )
  const url = rewriteShareOssUrl(answer.url ?? '')
  if (!url) return undefined
  const path = answer.path?.trim() || reference
  const name = answer.name?.trim() || path.split(/[\\/]/).findLast(Boolean) || '未命名文件'
  const isPreviewable = answer.fileType === 'markdown' && !answer.previewUnavailableReason
  const referencePath = hideHome(reference)
  return {
    referencePath,
    path: hideHome(path),
    name,
    url,
    meta: buildShareLocalFileMeta(name, answer.size),
    // By its address: two colleagues' files can have the same path.
    previewId: isPreviewable ? `share-markdown-preview-${url}` : '',
    previewContent: hideHome(answer.previewContent ?? ''),
  }
}

interface NamedFile {
  reference: string
  workspace: string
}
interface Wanted {
  workspacePath: string
  colleagues: readonly AgentRecord[]
  reporterId?: string | undefined
}

/** Where a file lies that a reply names. */
async function locate(reference: string, { workspacePath, colleagues, reporterId }: Wanted) {
  const workspace = await findWorkspace(reference, workspacePath, colleagues, reporterId)
  const place = await launcher()
    .statLocalPath?.({ targetPath: reference, workspace })
    .catch(() => undefined)
  return {
    reference,
    workspace,
    path: place?.path ?? reference,
    isThere: place?.isFile === true,
    isInWorkspace: place?.isInWorkspace === true,
  }
}

/** Agents write for their workspace, and colleagues for theirs. Whatever lies elsewhere is public only when the user agrees; undefined: nothing is to be shared. */
async function chooseReferences(
  references: readonly string[],
  wanted: Wanted,
): Promise<{ chosen: readonly NamedFile[]; missing: readonly string[] } | undefined> {
  const places = await Promise.all(references.map((reference) => locate(reference, wanted)))
  const found = places.filter(({ isThere, reference }) => isThere || warn(reference)('It is not there.'))
  // Of a document its path still stands on the page.
  const missing = places
    .filter(({ isThere, reference }) => !isThere && readMediumKind(reference))
    .map(({ reference }) => reference)
  const elsewhere = found.filter(({ isInWorkspace }) => !isInWorkspace)
  const isAllowed =
    elsewhere.length === 0 ||
    (await openDialog(() => import('./ShareFilesDialog.vue'), {
      paths: [...new Set(elsewhere.map(({ path }) => path))],
    }))
  return isAllowed === undefined
    ? undefined
    : { chosen: found.filter(({ isInWorkspace }) => isInWorkspace || isAllowed), missing }
}

interface Uploads {
  find(reference: string): SharedFile[]
  missing: readonly string[]
}

/** All are uploaded at once, each once. Undefined when nothing is to be shared. */
async function uploadReferences(
  references: readonly string[],
  wanted: Wanted,
  hideHome: (text: string) => string,
): Promise<Uploads | undefined> {
  const byKey = new Map(references.map((reference) => [buildShareLocalFileCacheKey(reference), reference]))
  const choice =
    byKey.size > 0 && launcher().uploadLocalShareFile
      ? await chooseReferences([...byKey.values()], wanted)
      : { chosen: [], missing: [] }
  if (!choice) return undefined
  const files = new Map(
    await Promise.all(
      choice.chosen.map(
        async ({ reference, workspace }) =>
          [
            buildShareLocalFileCacheKey(reference),
            await uploadLocalShareFileReference(reference, workspace, hideHome).catch(warn(reference)),
          ] as const,
      ),
    ),
  )
  const find = (reference: string) => files.get(buildShareLocalFileCacheKey(reference)) ?? []
  const failed = choice.chosen
    .filter(({ reference }) => [find(reference)].flat().length === 0)
    .map(({ reference }) => reference)
  return { find: (reference) => [find(reference)].flat(), missing: [...choice.missing, ...failed].map(fileNameOf) }
}

/** A document names its pictures from where it lies itself. */
async function uploadPictures(content: string, place: string, wanted: Wanted, hideHome: (text: string) => string) {
  const folder = place.replace(/[^\\/]*$/, '')
  const places = new Map(
    readPictureTargets(content).map((target) => [
      target,
      /^(?:[~/\\]|[a-z]:)/i.test(target) ? target : folder + target,
    ]),
  )
  const uploads = await uploadReferences([...places.values()], wanted, hideHome)
  return (
    uploads && {
      missing: uploads.missing,
      pictures: [...places].flatMap(([target, picture]) =>
        uploads.find(picture).map((file) => ({ ...file, referencePath: target })),
      ),
    }
  )
}

/** What the chat shows of a picture: the gateway copied it when it was sent, and the file may have been drawn anew since. */
async function uploadCopy({ url, alt }: RemoteImage): Promise<SharedFile> {
  const name = readMediumKind(alt) ? alt : '图片.png'
  const answer = await fetch(url)
  if (!answer.ok) throw new Error(`${answer.status}`)
  const uploaded = await uploadFileToOss(new File([await answer.blob()], name), { scene: SHARE_SCENE })
  return {
    referencePath: '',
    path: '',
    name,
    url: rewriteShareOssUrl(uploaded.url),
    meta: '',
    previewId: '',
    previewContent: '',
  }
}

/** What a message names in its text, and what came with it. */
function readReferences(message: ChatRow, workspacePath: string) {
  const { text, received } = readDisplayText(message)
  if (message.role !== 'assistant') return { named: [], alone: [], along: received.map(({ path }) => path), shown: [] }
  const along = listSentFiles(message, workspacePath)
  return {
    named: extractSupportedLocalShareFileReferences(text, workspacePath),
    alone: listNamesAlone(text, workspacePath).filter((path) => !along.includes(path)),
    along,
    shown: message.externalImages.filter(({ url }) => isGatewayManagedImageUrl(url)),
  }
}

interface PreparedMessages {
  messages: readonly SharedMessage[]
  missing: readonly string[]
}

/** The messages with the files that belong to them. Undefined when nothing is to be shared. */
async function prepareConversationShareMessages(
  messages: readonly ChatRow[],
  wanted: Wanted,
  goesOn: GoesOn,
): Promise<PreparedMessages | undefined> {
  const hideHome = await learnToHideHome()
  const read = await mapBetweenFrames(
    messages,
    (message) => ({
      message: { ...message, text: hideHome(message.text) },
      ...readReferences(message, wanted.workspacePath),
    }),
    () => goesOn(0),
  )
  if (!read) return undefined
  // Two colleagues can have files of one name: each reply goes with those of whom it tells.
  const uploadsOf = new Map<string | undefined, Uploads>()
  for (const [reporterId, replies] of Map.groupBy(read, ({ message }) => message.reporterId)) {
    const uploads = await uploadReferences(
      replies.flatMap(({ named, along }) => [...named, ...along]),
      { ...wanted, reporterId },
      hideHome,
    )
    if (!uploads) return undefined
    uploadsOf.set(reporterId, uploads)
  }
  const findFiles = ({ reporterId }: ChatRow, references: readonly string[]) =>
    references.flatMap((reference) => uploadsOf.get(reporterId)?.find(reference) ?? [])
  const isPicture = (path: string) => readMediumKind(path) === 'image'
  const copies = await Promise.all(
    read.map(({ message, along, shown }) => {
      // What the user kept back is no more public as a copy.
      const mayGo = along.filter(isPicture).every((path) => findFiles(message, [path]).length > 0)
      return Promise.all((mayGo ? shown : []).map((copy) => uploadCopy(copy).catch(warn(copy.url))))
    }),
  )
  const missing = [...uploadsOf.values()].flatMap((uploads) => uploads.missing)
  const alone = read.flatMap(({ message: { reporterId }, alone: paths }) =>
    paths.map((path) => locate(path, { ...wanted, reporterId })),
  )
  const made = (await Promise.all(alone)).filter(({ isThere, isInWorkspace }) => isThere && isInWorkspace)
  missing.push(...new Set(made.map(({ reference }) => fileNameOf(reference))))
  const sharedAlong = read.map(({ message, along }, index) => {
    const pictures = copies[index]!
    // Without the gateway there are still the files.
    if (pictures.length === 0 || (pictures.includes(undefined) && along.some(isPicture)))
      return findFiles(message, along)
    missing.push(...pictures.flatMap((picture) => (picture ? [] : ['图片'])))
    const files = along.filter((path) => !isPicture(path))
    return [...findFiles(message, files), ...pictures.filter((picture) => picture !== undefined)]
  })
  const documents = new Set(
    read
      .flatMap(({ message, named, along }) => findFiles(message, [...named, ...along]))
      .filter(({ previewId }) => previewId),
  )
  for (const document of documents) {
    const shown = await uploadPictures(document.previewContent, document.path, wanted, hideHome)
    if (!shown) return undefined
    document.pictures = shown.pictures
    missing.push(...shown.missing)
  }
  return {
    messages: read.map(({ message, named }, index) => ({
      ...message,
      shareLocalFiles: findFiles(message, named),
      sharedAlong: sharedAlong[index]!,
    })),
    missing,
  }
}

// ── The page ───────────────────────────────────────────────────────────────

async function uploadSharePage(page: Blob, fileStem: string): Promise<ShareLink> {
  const file = new File([page], `${fileStem}.html`, page)
  const named = { scene: SHARE_SCENE, fileStem, extension: '.html' }
  const { url } = await uploadFileToOss(file, { ...named, timeout: PAGE_UPLOAD_TIMEOUT_MS })
  return { url: rewriteShareOssUrl(url) }
}

/** Documents that whoever has the link can open, each once. */
const listDocuments = (messages: readonly SharedMessage[]): string[] => [
  ...new Map(
    messages
      .flatMap((message) => [
        ...listEnclosedDocuments(message),
        ...(message.shareLocalFiles ?? []),
        ...(message.sharedAlong ?? []),
      ])
      .filter(({ name }) => !readMediumKind(name))
      .map(({ url, name }) => [url, name]),
  ).values(),
]

/** Documents that agents made: they go along with the answers that name them. */
async function listMade(messages: readonly ChatRow[], wanted: Wanted): Promise<string[]> {
  const places = messages.flatMap((message) => {
    const { named, along } = readReferences(message, wanted.workspacePath)
    return (message.role === 'assistant' ? [...named, ...along] : [])
      .filter((path) => !readMediumKind(path))
      .map((path) => locate(path, { ...wanted, reporterId: message.reporterId }))
  })
  const made = (await Promise.all(places)).filter(({ isThere, isInWorkspace }) => isThere && isInWorkspace)
  return [...new Set(made.map(({ path }) => fileNameOf(path)))]
}

/** An answer may go to a customer, but not the list of all owners' numbers that it was made from. Undefined: nothing is to be shared. */
async function chooseEnclosed(
  messages: readonly ChatRow[],
  wanted: Wanted,
): Promise<readonly SharedMessage[] | undefined> {
  // Two applicants can both send a "简历.docx".
  const names = new Map(
    messages.flatMap((message) => listEnclosedDocuments(message).map(({ url, name }) => [url, name])),
  )
  const isAllowed =
    names.size === 0 ||
    (await openDialog(() => import('./ShareFilesDialog.vue'), {
      paths: [...names.values()],
      made: await listMade(messages, wanted),
      hasPictures: messages.some((message) => message.role === 'user' && collectMessageImages(message).length > 0),
    }))
  return isAllowed === undefined
    ? undefined
    : messages.map((message) => ({ ...message, isWithoutDocuments: !isAllowed }))
}

/**
 * `missing` names what could not be uploaded. `goesOn` hears of a long page how much is drawn.
 * Undefined when the user decided against it, or has signed out.
 */
export async function createConversationShareLink({
  messages,
  agentName,
  workspacePath,
  colleagues = [],
  goesOn,
}: {
  messages: readonly ChatRow[]
  agentName: string
  workspacePath: string
  /** Who worked on the answers. */
  colleagues?: readonly AgentRecord[]
  goesOn: GoesOn
}): Promise<(ShareLink & Pick<PreparedMessages, 'missing'> & { documents: readonly string[] }) | undefined> {
  const { token } = useUserStore()
  const wanted = { workspacePath, colleagues }
  const shared = await chooseEnclosed(messages, wanted)
  const prepared = shared && (await prepareConversationShareMessages(shared, wanted, goesOn))
  if (!prepared) return undefined
  const title = deriveShareTitle(prepared.messages, `${agentName} 对话分享`)
  const page = await buildConversationShareHtml(
    { messages: prepared.messages, title, agentName, generatedAt: Date.now() },
    goesOn,
  )
  if (page === undefined || useUserStore().token !== token) return undefined
  const link = await uploadSharePage(page, `${agentName || 'conversation'}-${title}`)
  return { ...link, missing: prepared.missing, documents: listDocuments(prepared.messages) }
}

/** Undefined when the user decided against it. */
export async function createMarkdownDocumentShareLink({
  path,
  workspacePath,
  content,
  title,
  agentName,
  generatedAt,
}: MarkdownDocument & { generatedAt: number }): Promise<(ShareLink & Pick<PreparedMessages, 'missing'>) | undefined> {
  const name =
    title.trim() ||
    path
      .trim()
      .split(/[\\/]/)
      .at(-1)!
      .replace(/(?<=.)\.[^.]*$/, '') ||
    'markdown-preview'
  const hideHome = await learnToHideHome()
  const shown = await uploadPictures(
    content,
    locateDocument({ path: path.trim(), workspacePath }),
    { workspacePath, colleagues: [] },
    hideHome,
  )
  if (!shown) return undefined
  const page = buildMarkdownDocumentShareHtml({
    content: hideHome(content),
    pictures: shown.pictures,
    title: name,
    agentName: agentName.trim(),
    generatedAt,
  })
  return { ...(await uploadSharePage(page, `${name}-markdown-share`)), missing: shown.missing }
}
