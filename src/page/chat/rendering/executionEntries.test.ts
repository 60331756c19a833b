import { expect, it } from 'vitest'
import type { ChatStep } from '../row.ts'
import {
  findUnfinishedCalls,
  formatExecutionEntryLabel,
  getExecutionEntryKey,
  mergeExecutionEntries,
  resolveExecutionEntryState,
  resolveExecutionState,
  summarizeExecution,
} from './executionEntries.ts'

const step = (fields: Partial<ChatStep>): ChatStep => ({
  id: '',
  kind: 'tool',
  label: '',
  text: '',
  timestamp: 1,
  toolName: '',
  toolKind: '',
  toolCallId: '',
  toolStatus: '',
  toolAction: '',
  toolArguments: null,
  ...fields,
})
const call = (toolName: string, fields: Partial<ChatStep> = {}) =>
  step({ id: `call-${toolName}`, toolName, toolKind: 'call', text: `[调用技能] ${toolName}`, ...fields })
const result = (toolName: string, text: string, fields: Partial<ChatStep> = {}) =>
  step({ id: `result-${toolName}`, toolName, toolKind: 'result', text: `[技能结果]\n${text}`, ...fields })

it('makes one step of a call and its result', () => {
  const distant = [call('ls', { toolCallId: 'c1' }), call('exec'), result('ls', 'menu.xlsx', { toolCallId: 'c1' })]
  expect(
    mergeExecutionEntries(distant).map(({ toolName, detailText, toolKind }) => [toolName, toolKind, detailText]),
  ).toEqual([
    ['ls', 'result', 'menu.xlsx'],
    ['exec', 'call', ''],
  ])
  expect(getExecutionEntryKey(mergeExecutionEntries(distant)[0]!)).toBe(getExecutionEntryKey(distant[0]!))

  expect(
    mergeExecutionEntries([call('ls'), result('ls', 'a'), result('ls', 'b')]).map(({ detailText }) => detailText),
  ).toEqual(['a\n\nb'])
  expect(mergeExecutionEntries([call('ls'), call('exec'), result('ls', 'a')])).toHaveLength(3)
  expect(mergeExecutionEntries([result('ls', 'a'), call('ls')])).toHaveLength(2)
})

it.each([
  [call('exec', { toolArguments: { command: 'node build.mjs' } }), 'running', '执行了命令 node build.mjs'],
  [
    call('exec', { toolArguments: { command: ['node', '', 'build.mjs'] }, toolStatus: 'Failed' }),
    'error',
    '执行失败命令 node build.mjs',
  ],
  [result('exec', '命令：ls -la\n总计 3'), 'completed', '执行了命令 ls -la'],
  [call('browser', { toolArguments: { url: 'https://example.com' } }), 'running', '浏览了网页 https://example.com'],
  [result('read', '已读 ~/a.md'), 'completed', '查看了 ~/a.md'],
  [call('message', { toolAction: 'send' }), 'running', '执行了 send'],
  [call('exec'), 'running', '调用工具'],
  [step({ toolName: 'exec', toolStatus: 'completed' }), 'completed', '工具调用完成'],
  [step({ toolName: 'exec', toolStatus: 'timeout' }), 'error', '工具执行失败'],
  [step({ text: '[技能结果]' }), 'completed', '执行了 技能结果'],
  [step({ kind: 'assistant', text: '我先看看' }), 'completed', '过程回复'],
  [step({ kind: 'system', text: '重新连接' }), 'system', '系统执行'],
  [result('read', '好', { kind: 'system' }), 'completed', '执行了 read'],
  [
    call('sessions_spawn', { toolArguments: { agentId: 'lin', task: '写公告', label: '准备公告' } }),
    'running',
    '委派了任务 准备公告',
  ],
  [
    result('sessions_spawn', '{\n  "status": "forbidden"\n}', { toolArguments: { task: '写公告' } }),
    'error',
    '委派被拒绝 写公告',
  ],
])('%o is %s: %s', (entry, state, label) => {
  expect([resolveExecutionEntryState(entry), formatExecutionEntryLabel(entry)]).toEqual([state, label])
})

it('has failed when nothing came of any call', () => {
  const failed = [call('ls'), result('ls', 'no such folder', { toolStatus: 'error' })]
  expect(resolveExecutionState({ groupedMessages: failed })).toBe('error')
  expect(resolveExecutionState({ groupedMessages: [...failed, call('ls'), result('ls', 'a')] })).toBe('completed')
})

it('ticks off no call that a stop came before', () => {
  const groupedMessages = ['Li', 'Wang', 'Zhao'].flatMap((name, at) => [
    call('exec', { toolCallId: name, toolStatus: 'pending', toolArguments: { command: `payslip ${name}` } }),
    ...(at === 0 ? [result('exec', 'written', { toolCallId: name })] : []),
  ])
  const tell = (inProgress: boolean) => [
    resolveExecutionState({ groupedMessages, inProgress }),
    ...mergeExecutionEntries(groupedMessages, findUnfinishedCalls({ groupedMessages, inProgress })).map(
      formatExecutionEntryLabel,
    ),
  ]
  expect(tell(true)).toEqual(['running', ...['Li', 'Wang', 'Zhao'].map((name) => `执行了命令 payslip ${name}`)])
  expect(tell(false)).toEqual([
    'error',
    '执行了命令 payslip Li',
    '执行失败命令 payslip Wang',
    '执行失败命令 payslip Zhao',
  ])
})

it('cuts a long command', () => {
  expect(formatExecutionEntryLabel(call('exec', { toolArguments: { command: 'x'.repeat(200) } }))).toBe(
    `执行了命令 ${'x'.repeat(91)}…`,
  )
})

it('counts calls and replies', () => {
  expect(
    summarizeExecution({
      groupedMessages: [
        call('a', { toolCallId: '1' }),
        result('a', '', { toolCallId: '1' }),
        call('b', { toolCallId: '2' }),
        step({ kind: 'assistant' }),
      ],
    }),
  ).toBe('工具调用 2 · 过程消息 1')
  expect(summarizeExecution({ groupedMessages: [call('a'), result('a', '')] })).toBe('工具调用 1')
  expect(summarizeExecution({ inProgress: true })).toBe('正在执行任务')
  expect(summarizeExecution({})).toBe('执行过程')
})
