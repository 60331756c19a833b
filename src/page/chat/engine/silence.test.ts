import { createPinia, setActivePinia } from 'pinia'
import { effectScope, ref } from 'vue'
import { beforeEach, expect, it, vi } from 'vitest'
import { normalizeChatMessagesForSession } from '#host/chat/normalizeMessage.ts'
import { useActiveAgent } from '../../agents/activeAgent.ts'
import type { Connection } from '../../gateway/slices.ts'
import { useUserStore } from '../../session/user.ts'
import { useChatEngine } from './chatEngine.ts'
import type { Draft } from './context.ts'
import { UNANSWERED } from './words.ts'

beforeEach(() => localStorage.clear())

const META = { success: true, sessionKey: 'agent:main:main', sessionId: 's1', storePath: 'store', exists: true }

function startClient(
  request: (
    method: string,
    params: { idempotencyKey?: string; sessionKey?: string; message?: string },
  ) => Promise<unknown>,
  typed = '',
) {
  let draft: Draft = { body: typed, attachments: [] }
  const heard = new Map<string, (payload: object, seq: number) => void>()
  const connection = {
    gatewayConnected: ref(true),
    gatewayError: ref(''),
    setGatewayError: vi.fn(),
    clearGatewayError: vi.fn(),
    connect: async () => undefined,
    waitForGatewayReady: async () => true,
    request,
    on: (event: string, hear: (payload: object, seq: number) => void) => heard.set(event, hear),
    onReady: vi.fn(),
    onLost: vi.fn(),
  } as unknown as Connection
  const scope = effectScope()
  const activeAgent = useActiveAgent()
  const engine = scope.run(() =>
    useChatEngine({
      connection,
      activeAgent,
      agents: { all: () => [], noteUse: () => undefined },
      syncSkills: async () => undefined,
      completeOnboardingTask: () => undefined,
      composer: {
        read: () => draft,
        write: (_agentId, next) => {
          draft = next
        },
      },
    }),
  )!
  activeAgent.switchTo('main')
  return {
    engine,
    heard,
    end: () => scope.stop(),
    look: () => ({
      typed: draft.body,
      shown: engine.conversation.activeAgentChatMessages.value.map(({ text }) => text),
    }),
  }
}

it('a chat is read from disk while the gateway keeps silent, and the gateway tells more once it speaks', async () => {
  const raw = ['昨天的事', '早上好'].map((content, day) => ({
    role: 'user',
    content,
    timestamp: 1_800_000_000_000 + day,
  }))
  const stored = normalizeChatMessagesForSession(raw.slice(1), 's1')
  const after = (ms: number, answer: object) => new Promise((resolve) => setTimeout(resolve, ms, answer))
  vi.stubGlobal('launcher', {
    agentChatSessionMeta: async () => META,
    agentChatSessionMessages: () => after(1_000, { ...META, messages: stored }),
    agentChatHistoryArchive: vi.fn(),
    getGatewayConnection: vi.fn(),
  })
  vi.useFakeTimers()
  for (const [answersAfterMs, shown] of [
    [Infinity, ['早上好']],
    [700, ['昨天的事', '早上好']],
  ] as const) {
    setActivePinia(createPinia())
    const { engine, end, look } = startClient(() =>
      answersAfterMs === Infinity
        ? new Promise(() => undefined)
        : after(answersAfterMs, { sessionId: 's1', messages: raw }),
    )
    void engine.port.load({ force: true })
    await vi.advanceTimersByTimeAsync(5_000)
    expect([look().shown, engine.conversation.agentChatLoading.value]).toEqual([shown, false])
    end()
  }
  vi.useRealTimers()
})

it('a reply that goes quiet is asked after, and a stop waits for no answer', async () => {
  vi.stubGlobal('launcher', {
    agentChatSessionMeta: async () => META,
    agentChatHistoryArchive: vi.fn(),
    getGatewayConnection: vi.fn(),
  })
  setActivePinia(createPinia())
  useUserStore().availableRewardPoints = 100
  vi.useFakeTimers()
  const messages: object[] = []
  const {
    engine: { port, sending, conversation },
    end,
    look,
  } = startClient(async (method, { idempotencyKey }) => {
    if (method === 'chat.abort') return new Promise(() => undefined)
    if (method === 'chat.send')
      messages.push({ role: 'user', content: '你好', timestamp: Date.now(), idempotencyKey: `${idempotencyKey}:user` })
    return { sessionId: 's1', messages, hasActiveRun: false }
  })
  await port.load()
  await port.send({ body: '你好' })
  expect(conversation.agentChatResponding.value).toBe(true)
  await vi.advanceTimersByTimeAsync(20_000)
  expect([conversation.agentChatResponding.value, look().shown]).toEqual([false, ['你好', UNANSWERED]])

  await port.send({ body: '你好' })
  void sending.stopAgentChatGeneration()
  await vi.advanceTimersByTimeAsync(3_000)
  expect([conversation.agentChatResponding.value, sending.stoppingAgentChat.value]).toEqual([false, false])
  end()
  vi.useRealTimers()
})

it('an agent takes a message while the one on the screen tidies its memory', async () => {
  vi.stubGlobal('launcher', {
    agentChatSessionMeta: async (agentId: string) => ({ ...META, sessionKey: `agent:${agentId}:main` }),
    agentChatHistoryArchive: vi.fn(),
    getGatewayConnection: vi.fn(),
  })
  setActivePinia(createPinia())
  useUserStore().availableRewardPoints = 100
  const sentTo: unknown[] = []
  const messages = [
    { role: 'user', content: '早上好', timestamp: Date.now() - 1, idempotencyKey: 'r1:user' },
    { role: 'assistant', content: '整理记忆中', timestamp: Date.now() },
  ]
  const { engine, end } = startClient(async (method, { sessionKey }) => {
    if (method === 'chat.send') sentTo.push(sessionKey)
    return { sessionId: 's1', messages, hasActiveRun: true }
  })
  await engine.port.load()
  expect(engine.conversation.chatCompacting.value).toBe(true)
  await engine.port.send({ agentId: 'main', body: '你好', allowBusy: true })
  await engine.port.send({ agentId: 'sales', body: '你好', allowBusy: true })
  expect(sentTo).toEqual(['agent:sales:main'])
  end()
})

it('a message that the gateway took and could not write down comes back', async () => {
  vi.stubGlobal('launcher', {
    agentChatSessionMeta: async () => META,
    agentChatHistoryArchive: vi.fn(),
    getGatewayConnection: vi.fn(),
  })
  setActivePinia(createPinia())
  useUserStore().availableRewardPoints = 100
  let runId = ''
  const { engine, heard, end, look } = startClient(async (_method, { idempotencyKey = runId }) => {
    runId = idempotencyKey
    return { sessionId: 's1', messages: [], hasActiveRun: false }
  }, '你好')
  await engine.port.load()
  await engine.sending.sendAgentChat()
  heard.get('chat')!({ sessionKey: META.sessionKey, runId, state: 'error', errorMessage: '磁盘已满' }, 1)
  await vi.waitFor(() => expect(look()).toEqual({ typed: '你好', shown: ['发送失败：磁盘已满'] }))
  end()
})

it.each([
  ['never began it', false, { typed: '你好', shown: ['发送失败：新会话开始时，智能体还没有读到这条消息'] }],
  ['wrote it down at the last moment', true, { typed: '', shown: ['你好'] }],
])(
  'a message waits behind other work when the user stops it and begins a new session, and the gateway %s',
  async (_case, isStored, expected) => {
    let sessionId = 's1'
    let stored: object[] = []
    const readMeta = async () => ({ ...META, sessionId, nextCursor: sessionId === 's2' ? 's1' : '' })
    const agentChatHistoryArchive = async () => ({ ...META, messages: normalizeChatMessagesForSession(stored, 's1') })
    vi.stubGlobal('launcher', {
      agentChatSessionMeta: readMeta,
      agentChatHistoryArchive,
      getGatewayConnection: vi.fn(),
    })
    setActivePinia(createPinia())
    useUserStore().availableRewardPoints = 100
    const {
      engine: { port, sending },
      end,
      look,
    } = startClient(async (method, { idempotencyKey }) => {
      if (method === 'chat.send' && isStored)
        stored = [{ role: 'user', content: '你好', timestamp: Date.now(), idempotencyKey: `${idempotencyKey}:user` }]
      if (method === 'sessions.reset') sessionId = 's2'
      return { sessionId, messages: [], hasActiveRun: sessionId === 's1', key: META.sessionKey, entry: { sessionId } }
    }, '你好')
    await port.load()
    await sending.sendAgentChat()
    await sending.stopAgentChatGeneration()
    expect(await sending.startNewAgentChatSession()).toBe(true)
    expect(look()).toEqual(expected)
    end()
  },
)

it('the part of a reply that was read before the gateway went down is there after a restart too', async () => {
  vi.stubGlobal('launcher', {
    agentChatSessionMeta: async () => META,
    agentChatHistoryArchive: vi.fn(),
    getGatewayConnection: vi.fn(),
  })
  setActivePinia(createPinia())
  useUserStore().availableRewardPoints = 100
  const messages: object[] = []
  const answer = async (method: string, { idempotencyKey }: { idempotencyKey?: string }) => {
    if (method === 'chat.send')
      messages.push({
        role: 'user',
        content: '讲个故事',
        timestamp: Date.now(),
        idempotencyKey: `${idempotencyKey}:user`,
      })
    return { sessionId: 's1', messages, hasActiveRun: false }
  }
  const first = startClient(answer, '讲个故事')
  await first.engine.port.load()
  await first.engine.sending.sendAgentChat()
  first.heard.get('chat')!({ sessionKey: META.sessionKey, state: 'delta', deltaText: '从前有座山' }, 1)
  await first.engine.port.refreshHistory()
  first.end()

  messages.push({ role: 'user', content: '然后呢？', timestamp: Date.now() + 5_000 })
  const next = startClient(answer)
  await next.engine.port.load()
  expect(next.look().shown).toEqual(['讲个故事', '从前有座山', '然后呢？'])
  next.end()
})

it.each<[string, object[], boolean, string[]]>([
  ['lost it', [], false, ['从前有座山']],
  [
    'was only slow to store it',
    [{ role: 'assistant', content: '从前有座山，山上有座庙。', stopReason: 'stop' }],
    false,
    [],
  ],
  ['works on something else by now', [], true, []],
  ['was asked from a phone meanwhile', [{ role: 'user', content: '几点开会？' }], false, []],
])(
  'half an answer was read, and "go on" tells it to the agent if the gateway %s',
  async (_case, later, isAtWork, told) => {
    vi.stubGlobal('launcher', {
      agentChatSessionMeta: async () => META,
      agentChatHistoryArchive: vi.fn(),
      getGatewayConnection: vi.fn(),
    })
    setActivePinia(createPinia())
    useUserStore().availableRewardPoints = 100
    const messages: object[] = []
    const injected: unknown[] = []
    let hasActiveRun = false
    const { engine, heard, end } = startClient(async (method, { idempotencyKey, message }) => {
      if (method === 'chat.inject') injected.push(message)
      if (method === 'chat.send')
        messages.push({
          role: 'user',
          content: message,
          timestamp: Date.now(),
          idempotencyKey: `${idempotencyKey}:user`,
        })
      return { sessionId: 's1', messages, hasActiveRun }
    })
    await engine.port.load()
    await engine.port.send({ body: '讲个故事' })
    heard.get('chat')!({ sessionKey: META.sessionKey, state: 'delta', deltaText: '从前有座山' }, 1)
    await engine.port.refreshHistory()

    messages.push(...later.map((each) => ({ timestamp: Date.now() + 5_000, ...each })))
    hasActiveRun = isAtWork
    expect([await engine.port.send({ body: '继续' }), injected]).toEqual([true, told])
    end()
  },
)

it('what was stopped stays stopped for the next page, while its tool goes on; and the gateway hears of it again', async () => {
  vi.stubGlobal('launcher', {
    agentChatSessionMeta: async () => META,
    agentChatHistoryArchive: vi.fn(),
    getGatewayConnection: vi.fn(),
  })
  setActivePinia(createPinia())
  useUserStore().availableRewardPoints = 100
  const messages: object[] = []
  const aborted: unknown[] = []
  const answer = async (method: string, { idempotencyKey, runId }: { idempotencyKey?: string; runId?: string }) => {
    if (method === 'chat.abort') aborted.push(runId)
    if (method === 'chat.send')
      messages.push(
        { role: 'user', content: '找一找', timestamp: Date.now(), idempotencyKey: `${idempotencyKey}:user` },
        {
          role: 'assistant',
          content: [{ type: 'toolCall', id: 'c1', name: 'exec', arguments: {} }],
          timestamp: Date.now(),
          runId: idempotencyKey,
        },
      )
    return { sessionId: 's1', messages, hasActiveRun: true }
  }
  const first = startClient(answer, '找一找')
  await first.engine.port.load()
  await first.engine.sending.sendAgentChat()
  await first.engine.sending.stopAgentChatGeneration()
  first.end()
  const next = startClient(answer)
  await next.engine.port.load()
  expect([next.engine.conversation.chatExecutionBusy.value, aborted]).toEqual([false, [aborted[0], aborted[0]]])
  next.end()
})

it.each([
  ['never got it', false, { typed: '你好', shown: ['发送失败：客户端关闭时，消息还没有送达'] }],
  ['has it', true, { typed: '', shown: ['你好', UNANSWERED] }],
])('a client is killed under a message, and the gateway %s', async (_case, isStored, expected) => {
  vi.stubGlobal('launcher', {
    agentChatSessionMeta: async () => META,
    agentChatHistoryArchive: vi.fn(),
    getGatewayConnection: vi.fn(),
  })
  setActivePinia(createPinia())
  useUserStore().availableRewardPoints = 100
  let idempotencyKey = ''
  const killed = startClient(
    (_method, params) =>
      new Promise(() => {
        idempotencyKey = `${params.idempotencyKey}:user`
      }),
    '你好',
  )
  void killed.engine.sending.sendAgentChat()
  await vi.waitFor(() => expect(idempotencyKey).not.toBe(''))
  killed.end()

  const messages = isStored ? [{ role: 'user', content: '你好', timestamp: Date.now(), idempotencyKey }] : []
  const next = startClient(async () => ({ sessionId: 's1', messages, hasActiveRun: false }))
  await next.engine.port.load()
  expect(next.look()).toEqual(expected)
  next.end()

  const third = startClient(async () => ({ sessionId: 's1', messages, hasActiveRun: false }))
  await third.engine.port.load()
  expect(third.look()).toEqual({ typed: '', shown: isStored ? ['你好', UNANSWERED] : [] })
  third.end()
})
