import { effectScope, ref, type EffectScope } from 'vue'
import { createPinia, setActivePinia } from 'pinia'
import { beforeEach, describe, expect, it, vi } from 'vitest'
import type { VoiceAsrEvent } from '#bridge/chat.ts'
import { useActiveAgent } from '../../agents/activeAgent.ts'
import { toast } from '../../look/toast.ts'
import { encodePcm16, resampleFloat32Buffer } from './audioCapture.ts'
import {
  applyVoiceAsrTranscriptEvent,
  buildCurrentVoiceTranscript,
  composeDictationDraft,
  NOTHING_SAID,
} from './transcript.ts'
import { useVoiceDictation } from './useVoiceDictation.ts'

const stopCapture = vi.fn()
vi.mock('./audioCapture.ts', async (load) => ({
  ...(await load<object>()),
  createVoiceAudioCapture: async () => ({ stop: stopCapture }),
}))

type Spoken = ['partial' | 'final', string, number?]
const toEvent = ([type, text, index = 0]: Spoken) =>
  ({ sessionId: '', mode: 'dictation', type, text, index, payload: {} }) as VoiceAsrEvent

it.each<[Spoken[], string]>([
  [
    [
      ['final', '第二句', 2],
      ['final', ' 第一句 ', 1],
    ],
    '第一句\n第二句',
  ],
  [
    [
      ['partial', '你', 1],
      ['partial', '你好', 1],
      ['final', '你好。', 1],
      ['partial', '在', 2],
    ],
    '你好。\n在',
  ],
  [
    [
      ['final', '一'],
      ['final', '二'],
      ['final', ' '],
    ],
    '一\n二',
  ],
  [
    [
      ['final', '你好', 2],
      ['partial', '你好', 2],
    ],
    '你好',
  ],
])('%j makes %j', (spoken, transcript) => {
  expect(buildCurrentVoiceTranscript(spoken.map(toEvent).reduce(applyVoiceAsrTranscriptEvent, NOTHING_SAID))).toBe(
    transcript,
  )
})

it.each([
  ['hello', 'world', 'hello world'],
  ['Dear Prof. Müller,', 'I met José', 'Dear Prof. Müller, I met José'],
  ['你好', '世界', '你好世界'],
  ['iPhone 15', '报价', 'iPhone 15报价'],
  ['', 'a\r\n\n\nb', 'a，b'],
  ['', '你好。\n再见', '你好。再见'],
  ['', '他说：“走吧。”\n天亮了', '他说：“走吧。”天亮了'],
  ['', 'Hello.\nBye', 'Hello. Bye'],
  ['a\n', '', 'a\n'],
])('%j and %j: %j', (base, speech, draft) => {
  expect(composeDictationDraft(base, speech)).toBe(draft)
})

it('makes blocks of 16-bit samples at 16,000 Hz', () => {
  expect(
    [48_000, 44_100, 16_000].map((rate) => resampleFloat32Buffer(new Float32Array(4096), rate, 16_000).length),
  ).toEqual([1365, 1486, 4096])
  expect([...resampleFloat32Buffer(Float32Array.of(0, 1, 0, 1), 32_000, 16_000)]).toEqual([0, 0])
  expect([...resampleFloat32Buffer(Float32Array.of(0, 1), 8000, 16_000)]).toEqual([0, 0.5, 1, 1])
  expect([...new Int16Array(encodePcm16(Float32Array.of(1.5, -1.5, Number.NaN, 0.5, -0.5)).buffer)]).toEqual([
    32_767, -32_768, 0, 16_383, -16_384,
  ])
})

describe('a dictation', () => {
  const agent = useActiveAgent()
  const drafts = { a: ref('写给甲'), b: ref('写给乙') }
  const chatDraft = {
    get value() {
      return drafts[agent.activeAgentId.value as 'a'].value
    },
    set value(text) {
      drafts[agent.activeAgentId.value as 'a'].value = text
    },
  }
  const sent: string[] = []
  let isComposing = false
  let answerStart: (answer: object) => void
  let answerStop: (answer: object) => void
  let speak: (...spoken: Spoken) => void
  let fail: (error: string) => void
  let scope: EffectScope
  let voice: ReturnType<typeof useVoiceDictation>
  const stopped = vi.fn()
  const told: string[] = []
  const settle = () =>
    new Promise((resolve) => {
      setTimeout(resolve)
    })

  beforeEach(() => {
    setActivePinia(createPinia())
    scope?.stop()
    agent.switchTo('a')
    Object.assign(drafts, { a: ref('写给甲'), b: ref('写给乙') })
    sent.length = told.length = 0
    stopped.mockClear()
    stopCapture.mockClear()
    for (const kind of ['error', 'info', 'warning'] as const)
      vi.spyOn(toast, kind).mockImplementation((text) => {
        told.push(text)
      })
    let id = ''
    vi.stubGlobal('launcher', {
      voiceAsrSendAudio() {},
      voiceAsrStart: (request: { sessionId: string }) =>
        new Promise((resolve) => {
          id = request.sessionId
          answerStart = resolve
        }),
      voiceAsrStop: (request: object) =>
        new Promise((resolve) => {
          stopped(request)
          answerStop = resolve
        }),
      onVoiceAsrEvent: (listener: (event: VoiceAsrEvent) => void) => {
        speak = (...spoken) => listener({ ...toEvent(spoken), sessionId: id })
        fail = (error) => listener({ type: 'error', error, sessionId: id, mode: 'dictation' })
        return () => undefined
      },
    })
    scope = effectScope()
    voice = scope.run(() =>
      useVoiceDictation({
        agent,
        draft: { chatDraft: chatDraft as never },
        isComposing: () => isComposing,
        send: async () => Boolean(sent.push(chatDraft.value)),
      }),
    )!
  })
  async function begin() {
    const starting = voice.startVoiceRecording()
    await settle()
    answerStart({ success: true })
    return starting
  }

  it('writes behind what stands there when the microphone opens, and is sent by the second press', async () => {
    const starting = voice.handleDictationVoiceClick()
    await settle()
    chatDraft.value = '写给甲：'
    speak('partial', '你')
    answerStart({ success: true })
    expect([await starting, chatDraft.value]).toEqual([true, '写给甲：你'])
    speak('final', '你好')
    const stopping = voice.handleDictationVoiceClick()
    expect([voice.isDictationChanging.value, stopCapture.mock.calls.length]).toEqual([true, 1])
    answerStop({ success: true, transcript: '你好\n再见' })
    await stopping
    expect([sent, voice.isDictating.value]).toEqual([['写给甲：你好，再见'], false])

    await begin()
    const silent = voice.handleDictationVoiceClick()
    answerStop({ success: true, transcript: '' })
    await silent
    expect([sent.length, told]).toEqual([1, ['没有听清你说的话，消息没有发送，请再说一次']])

    await begin()
    const inTunnel = voice.handleDictationVoiceClick()
    answerStop({ success: true, transcript: '他说的是', isCut: true })
    await inTunnel
    expect([sent.length, told.length, chatDraft.value]).toEqual([1, 2, expect.stringMatching(/他说的是$/)])
  })

  it("lets the user's own text win, also what is typed while it ends", async () => {
    await begin()
    isComposing = true
    speak('partial', '你')
    expect(chatDraft.value).toBe('写给甲')
    isComposing = false
    chatDraft.value = '我自己写'
    speak('final', '你好')
    expect(chatDraft.value).toBe('我自己写')
    chatDraft.value = '写给甲' // As dictation knows it, but the user's by now.
    speak('final', '你好')
    expect(told).toEqual(['你改动了文字，接着说的话不会再写进来；发送后可以重新录音'])
    const stopping = voice.stopVoiceRecording()
    answerStop({ success: true, transcript: '你好' })
    await stopping
    expect(chatDraft.value).toBe('写给甲')

    await begin()
    const ending = voice.stopVoiceRecording({ submitDictation: true })
    chatDraft.value = '等等'
    answerStop({ success: true, transcript: '你好' })
    await ending
    expect(sent).toEqual(['等等'])
  })

  it('ends with a switch of the agent, and neither writes nor sends there', async () => {
    await begin()
    speak('partial', '你好')
    const stopping = voice.handleDictationVoiceClick()
    agent.switchTo('b')
    answerStop({ success: true, transcript: '你好' })
    await stopping
    expect([drafts.a.value, drafts.b.value, sent, told]).toEqual([
      '写给甲你好',
      '写给乙',
      [],
      ['已切换智能体，录音已结束'],
    ])

    const starting = voice.startVoiceRecording()
    await settle()
    agent.switchTo('a')
    answerStart({ success: true })
    expect([await starting, voice.isDictating.value, stopped.mock.calls.length]).toEqual([false, false, 2])
  })

  it('ends when the chat is left, says so, and still sends what was to be sent', async () => {
    await begin()
    speak('partial', '你好')
    voice.endDictation()
    answerStop({ success: true, transcript: '你好啊' })
    await settle()
    expect([chatDraft.value, sent, told]).toEqual(['写给甲你好啊', [], ['已离开对话，录音已结束']])

    await begin()
    speak('partial', '再')
    const sending = voice.handleDictationVoiceClick()
    voice.endDictation()
    answerStop({ success: true, transcript: '再见' })
    await sending
    expect([sent, told.length]).toEqual([['写给甲你好啊再见'], 1])
  })

  it('tells once why it ended or could not begin, and leaves no session open', async () => {
    await begin()
    speak('final', '你好')
    fail('语音服务断开')
    answerStop({ success: true })
    await settle()
    expect([chatDraft.value, sent, told]).toEqual(['写给甲你好', [], ['语音服务断开']])
    const starting = voice.startVoiceRecording()
    await settle()
    answerStart({ success: false, error: '缺少远程 API 地址' })
    expect([await starting, voice.isDictating.value, told.at(-1), stopped.mock.calls.length]).toEqual([
      false,
      false,
      '缺少远程 API 地址',
      2,
    ])
  })
})
