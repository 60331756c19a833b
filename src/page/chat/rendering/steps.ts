/** What a card of folded work tells: its steps, their number, and in one line the latest of them. */
import type { PageChatMessage } from '#shared/chat/record.ts'
import { buildToolCallText } from '#shared/chat/toolTrace.ts'
import { remember } from '#shared/remember.ts'
import { isToolLifecycleMessage } from '../engine/activity.ts'
import type { ChatStep } from '../row.ts'

const STEP_LABELS: Record<ChatStep['kind'], string> = { system: '系统执行', tool: '调用技能', assistant: '过程回复' }
const MARKER = /^\[(调用技能|技能结果|技能报错)\]\s*(.*)$/

/** An agent can call several tools at once. */
export const readSteps = remember((message: PageChatMessage): readonly ChatStep[] => {
  const { id, text, timestamp, toolKind, toolName, toolCallId, toolStatus, toolAction, toolArguments, toolCalls } =
    message
  const kind = message.role === 'system' ? 'system' : isToolLifecycleMessage(message) ? 'tool' : 'assistant'
  const step: ChatStep = {
    id,
    kind,
    label: STEP_LABELS[kind],
    text: text.trim(),
    timestamp,
    toolKind,
    toolName,
    toolCallId,
    toolStatus,
    toolAction,
    toolArguments,
  }
  return (
    toolCalls?.map((call, place) => ({
      ...step,
      ...call,
      id: `${id}-${place}`,
      text: buildToolCallText(call.toolName),
    })) ?? [step]
  )
})

const isCall = ({ kind, toolKind, text }: ChatStep) =>
  kind === 'tool' && (toolKind === 'call' || (!toolKind && /^\[调用技能\]/m.test(text)))

export function summarizeSteps(steps: readonly ChatStep[]): string {
  // A call and its result share their id.
  const calls = new Set(steps.map(({ toolCallId }) => toolCallId).filter(Boolean)).size || steps.filter(isCall).length
  const system = steps.filter(({ kind }) => kind === 'system').length
  return (
    [calls && `调用工具 ${calls} 个`, system && `系统执行 ${system} 条`].filter(Boolean).join('，') || '系统执行详情'
  )
}

export function readPreview(steps: readonly ChatStep[]): string {
  const [first = '', second] = (steps.findLast(({ text }) => text)?.text ?? '')
    .split(/\r?\n/)
    .map((line) => line.trim())
    .filter(Boolean)
  const [, word, rest] = MARKER.exec(first) ?? []
  return (word ? rest || second || word : first.replace(/^system:\s*/i, '') || first) || '正在处理任务...'
}
