import { isRecord, readFirstText, readList, readText } from '../../values.ts'
import type { AgentMention, EnvelopeFinding } from '../record.ts'
import { removeCode } from '../codeBlocks.ts'
import { trimBlankLines } from '../text.ts'
import { AGENT_DELEGATION, buildEnvelope, parseMetadata, prependToTurn, stripEnvelopes } from './frame.ts'
import { mergeAgentMentions, type AgentLike } from './inlineSentinels.ts'

const AGENT_DELEGATION_INSTRUCTION_START = '用户已通过 @ 智能体或明确的点名指令选择了以下协作目标，这是强制委派意图：'
const AGENT_DELEGATION_INSTRUCTION_END = '只有 `sessions_spawn` 明确返回目标不可用或无权限时，才向用户说明具体原因。'
const AGENT_DELEGATION_RULES = [
  '必须直接使用 `sessions_spawn`，为每个被选中的目标明确传入对应 `agentId`、忠实任务说明和易读 `label`。',
  '构造 `task` 时必须以本信封后的用户原始消息为准，保留目标、约束和用户是否授权直接执行；不得擅自添加“直接完成”“跳过确认”“自行决定”等会改变目标智能体工作流的要求。',
  '必须要求目标智能体先按自己的工作区规则读取并遵循其 AGENTS.md、相关记忆/人格文件和技能 SOP。是否一次性交付、分阶段推进、提供候选项或请求确认，由目标智能体自身规范结合用户原始要求决定；不得在主智能体侧写死统一流程、方案数量或确认模板。',
  '若目标智能体依其规范返回待用户确认事项，先如实转达并等待用户；收到答复后优先使用 `sessions_send` 续接 `sessions_spawn` 返回的 `childSessionKey`，不得代替用户选择，也不得把阶段输出包装成最终结果。续接消息必须要求目标智能体本轮实际调用所需工具，做到可验证交付、遇到真实阻塞或确需新的用户决策时才返回，禁止以“接下来会……”或“正在准备……”等未来时进度说明结束本轮。',
  '`sessions_send` 返回 `status: accepted` 才表示子会话仍在后台执行；返回 `status: ok` 且带 `reply` 表示本轮已经结束。若回复只有未来计划而没有交付、阻塞或新确认问题，应立即对原 `childSessionKey` 做至多一次纠偏续接，不能向用户谎称它仍在运行。',
  '不得使用 `sessions_list` 判断智能体是否存在，不得省略 `agentId`，也不得未经用户同意改由主智能体自行完成。',
]

export function buildAgentDelegationInstruction(agents: readonly AgentLike[]): string {
  const mentions = mergeAgentMentions(agents)
  if (mentions.length === 0) return ''
  return [
    AGENT_DELEGATION_INSTRUCTION_START,
    ...mentions.map(({ agentId, name }) => `- ${name}（agentId: ${agentId}）`),
    ...AGENT_DELEGATION_RULES,
    AGENT_DELEGATION_INSTRUCTION_END,
  ].join('\n')
}

export function prependAgentDelegationInstruction(text: string, agents: readonly AgentLike[]): string {
  const mentions = mergeAgentMentions(agents)
  if (mentions.length === 0) return text
  return prependToTurn(
    buildEnvelope(AGENT_DELEGATION, { agents: mentions }, [buildAgentDelegationInstruction(mentions)]),
    text,
  )
}

const readMentions = (agents: unknown) => mergeAgentMentions(readList(agents).filter(isRecord))

function parseAgentDelegationMetadataLine(line: string): AgentMention[] {
  return line.trim().startsWith(AGENT_DELEGATION.metaPrefix)
    ? readMentions(parseMetadata(line, AGENT_DELEGATION).agents)
    : []
}

export interface AgentDelegationFinding extends EnvelopeFinding {
  text: string
  agents: AgentMention[]
}

/** Finds an envelope that has lost its two marker lines on the way by its first and last instruction. */
function stripMarkerlessAgentDelegationPayload(text: string): AgentDelegationFinding {
  if (!text.includes(AGENT_DELEGATION.metaPrefix)) return { hasEnvelope: false, text, agents: [] }

  const lines = text.split(/\r?\n/)
  const skipBlank = (index: number) => {
    while (index < lines.length && !lines[index]!.trim()) index += 1
    return index
  }
  const kept: string[] = []
  const agents: AgentMention[] = []
  for (let index = 0; index < lines.length;) {
    const line = lines[index]!
    const mentions = parseAgentDelegationMetadataLine(line)
    const first = mentions.length > 0 ? skipBlank(index + 1) : -1
    const last =
      lines[first]?.trim() === AGENT_DELEGATION_INSTRUCTION_START
        ? lines.findIndex((line, at) => at > first && line.trim() === AGENT_DELEGATION_INSTRUCTION_END)
        : -1
    if (last < 0) {
      kept.push(line)
      index += 1
    } else {
      agents.push(...mentions)
      index = skipBlank(last + 1)
    }
  }
  return { hasEnvelope: agents.length > 0, text: kept.join('\n'), agents: mergeAgentMentions(agents) }
}

/** The text comes back unchanged when it delegates nothing. */
export function extractInjectedAgentDelegationPayload(text: string): AgentDelegationFinding {
  const marked = stripEnvelopes(text, AGENT_DELEGATION, '')
  const markerless = stripMarkerlessAgentDelegationPayload(marked.text)
  if (!marked.hasEnvelope && !markerless.hasEnvelope) return { hasEnvelope: false, text, agents: [] }

  // An unbalanced pair leaves a marker line behind.
  const isMarker = (line: string) => [AGENT_DELEGATION.start, AGENT_DELEGATION.end].includes(line.trim())
  return {
    hasEnvelope: true,
    text: trimBlankLines(
      markerless.text
        .split('\n')
        .filter((line) => !isMarker(line))
        .join('\n'),
    ),
    agents: mergeAgentMentions(...marked.metadata.map((metadata) => readMentions(metadata.agents)), markerless.agents),
  }
}

// ---- agents named in plain text

export interface NamedAgent {
  id?: unknown
  agentId?: unknown
  displayName?: unknown
  name?: unknown
  identity?: unknown
}

/** "不要让", "别把这个交给", but not "要不让", "能不能让" or "分别叫". */
const REFUSAL = String.raw`(?<![能要想用会该何])不(?:要|用|必|能|想|许|准|会|该|需要)?|(?<![分特个级类识性差告])别|勿|无需|没有?`
/** "谁让老周改的", "昨天让老周写的方案在哪": the work is asked or told about. */
const MENTION = '谁|为什么|怎么|要不要|该不该|上次|昨天|刚才|刚刚|已经'
const NAMING_VERBS = String.raw`(?<!(?:${REFUSAL}|${MENTION})(?:再|去|我|你)?(?:[把将][^，。！？；\n]{1,30})?)(?:让|叫|交给|安排|委派|调用|调度|用|找|请)\s*(?:(?:一下|下)\s*)?`
/** "让小美、阿哲和老何一起": one verb for all. Where somebody was named, `\0` stands. */
const NAMED_BEFORE = String.raw`\0[」』”"]?\s*(?:、|和|与|跟|及|以及)\s*`

/** In a longer message, what the user asks for stands at its ends; between them lies the text that it is about. */
const MATERIAL_LENGTH = 500
/** Behind "写个通知：" or "翻译成英文：" stands what is to be written or worked on. */
const TEXT_WORK = /(?<=(?:[写译发]|润色|改成?|回复|转告|告诉|校对|总结|整理)[^，。！？；\n]{0,12}[：:])\s*[^\n]*/g
const QUOTATION = /[“「『《‘"]([^“”「」『』《》‘’"\n]*)[”」』》’"]/g
/** "> 让小美来", "[2027-01-01 09:30] 张三：让小美来" */
const QUOTED_LINE = /^(?:>|\[\d)/

/** The message without the text that it is about. A name alone in quotation marks stays: 让“小美”写. */
function keepInstructions(text: string, names: ReadonlyMap<string, unknown>): string {
  const paragraphs = removeCode(text)
    .replace(TEXT_WORK, '')
    .trim()
    .split(/\s*\n\s*/)
  const asked = text.length > MATERIAL_LENGTH ? [paragraphs[0], paragraphs.at(-1)] : paragraphs
  return asked
    .filter((paragraph = '') => !QUOTED_LINE.test(paragraph))
    .join('\n')
    .replace(QUOTATION, (quoted, inner: string) => (names.has(foldName(inner)) ? quoted : '。'))
}

const foldName = (name: string) => name.trim().toLocaleLowerCase('zh-CN')

/**
 * Agents that the text names after a verb, longest name first. A name that two agents share names neither, and whoever
 * names "文案小美" has not named "文案". The main agent reads the words, too: what is passed over here it may still hand on, but
 * what is named here it must.
 */
export function resolveExplicitNamedAgentMentions(
  text: string,
  agents: readonly NamedAgent[],
  { excludeAgentIds = [] }: { excludeAgentIds?: readonly string[] } = {},
): AgentMention[] {
  if (!text.trim()) return []
  const excluded = new Set(excludeAgentIds.map((id) => id.trim()))
  const byName = new Map<string, AgentMention[]>()
  for (const agent of agents) {
    const agentId = readFirstText(agent.id, agent.agentId)
    const identityName = isRecord(agent.identity) ? readText(agent.identity.name) : ''
    const name = readFirstText(agent.displayName, agent.name, identityName, agent.id)
    if (!agentId || !name || excluded.has(agentId)) continue
    const key = foldName(name)
    byName.set(key, [...(byName.get(key) ?? []), { agentId, name }])
  }
  const candidates = [...byName.values()]
    .map((sharers) => ({ name: sharers[0]!.name, sharers }))
    .sort((a, b) => b.name.length - a.name.length)
  const named = new Set<(typeof candidates)[number]>()
  let rest = keepInstructions(text, byName)
  for (let known = -1; known < named.size;) {
    known = named.size
    for (const candidate of candidates) {
      const name = candidate.name.replace(/[\\^$.*+?()[\]{}|]/g, String.raw`\$&`)
      const found = rest.replace(
        new RegExp(`(?:${NAMING_VERBS}|${NAMED_BEFORE})(?:@\\s*)?[「『“"]?${name}`, 'gi'),
        '\0',
      )
      if (found !== rest) named.add(candidate)
      rest = found
    }
  }
  return mergeAgentMentions(
    candidates.flatMap((candidate) =>
      named.has(candidate) && candidate.sharers.length === 1 ? candidate.sharers : [],
    ),
  )
}
