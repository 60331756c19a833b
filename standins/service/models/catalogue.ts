/*
 * Builds the list of text models that an account can choose, from the names of the user's own
 * endpoint or from two fixed demonstration entries.
 */
import type { World } from '../core/world.ts'

export interface Model {
  modelName: string
  label: string
  description: string
  modelType: string
  modelInput: string[]
  reasoning: boolean
  contextWindow: number
  maxTokens: number
  sort: number
  /** Points for each thousand tokens, times this. */
  multiplier: number
  /**
   * Multiplies the price further; charge takes 1 when it is absent. demo-light costs 0.5 × 0.8 =
   * 0.4 points for each thousand tokens before rounding up.
   */
  discount?: number
  logoUrl: string
}

const DEMONSTRATION = [
  {
    modelName: 'demo-standard',
    label: '演示模型 · 标准',
    description: '本机演示：固定回答，不接入真正的大模型',
    multiplier: 1,
  },
  {
    modelName: 'demo-light',
    label: '演示模型 · 轻快',
    description: '本机演示：同样的固定回答，积分消耗更少',
    multiplier: 0.5,
    discount: 0.8,
  },
]

/** The text models of the account: those of the user's own endpoint, else the demonstration. */
export function models(world: World): Model[] {
  const named = world.upstream?.models.map((modelName) => ({
    modelName,
    label: modelName,
    description: '由你在设置中填写的模型服务提供',
    multiplier: 1,
  }))
  // An empty list of names also falls back to the demonstration. The spread comes last, so an
  // entry can override these defaults.
  return (named?.length ? named : DEMONSTRATION).map((model, index) => ({
    modelType: 'text',
    modelInput: ['text', 'image'],
    reasoning: false,
    contextWindow: 200_000,
    maxTokens: 32_000,
    sort: index + 1,
    logoUrl: `${world.filesUrl}/static/models/${world.upstream ? 'own' : 'demo'}.svg`,
    ...model,
  }))
}
