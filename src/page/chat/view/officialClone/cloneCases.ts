/** Worked examples that the maker publishes for its official agents: a prompt, what it was given, and what came of it. */
import type { AgentRecord } from '#bridge/agents.ts'
import {
  detectDocumentAttachmentType,
  formatAttachmentSize,
  getChatAttachmentExtension,
} from '#shared/chat/fileTypes.ts'
import { OFFICIAL_PRESET_AGENTS, OMNI_MAIN_AGENT_PROFILE } from '#shared/officialAgents.ts'
import { compareIds, isRecord, readList, readNumber, readRecord, readText } from '#shared/values.ts'
import { unwrapResult } from '../../../service/envelope.ts'
import { request } from '../../../service/request.ts'

const OFFICIAL_AGENT_CLONE_CASE_BASE = '/api/official-agent-clone-cases'

export interface OfficialCloneCaseFile {
  name: string
  url: string
  fileType: string
  size: number
}
export interface OfficialCloneCase {
  /** Digits when a number cannot hold it exactly. */
  id: number | string
  title: string
  description: string
  /** The whole conversation, on the web. */
  conversationLink: string
  prompt: string
  referenceFiles: readonly OfficialCloneCaseFile[]
  outputFiles: readonly OfficialCloneCaseFile[]
  sortOrder: number
}

const OFFICIAL_CLONE_AGENT_IDS: ReadonlySet<string> = new Set(
  [OMNI_MAIN_AGENT_PROFILE, ...OFFICIAL_PRESET_AGENTS].map(({ agentId }) => agentId),
)

/** The official agent that this one is, under whatever id it was installed; empty for all others. */
export function resolveOfficialCloneAgentId({
  id,
  presetAgentState,
}: Pick<AgentRecord, 'id' | 'presetAgentState'>): string {
  const preset = readText(presetAgentState?.source) === 'official-preset' ? readText(presetAgentState?.agentId) : ''
  const candidates = id === OMNI_MAIN_AGENT_PROFILE.agentId ? [id] : [preset, id]
  return candidates.find((candidate) => OFFICIAL_CLONE_AGENT_IDS.has(candidate)) ?? ''
}

function readFiles(files: unknown): OfficialCloneCaseFile[] {
  return readList(files)
    .map(readRecord)
    .flatMap(({ name, url, fileType, size }) =>
      readText(url)
        ? [
            {
              name: readText(name) || '附件',
              url: readText(url),
              fileType: readText(fileType),
              size: Math.max(0, readNumber(size)),
            },
          ]
        : [],
    )
}

/** Nothing for a case that is hidden, or that nobody could tell from the others. */
function normalizeOfficialCloneCase(item: unknown): OfficialCloneCase | undefined {
  if (!isRecord(item)) return undefined
  const { id, status, sortOrder, referenceFiles, outputFiles } = item
  const title = readText(item.title)
  if ((typeof id !== 'number' && typeof id !== 'string') || !id || !title || Number(status) === 0) return undefined
  return {
    id,
    title,
    description: readText(item.description),
    conversationLink: readText(item.conversationLink),
    prompt: readText(item.prompt),
    referenceFiles: readFiles(referenceFiles),
    outputFiles: readFiles(outputFiles),
    sortOrder: readNumber(sortOrder),
  }
}

export async function fetchOfficialAgentCloneCases(agentId: string): Promise<OfficialCloneCase[]> {
  const cases = unwrapResult(
    await request.get(OFFICIAL_AGENT_CLONE_CASE_BASE, { params: { agentId } }),
    '获取做同款案例失败',
  )
  return readList(cases)
    .flatMap((item) => normalizeOfficialCloneCase(item) ?? [])
    .sort((one, other) => one.sortOrder - other.sortOrder || (compareIds(one.id, other.id) ?? 0))
}

// ---- what a file is shown as

const readExtension = ({ name }: OfficialCloneCaseFile) =>
  /\.([^.]*)$/.exec(name.split(/[?#]/)[0]!.trim())?.[1]?.toLowerCase() ?? ''

export function resolveCloneFileKind(file: OfficialCloneCaseFile): 'image' | 'video' | 'document' {
  const [type, extension] = [file.fileType.toLowerCase(), readExtension(file)]
  if (type.startsWith('image/') || ['png', 'jpg', 'jpeg'].includes(extension)) return 'image'
  return type === 'video/mp4' || extension === 'mp4' ? 'video' : 'document'
}

export function describeCloneFile({ name, size }: OfficialCloneCaseFile): string {
  const type =
    detectDocumentAttachmentType(name) === 'excel'
      ? 'Excel'
      : getChatAttachmentExtension(name).slice(1).toUpperCase() || '文件'
  return [type, formatAttachmentSize(size)].filter(Boolean).join(' · ')
}

/** What the user had begun to write stays below it. The prompt of the case that was tried before goes. */
export function putPromptFirst(prompt: string, draft: string, filled: string): string {
  const own = (draft.startsWith(filled) ? draft.slice(filled.length) : draft).trim()
  return own ? `${prompt}\n\n${own}` : prompt
}
