import { reactive } from 'vue'
import type { LocationQuery } from 'vue-router'
import { readText } from '#shared/values.ts'

/** The market's five parts, what each of them is searched for, and how an address leads to them. */

export type HubTab = 'agents' | 'applications' | 'demands' | 'discover' | 'ranking'
export type SearchScope = 'case' | 'agent' | 'application' | 'task'

const DEFAULT_PRIMARY_TAB: HubTab = 'agents'
export const primaryTabs: readonly {
  key: HubTab
  label: string
  title: string
  subtitle: string
  scope?: SearchScope
}[] = [
  {
    key: 'agents',
    label: '助手市场',
    title: '挑一个，帮你干活',
    subtitle: '从工作到生活，总有一个能帮上忙',
    scope: 'agent',
  },
  {
    key: 'applications',
    label: '应用市场',
    title: 'AI 工具箱',
    subtitle: '精选优质 AI 应用，即开即用，专业高效',
    scope: 'application',
  },
  {
    key: 'demands',
    label: '需求广场',
    title: '说出你的想法，有人帮你实现',
    subtitle: '发布需求、设定预算，平台创作者主动响应',
    scope: 'task',
  },
  {
    key: 'discover',
    label: '案例展示',
    title: '不讲概念，只看成果',
    subtitle: '来自真实用户的作品，给你看得见的参考',
    scope: 'case',
  },
  { key: 'ranking', label: '排行榜', title: '看看大家都在选什么', subtitle: '各类榜单持续更新，帮你发现更多可能性' },
]
export const searchScopeOptions: readonly { value: SearchScope; label: string; placeholder: string; tab: HubTab }[] = [
  { value: 'case', label: '案例', placeholder: '搜索案例...', tab: 'discover' },
  { value: 'agent', label: 'AI助手', placeholder: '搜索智能体...', tab: 'agents' },
  { value: 'application', label: 'AI应用', placeholder: '搜索应用...', tab: 'applications' },
  { value: 'task', label: '需求', placeholder: '搜索需求...', tab: 'demands' },
]

const readValue = (value: LocationQuery[string] | undefined): string => readText([value].flat()[0])

export const normalizePrimaryTab = (value: LocationQuery[string] | undefined): HubTab =>
  primaryTabs.find(({ key }) => key === readValue(value))?.key ?? DEFAULT_PRIMARY_TAB

const CASE_KEYS = ['caseId', 'case_id', 'marketCaseId', 'market_case_id']

/** The case that an address leads to. A key that is there but empty ends the search. */
export const readLinkedCase = (query: LocationQuery): string =>
  readValue(query[CASE_KEYS.find((key) => key in query) ?? ''])
export const omitCaseDetailQuery = (query: LocationQuery): LocationQuery =>
  Object.fromEntries(Object.entries(query).filter(([key]) => !CASE_KEYS.includes(key)))

/** What the hub is to the part that it shows. */
export interface HubFrame {
  /** The text that stands in the search field now. */
  keyword(): string
  clearKeyword(): void
  toTop(): void
}

/** What a part of the market asks for. Every choice begins at the top, with the text that stands in the field by then. */
export function useWish<Filters extends object>(frame: HubFrame, filters: Filters) {
  const wish = reactive({ ...filters, keyword: frame.keyword() })
  function choose(chosen: Partial<Filters> = {}): void {
    frame.toTop()
    Object.assign(wish, chosen, { keyword: frame.keyword() })
  }
  /** The way on from a search without hits. */
  function chooseAll(): void {
    frame.clearKeyword()
    choose(filters)
  }
  const isNarrowed = () =>
    wish.keyword !== '' || JSON.stringify({ ...wish, keyword: '' }) !== JSON.stringify({ ...filters, keyword: '' })
  return { wish, choose, chooseAll, isNarrowed }
}
