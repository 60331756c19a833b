import { computed, onScopeDispose, reactive, shallowReactive, watch } from 'vue'
import { singleFlight } from '#shared/async.ts'
import { isSupportedChatImageFile } from '#shared/chat/fileTypes.ts'
import { trimBlankLines } from '#shared/chat/text.ts'
import { readList, readText } from '#shared/values.ts'
import { askToConfirm } from '../../look/confirm.ts'
import { createPageMemory, storeAtRest } from '../../launcher/pageMemory.ts'
import { attempt, callOff } from '../../look/act.ts'
import { describeFailure, toast } from '../../look/toast.ts'
import { uploadFileToOss } from '../../service/ossUpload.ts'
import { IM_COMMAND, useImSocketStore } from '../socket.ts'
import type { Conversation, Conversations } from './conversations.ts'
import { ONE_TO_ONE } from './history.ts'
import {
  MSG_TYPES,
  readMessage,
  stringifyMediaMessageContent,
  stringifyTextMessageContent,
  type ImMessage,
  type MediaKind,
} from './messages.ts'
import { usePastedImages, type PastedImage } from './pastedImages.ts'

const MIB = 1024 * 1024
const MEDIA: Record<MediaKind, { mostMib: number; label: string }> = {
  image: { mostMib: 20, label: '图片' },
  video: { mostMib: 100, label: '视频' },
  file: { mostMib: 100, label: '文件' },
}
/** "图片≤20MB，视频/文件≤100MB" */
export const MEDIA_LIMITS = `图片≤${MEDIA.image.mostMib}MB，视频/文件≤${MEDIA.file.mostMib}MB`
const IM_IMAGE_FILE_EXTENSION_RE = /\.(?:avif|bmp|gif|heic|heif|ico|jpe?g|png|svg|tiff?|webp)$/i
const IM_VIDEO_FILE_EXTENSION_RE = /\.(?:avi|m4v|mkv|mov|mp4|mpe?g|ogv|webm|wmv)$/i

/** Systems give drawings and raw photos the type of a picture, too ("image/vnd.dwg"), and nobody could see them. */
export function resolveImDroppedFileKind(file: File): MediaKind {
  if (isSupportedChatImageFile(file) || IM_IMAGE_FILE_EXTENSION_RE.test(file.name)) return 'image'
  return file.type.trim().toLowerCase().startsWith('video/') || IM_VIDEO_FILE_EXTENSION_RE.test(file.name)
    ? 'video'
    : 'file'
}

/** Of several files it is said which one stays behind. */
function isSmallEnough(file: File, kind: MediaKind, isOneOfMany = false): boolean {
  const { mostMib, label } = MEDIA[kind]
  if (file.size <= mostMib * MIB) return true
  toast.warning(`${isOneOfMany ? `${file.name}：` : ''}${label}大小不能超过 ${mostMib}MB`)
  return false
}

interface Outgoing {
  file: File
  kind: MediaKind
  /** It stands in the composer again when it doesn't arrive. */
  pasted?: PastedImage
}
/** What goes out to one person, one file after another. */
interface Upload {
  isRunning: boolean
  percent: number
  name: string
  /** With the one that is on its way. */
  waiting: readonly Outgoing[]
  /** What did not arrive, for another try: whoever wrote to somebody else meanwhile would never learn of it. */
  failed: readonly Outgoing[]
  /** Names of those that ended with the client before this one. */
  lost: readonly string[]
  stop: AbortController
}
const createUpload = (fields: Partial<Upload>) =>
  shallowReactive<Upload>({
    isRunning: false,
    percent: 0,
    name: '',
    waiting: [],
    failed: [],
    lost: [],
    stop: new AbortController(),
    ...fields,
  })
/** All that has not arrived, but for what stands in the composer again the next time. */
const readUnsentNames = ({ lost, failed, waiting }: Upload) => [
  ...lost,
  ...[...failed, ...waiting].flatMap(({ file, pasted }) => (pasted?.isKept ? [] : [file.name])),
]

export interface SendingNeeds {
  conversations: Conversations
  currentUserId: () => string
  isLive: () => boolean
  appendMessages: (conversation: Conversation, messages: readonly ImMessage[]) => void
  noteSent: (conversation: Conversation) => void
}

/** Everything that leaves the page as a message, and what stands in the composer until then. */
export function useSending({ conversations, currentUserId, isLive, appendMessages, noteSent }: SendingNeeds) {
  const socket = useImSocketStore()
  /** Outlasts the session and the client, like what is written to an agent. */
  const memory = createPageMemory(`quelvar:messages:${currentUserId()}`)
  /** By conversation: what was written to one, or pasted for them, must not go to the next. */
  const drafts = reactive(new Map(memory.list().map((id) => [id, String(memory.take(id) ?? '')])))
  /** Words that wait until the pictures above them have arrived, and then follow. */
  const following = new Map<string, string>()
  const readUnsentText = (id: string) => {
    const words = following.get(id)
    // Also where nothing follows yet: the next number is a line of its own.
    return (words ? `${words}\n` : '') + (drafts.get(id) ?? '')
  }
  const { store, note } = storeAtRest((id) => void memory.keep(id, readUnsentText(id) || undefined))
  const pasted = usePastedImages(currentUserId())
  const activeId = () => conversations.activeConversation.value?.id ?? ''
  /** What is being written to somebody, as the form that it is: always the same one for the same conversation. */
  const forms = new Map<string, { text: string }>()
  function readForm(id = activeId()): { text: string } {
    const form = forms.get(id) ?? {
      get text() {
        return drafts.get(id) ?? ''
      },
      set text(text) {
        drafts.set(id, text)
        note(id)
      },
    }
    forms.set(id, form)
    return form
  }
  const draftMessage = computed({
    get: () => readForm().text,
    set(text) {
      readForm().text = text
    },
  })
  const pendingPasteImages = computed(() => pasted.of(activeId()))
  const uploadMemory = createPageMemory(`quelvar:uploads:${currentUserId()}`)
  /** By conversation. */
  const uploads = shallowReactive(
    new Map(
      uploadMemory.list().map((id) => [id, createUpload({ lost: readList(uploadMemory.take(id)).map(readText) })]),
    ),
  )
  watch(
    () => [...uploads].map(([id, each]) => [id, readUnsentNames(each)] as const),
    (unsent) => {
      for (const [id, names] of unsent) void uploadMemory.keep(id, names.length ? names : undefined)
    },
    { flush: 'sync' },
  )
  const upload = computed(() => uploads.get(activeId()))
  onScopeDispose(() => uploads.forEach(({ stop }) => stop.abort()))
  let lastSentAt = 0

  const promptReconnectConfirm = singleFlight(async () => {
    // A weak line comes back by itself, and then nobody has to send the question away.
    const isBack = new AbortController()
    const release = watch(
      () => socket.authenticated,
      (isThere) => isThere && isBack.abort(),
    )
    const question = { title: '连接提示', text: 'IM 未连接，是否尝试重新连接？', confirmText: '重新连接' }
    if (await askToConfirm(question, isBack.signal).finally(release)) socket.reconnectNow()
  })

  /** True when the message went out; only then it stands in the conversation. */
  function sendFrame({ peerUserId }: Conversation, type: keyof typeof MSG_TYPES, content: string): boolean {
    const userId = currentUserId()
    const refusal = !userId ? '当前用户未登录，无法发送消息' : peerUserId === userId ? '无法给自己发送消息' : ''
    if (refusal) {
      toast.warning(refusal)
      return false
    }
    // The service's copy is known again by this time, so no two have the same. A clock that was put right since counts anew.
    const now = Date.now()
    const createTime = (lastSentAt = lastSentAt >= now && lastSentAt < now + 1_000 ? lastSentAt + 1 : now)
    const message = {
      from: userId,
      to: peerUserId,
      cmd: IM_COMMAND.message,
      createTime,
      chatType: String(ONE_TO_ONE),
      msgType: MSG_TYPES[type],
      content,
    }
    if (!socket.send(message)) {
      void promptReconnectConfirm()
      return false
    }
    // The friend list may have been read anew during an upload.
    const conversation = conversations.ensureFriendConversation(peerUserId)
    appendMessages(conversation, [{ ...readMessage(message, userId)!, id: `message-${createTime}` }])
    conversations.moveToTop(conversation)
    noteSent(conversation)
    return true
  }
  const sendText = (conversation: Conversation, text: string) =>
    sendFrame(conversation, 'text', stringifyTextMessageContent(text))

  async function sendMediaMessage(conversation: Conversation, { file, kind }: Outgoing, running: Upload) {
    Object.assign(running, { percent: 0, name: file.name })
    let isSent = false
    await attempt('媒体发送失败', async () => {
      const { url } = await uploadFileToOss(file, {
        fileStem: file.name || `${kind}-${Date.now()}`,
        // A slow line is no failure: only one that says nothing any more ends it.
        timeout: 0,
        signal: running.stop.signal,
        onProgress: ({ percent }) => {
          running.percent = percent
        },
      }).catch((error: unknown) => {
        const reason = describeFailure(error, '上传失败')
        const failure = new Error(`发给${conversation.name}的${MEDIA[kind].label}没有发出：${reason}`)
        throw running.stop.signal.aborted ? callOff(failure) : failure
      })
      if (isLive()) isSent = sendFrame(conversation, kind, stringifyMediaMessageContent(url, file.name))
    })
    return isSent
  }
  /** To the given conversation, wherever the user is by the time they are uploaded. Answers those that did not arrive. */
  async function sendEach(conversation: Conversation, files: readonly Outgoing[]) {
    const { failed = [], lost = [] } = uploads.get(conversation.id) ?? {}
    const running = createUpload({ isRunning: true, waiting: files, failed, lost })
    uploads.set(conversation.id, running)
    for (const each of files) {
      const isHeldUp = running.stop.signal.aborted || (each.pasted && running.waiting[0] !== each)
      if (!isLive() || isHeldUp || !(await sendMediaMessage(conversation, each, running))) continue
      running.waiting = running.waiting.filter((other) => other !== each)
      if (each.pasted) pasted.remove(each.pasted)
    }
    const left = running.waiting
    // Whoever has signed out hears of them the next time.
    if (isLive()) Object.assign(running, { isRunning: false, waiting: [] })
    return left
  }
  async function sendAsFiles(conversation: Conversation, files: readonly Outgoing[]): Promise<void> {
    const left = await sendEach(conversation, files)
    const done = uploads.get(conversation.id)!
    if (isLive()) done.failed = [...done.failed, ...left]
  }

  const isUploadFree = () => {
    if (upload.value?.isRunning) toast.warning('媒体上传中，请稍候')
    return !upload.value?.isRunning
  }

  const pasteImages = (files: readonly File[]) =>
    pasted.paste(
      activeId(),
      files.filter((file) => isSmallEnough(file, 'image')),
    )

  return {
    draftMessage,
    readForm: () => readForm(),
    pendingPasteImages,
    upload,
    isUploadFree,
    sendText,
    sendOnceMore: (conversation: Conversation, { type, content, url, fileName }: ImMessage) =>
      type === 'text'
        ? sendText(conversation, content)
        : sendFrame(conversation, type, stringifyMediaMessageContent(url, fileName)),
    removePastedImage: pasted.remove,
    pasteImages,

    /** What the composer holds: first its pictures, then its text. What could not be sent stays in it. */
    async sendMessage(): Promise<void> {
      const conversation = conversations.activeConversation.value
      const text = trimBlankLines(draftMessage.value)
      const hasImages = pendingPasteImages.value.length > 0
      if (!conversation || (!text && !hasImages)) return
      const { id } = conversation
      if ((hasImages || following.has(id)) && !isUploadFree()) return
      if (hasImages) {
        // Whoever writes on meanwhile begins the next message.
        following.set(id, text)
        drafts.delete(id)
        const images = pasted.takeOut(id).map((image) => ({ file: image.file, kind: 'image' as const, pasted: image }))
        const left = await sendEach(conversation, images)
        if (!isLive()) return
        pasted.putBack(id)
        const words = following.get(id)
        if (left.length || (words && !sendText(conversation, words))) drafts.set(id, readUnsentText(id))
        following.delete(id)
      } else if (sendText(conversation, text)) drafts.delete(id)
      // What was sent must not stand there again.
      store(id)
    },

    /** Files that were chosen or dropped, one after another. */
    async sendFiles(
      files: readonly File[],
      kindOf: (file: File) => MediaKind = resolveImDroppedFileKind,
    ): Promise<void> {
      const conversation = conversations.activeConversation.value
      if (!conversation || !files.length || !isUploadFree()) return
      const outgoing = files.map((file) => ({ file, kind: kindOf(file) }))
      // What is too large is told at once, and not minutes later between two others.
      const sendable = outgoing.filter(({ file, kind }) => isSmallEnough(file, kind, files.length > 1))
      if (sendable.length) await sendAsFiles(conversation, sendable)
    },
    /** Those that did not arrive, in their order. */
    async sendFailedFiles(): Promise<void> {
      const [conversation, left] = [conversations.activeConversation.value, upload.value]
      if (!conversation || !left || !isUploadFree()) return
      const files = left.failed
      left.failed = []
      await sendAsFiles(conversation, files)
    },
    forgetUnsentFiles(): void {
      if (upload.value) Object.assign(upload.value, { failed: [], lost: [] })
    },
    /** Whoever was deleted gets nothing any more, and what was meant for them is gone, too. */
    forget({ id }: Conversation): void {
      const running = uploads.get(id)
      if (running) Object.assign(running, { waiting: [], failed: [], lost: [] })
      running?.stop.abort()
      pasted.unsent(id).forEach(pasted.remove)
      for (const texts of [following, drafts]) texts.delete(id)
      store(id)
    },
    /** To them a file was on its way when the client before this one ended. */
    hasLostFiles: ({ id }: Conversation): boolean => Boolean(uploads.get(id)?.lost.length),
  }
}
