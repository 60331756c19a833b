/** What the "@" panel offers for the typed words, in the order in which the arrow keys walk through it. */
import type { AgentRecord } from '#bridge/agents.ts'
import { isPrimaryAgentRecord } from '../../agents/agentFace.ts'
import type { Material } from '../../files/materialClient.ts'
import type { SessionAsset } from '../slices.ts'

export type ReferenceOption =
  | { type: 'asset'; id: string; name: string; value: SessionAsset }
  | { type: 'cloud-material'; id: string; name: string; value: Material }
  | { type: 'agent'; id: string; name: string; value: AgentRecord }

const toWords = (text: string) => text.trim().toLocaleLowerCase('zh-CN')
export const isWholeName = (name: string, typed: string): boolean =>
  toWords(typed) !== '' && toWords(name) === toWords(typed)
export const holdsWords = (text = '', typed: string): boolean => toWords(text).includes(toWords(typed))
const CLOCK = { month: '2-digit', day: '2-digit', hour: '2-digit', minute: '2-digit' } as const

const resolveChatReferenceAssetName = ({ name, timestamp }: SessionAsset, index: number): string =>
  name.trim() || `未命名图片 ${timestamp > 0 ? new Date(timestamp).toLocaleString('zh-CN', CLOCK) : index + 1}`

export function buildReferenceOptions({
  query,
  assets,
  materials,
  agents,
  activeAgentId,
}: {
  query: string
  assets: readonly SessionAsset[]
  materials: readonly Material[]
  /** Empty for an agent that may not hand work to others. */
  agents: readonly AgentRecord[]
  activeAgentId: string
}): ReferenceOption[] {
  const fits = (...texts: readonly unknown[]) => holdsWords(texts.join(' '), query)
  return [
    ...assets
      .map((value, index) => ({
        type: 'asset' as const,
        id: value.assetId.trim(),
        name: resolveChatReferenceAssetName(value, index),
        value,
      }))
      .filter(({ name }) => fits(name)),
    ...materials
      .map((value) => ({ type: 'cloud-material' as const, id: String(value.id).trim(), name: value.name, value }))
      .filter(({ id, value: { name, groupName, assetType } }) => fits(name, groupName, assetType, id)),
    ...agents
      .filter((agent) => agent.id !== activeAgentId && !isPrimaryAgentRecord(agent))
      .map((value) => ({ type: 'agent' as const, id: value.id.trim(), name: value.displayName || value.id, value }))
      .filter(({ id, value: { displayName, name } }) => fits(displayName, name, id)),
  ].filter(({ id }) => id)
}
