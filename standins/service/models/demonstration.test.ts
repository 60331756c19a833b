/*
 * Checks that the demonstration model answers what a person wrote and leaves out text that the
 * client wrapped around it.
 */
import { expect, it } from 'vitest'
import { demonstrationReply } from './demonstration.ts'

it('a new agent speaks of what its user wrote, never of what the client told it', () => {
  const told =
    '你的名字叫：小满，你需要通过多轮对话，让我明确：角色定位等。\n\n我先简要描述一下你的核心职责：保存日报文件'
  const { text, toolCalls } = demonstrationReply({
    messages: [{ role: 'user', content: told }],
    tools: [{ function: { name: 'write' } }],
  })
  expect(text).toMatch(/^你好，我是小满。.*保存日报文件/)
  // The duties would also match the request for a file, so an empty toolCalls shows that
  // introductions are recognised first.
  expect([text.includes('多轮对话'), toolCalls]).toEqual([false, []])
})

it('hears the question that comes with a document', () => {
  const content =
    '[[QUELVAR_DOCUMENT_CONTEXT_START]]\n第 1 页\n[[QUELVAR_DOCUMENT_CONTEXT_END]]\n[[QUELVAR_USER_PROMPT_START]]\n差额是多少？\n[[QUELVAR_USER_PROMPT_END]]'
  expect(demonstrationReply({ messages: [{ role: 'user', content }], tools: [] }).text).toMatch(/^收到：“差额是多少？”/)
})
