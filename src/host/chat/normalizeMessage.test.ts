import { expect, test } from 'vitest'
import { normalizeChatMessage, normalizeChatMessagesForSession } from './normalizeMessage.ts'

const NOW = 1_700_000_000_000

test('a stored session loses what the runtime wrote for itself, and the copies of its pictures', () => {
  const messages = normalizeChatMessagesForSession(
    [
      { role: 'user', content: 'draw', timestamp: NOW, __brimletTranscriptOffset: 0 },
      { role: 'user', content: 'done', provenance: { kind: 'inter_session', sourceTool: 'subagent_announce' } },
      {
        role: 'assistant',
        content: 'here\nMEDIA:http://a.example/1.png',
        timestamp: NOW + 1_000,
        __brimletTranscriptOffset: -1,
      },
      {
        role: 'assistant',
        content: [
          { type: 'text', text: 'here' },
          { type: 'image', url: '/api/chat/media/outgoing/1' },
        ],
        model: 'gateway-injected',
      },
      { __brimletMetaType: 'compaction', role: 'system', content: 'x' },
    ],
    ' s1 ',
  )
  expect(messages).toMatchObject([
    { text: 'draw', sessionId: 's1', __brimletTranscriptOffset: 0 },
    { text: 'here', diriDuzuMediaImages: true, externalImages: [{ url: 'https://a.example/1.png', alt: '1.png' }] },
    { text: '整理记忆中', compaction: true, timestamp: 0 },
  ])
  expect(messages[1]).not.toHaveProperty('__brimletTranscriptOffset')
})

test("a reply that brings a colleague's result names the colleague, the next answer does not", () => {
  const announce = (agentId: string) => ({
    role: 'user',
    content: `source: subagent\nsession_key: agent:${agentId}:subagent:1`,
    provenance: { kind: 'inter_session', sourceTool: 'subagent_announce' },
  })
  const told = { role: 'assistant', content: '写完了：createContent/方案.md' }
  const messages = [announce('zhou'), told, announce('mei'), told, { role: 'user', content: '好' }, told]
  expect(normalizeChatMessagesForSession(messages, 's').map(({ reporterId }) => reporterId)).toEqual([
    'zhou',
    'mei',
    undefined,
    undefined,
  ])
})

test('the attachments of a user turn are its own pictures and files, each once', () => {
  const content = [
    {
      type: 'text',
      text: 'see ![cat](https://a.example/1.png)\nhttps://a.example/1.png\nhttps://a.example/x...png\n\nhttps://a.example/2.png',
    },
    { type: 'image_url', image_url: 'https://a.example/2.png' },
    { type: 'image', data: 'QUJD' },
  ]
  const turn = normalizeChatMessage({ role: 'user', content })
  expect(turn.text).toBe(content[0]!.text)
  expect(turn.attachments).toMatchObject([
    { name: 'cat', url: 'https://a.example/1.png', id: expect.stringMatching(/^image-url-0-[0-9a-z]+$/) },
    { name: '2.png' },
    { dataUrl: 'data:image/png;base64,QUJD' },
  ])
  expect(normalizeChatMessage({ role: 'human', content }).attachments).toEqual([])
})

test('only the host keeps a delegation envelope in the text', () => {
  const text = '[[QUELVAR_AGENT_DELEGATION_START]]\nx\n[[QUELVAR_AGENT_DELEGATION_END]]\n\nhi'
  expect(normalizeChatMessage({ role: 'user', content: text }).text).toBe(text)
})
