import { mount } from '@vue/test-utils'
import { createPinia, setActivePinia } from 'pinia'
import { expect, it } from 'vitest'
import Iconfont from '../../look/Iconfont.vue'
import { useUserStore } from '../../session/user.ts'
import { describeCreatorFigures } from './creatorFigures.ts'
import { normalizeCreatorLevel } from './creatorLevel.ts'
import MarketNewAgentCard from './MarketNewAgentCard.vue'

it.each([
  [3, 3],
  ['Lv.4', 4],
  [0, 0],
  [9, 5],
  [0.5, 1],
  ['Lv.10', 1],
  ['6', 5],
  ['等级6', 0],
  ['', 0],
  [null, 0],
  [Number.NaN, 0],
])('reads the level %j as %i', (value, level) => {
  expect(normalizeCreatorLevel(value)).toBe(level)
})

it('tells what a creator has to show, and what is not known yet', () => {
  const values = (card: object, agents: number) =>
    describeCreatorFigures(card as Record<string, unknown>, agents).map(([, value]) => value)
  expect(values({ totalOrders: 3214, positiveRate: 96.5, avgRating: 4.85, settledDays: 412 }, 9)).toEqual([
    '3,214',
    '97%',
    '4.9',
    '9',
    '412 天',
  ])
  expect(values({ avgRating: 0 }, 0)).toEqual(['0', '--', '--', '0', '0 天'])
})

it('shows an agent with its price and what can be done about it', async () => {
  setActivePinia(createPinia())
  useUserStore().$patch({ userId: 5 })
  const agent = {
    id: 7,
    agentName: '周报助手',
    priceType: 2,
    price: 12,
    tags: '写作, 办公,,翻译,总结',
    description: `<p>${'长'.repeat(200)}</p>`,
    createBy: 6,
    hireCount: 150,
  }
  const draw = (item: object) =>
    mount(MarketNewAgentCard, {
      props: { item: item as Record<string, unknown> },
      global: { components: { Iconfont } },
    })
  const card = draw({ agent })
  expect([
    card.get('.tags').text(),
    card.get('.summary').text(),
    card.get('.rate').text(),
    card.get('.price').text(),
  ]).toEqual(['写作办公翻译', `${'长'.repeat(95)}…`, '0.00条评价已售99+', '12.0元'])
  await card.get('footer button').trigger('click')
  expect(card.emitted('preview')).toEqual([[{ agent }]])
  expect(
    ['99', 1].map((categoryId) =>
      draw({ agent: { ...agent, categoryId, createBy: 5 }, isBuy: categoryId === 1 })
        .get('footer')
        .text(),
    ),
  ).toEqual(['', '12.0元已购买'])
})
