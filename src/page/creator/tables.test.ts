import { expect, it } from 'vitest'
import { normalizeMyPublishedAgentEntry } from '../market/publishedEntries.ts'
import {
  buildVersionRows,
  resolveActionColumnWidth,
  resolveRowActions,
  splitActions,
  type TableWork,
} from './agentRows.ts'
import { readCaseState } from './caseRows.ts'

const REST: TableWork = { isReading: false, togglingId: '', deletingId: '', syncingKey: '', canSync: () => true }
const entry = (status: number, ...audits: number[]) =>
  normalizeMyPublishedAgentEntry({
    agent: { id: 7, agentName: '周报助手', status },
    versions: audits.map((auditStatus, at) => ({
      id: 70 + at,
      version: `1.${at}.0`,
      auditStatus,
      createTime: `2026-05-0${at + 1} 08:30:15`,
      packageUrl: `https://x.example/weekly-package-a${at}.zip`,
    })),
  })

it.each([
  [entry(1, 1), ['更新', '下架', '同步到本机'], []],
  [entry(0, 1), ['更新', '上架', '删除', '同步到本机'], []],
  [entry(0, 1, 0), ['上架', '删除', '同步到本机'], []],
  [entry(0, 2), ['更新', '上架', '删除', '同步到本机'], ['上架']],
  [entry(0), ['上架', '删除'], ['上架']],
])('agent %# offers %j', (agent, labels, off) => {
  const actions = resolveRowActions(agent, REST)
  expect(actions.map(({ label }) => label)).toEqual(labels)
  expect(actions.filter(({ disabled }) => disabled).map(({ label }) => label)).toEqual(off)
  expect(splitActions(actions).buttons).toHaveLength(2)
})

it('while one thing runs the others wait, and all rows keep room for the dots', () => {
  const agent = entry(0, 1)
  const actions = resolveRowActions(agent, { ...REST, deletingId: agent.id })
  expect(actions.map(({ loading, disabled }) => [loading, disabled])).toEqual([
    [false, true],
    [false, true],
    [true, true],
    [false, true],
  ])
  expect(resolveActionColumnWidth([actions, []])).toBe(68 + 8 + 68 + 40 + 24)
  expect(resolveActionColumnWidth([[]])).toBe(112)
})

it('versions are told newest first, in Beijing time', () => {
  expect(
    buildVersionRows(entry(1, 1, 2)).map(({ version, subtitle, auditStatus }) => [version, subtitle, auditStatus]),
  ).toEqual([
    ['1.1.0', '最新提交版本记录 · 2026-05-02 08:30', '审核不通过'],
    ['1.0.0', '当前市场版本记录 · 2026-05-01 08:30', '已发布'],
  ])
})

it.each([
  [{ status: 1 }, '已上架', false, true],
  [{ status: 2 }, '审核中', true, false],
  [{ status: 1, pendingRevisionId: 5, latestAuditStatus: 0, latestRevisionId: 4 }, '审核中', true, true],
  [{ status: 0, pendingRevisionId: 5, latestAuditStatus: null }, '审核中', true, false],
  [{ status: 0, latestAuditStatus: 2, latestAuditRemark: '封面模糊' }, '未通过', false, false],
  [{ status: 0, latestRevisionId: 4 }, '已下架', false, true],
])('case %j is %s', (item, label, isAuditing, canToggle) => {
  expect(readCaseState(item)).toMatchObject({ label, isAuditing, canToggle })
})
