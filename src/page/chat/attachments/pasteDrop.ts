/** Files that are pasted or dropped: attachments, and skill packages, which are installed for the active agent. */
import { readonly, ref } from 'vue'
import {
  detectDocumentAttachmentType,
  detectLinkOnlyDocumentType,
  getChatAttachmentExtension,
  isSupportedChatImageFile,
} from '#shared/chat/fileTypes.ts'
import { decodeLeniently } from '#shared/url.ts'
import { readText } from '#shared/values.ts'
import type { ActiveAgent } from '../../agents/slices.ts'
import { fileNameOf } from '../../files/localMedia.ts'
import { localizeRuntimeMessage } from '../../gateway/localize.ts'
import { launcher } from '../../launcher/launcher.ts'
import { describeFailure, toast } from '../../look/toast.ts'
import type { ActiveAgentSkills, SkillInstalling } from '../../skills/slices.ts'
import { NAMELESS, readOwnPicture, readPastedFiles } from '../../text/pasted.ts'
import { buildIncomingAttachmentFileKey, nameOr } from './attachmentRecord.ts'

/** Installing is the skills' business. The functions are asked when a package arrives. */
export interface SkillPackagePort {
  isInstalling(): boolean
  install: SkillInstalling['installLocalSkillPackage']
  sync: ActiveAgentSkills['syncActiveAgentChatSkills']
}

const PACKAGE_TYPES = new Set(['application/zip', 'application/x-zip-compressed'])

const isChatSkillPackageFile = ({ name, type }: { name: string; type: string }): boolean =>
  getChatAttachmentExtension(name) === '.zip' || PACKAGE_TYPES.has(type.trim().toLowerCase())

/** Two files of their own can be as alike: scans of one size, icons of one set. Whoever takes them in looks into those of one name. */
const isSamePasted = (one: File, other: File): boolean =>
  buildIncomingAttachmentFileKey(one) === buildIncomingAttachmentFileKey(other) &&
  (one.name === NAMELESS || other.name === NAMELESS)

/** Each file once, also when the clipboard offers a picture beside its file. */
function collectPastedFiles(clipboard: DataTransfer | null): File[] {
  const files: File[] = []
  for (const file of readPastedFiles(clipboard)) {
    const isFit =
      isSupportedChatImageFile(file) || detectDocumentAttachmentType(file) || detectLinkOnlyDocumentType(file)
    if (isFit && !files.some((taken) => isSamePasted(taken, file))) files.push(file)
  }
  return files
}

async function resolveDroppedFilePath(file: File): Promise<string> {
  const ownPath = readText((file as { path?: unknown }).path)
  if (ownPath) return ownPath
  try {
    return readText(await launcher().getPathForFile?.(file))
  } catch (error) {
    console.warn('[brimlet] resolve dropped file path failed:', error)
    return ''
  }
}

async function fetchPicture(address: string): Promise<File> {
  const answer = await fetch(address)
  if (!answer.ok) throw new Error('图片已不存在')
  const picture = await answer.blob()
  const name = address.startsWith('http') ? decodeLeniently(fileNameOf(new URL(address).pathname)) : NAMELESS
  return new File([picture], name, { type: picture.type })
}

const tellFailure = (error: unknown, fallback: string) =>
  toast.error(localizeRuntimeMessage(describeFailure(error, fallback)))

export function usePasteAndDrop(
  { activeAgentId }: Pick<ActiveAgent, 'activeAgentId'>,
  addFiles: (files: readonly File[], options: { agentId: string }) => Promise<void>,
  skills: SkillPackagePort,
) {
  const chatDragOver = ref(false)
  const installingChatSkillPackage = ref(false)

  async function handleChatPaste(event: ClipboardEvent): Promise<void> {
    const files = collectPastedFiles(event.clipboardData)
    if (files.length === 0) return
    event.preventDefault()
    await addFiles(files, { agentId: activeAgentId.value }).catch((error: unknown) =>
      tellFailure(error, '粘贴附件失败'),
    )
  }

  function handleChatDragOver(event: DragEvent): void {
    if (!event.dataTransfer?.types.includes('Files')) return
    event.preventDefault()
    chatDragOver.value = true
  }

  function handleChatDragLeave({ currentTarget, relatedTarget }: DragEvent): void {
    const isInside =
      currentTarget instanceof Node && relatedTarget instanceof Node && currentTarget.contains(relatedTarget)
    if (!isInside) chatDragOver.value = false
  }

  /** Answers the archives that hold no skill: photos from a client, say. */
  async function installChatSkillPackageFiles(packages: readonly File[], agentId: string): Promise<File[]> {
    const isBusy = installingChatSkillPackage.value || skills.isInstalling()
    if (!agentId) toast.warning('请先选择一个智能体')
    else if (isBusy) toast.info('技能正在安装中，请稍候')
    if (!agentId || isBusy) return []
    const others: File[] = []
    installingChatSkillPackage.value = true
    let installed = 0
    try {
      for (const file of packages) {
        const path = await resolveDroppedFilePath(file)
        if (!path) toast.error(`${nameOr(file, '当前技能包')} 无法读取本地路径，请通过技能菜单选择技能包导入`)
        else if (await skills.install(path, { scope: 'agent', agentId }, () => others.push(file))) installed += 1
      }
    } finally {
      installingChatSkillPackage.value = false
      // The running conversation takes up the new skill, too, and nobody has to wait for that.
      if (installed > 0) skills.sync({ agentId, force: true, notify: false, allowBusy: true }).catch(() => undefined)
    }
    return others
  }

  async function handleChatDrop(event: DragEvent): Promise<void> {
    chatDragOver.value = false
    const { dataTransfer } = event
    const files = [...(dataTransfer?.files ?? [])]
    const picture =
      dataTransfer && files.length === 0 && dataTransfer.effectAllowed !== 'move' && readOwnPicture(dataTransfer)
    if (files.length === 0 && !picture) return
    event.preventDefault()
    // Reading and installing take their time: the files still belong to the agent that they were dropped on.
    const agentId = activeAgentId.value
    const tell = (error: unknown) => tellFailure(error, '拖入附件失败')
    if (picture)
      return fetchPicture(picture)
        .then((file) => addFiles([file], { agentId }))
        .catch(tell)
    const packages = files.filter(isChatSkillPackageFile)
    const archives = packages.length > 0 ? await installChatSkillPackageFiles(packages, agentId).catch(tell) : []
    const others = files.filter((file) => !packages.includes(file) || archives?.includes(file))
    if (others.length > 0) await addFiles(others, { agentId }).catch(tell)
  }

  return {
    chatDragOver: readonly(chatDragOver),
    installingChatSkillPackage: readonly(installingChatSkillPackage),
    handleChatPaste,
    handleChatDragOver,
    handleChatDragLeave,
    handleChatDrop,
  }
}
