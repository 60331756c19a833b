/** Speaking into the composer. A dictation belongs to the agent with which it began, and never writes over what the user typed. */
import { computed, nextTick, onScopeDispose, ref } from 'vue'
import type { VoiceAsrEvent } from '#bridge/chat.ts'
import type { ActiveAgent } from '../../agents/slices.ts'
import { resolveApiBaseUrl } from '../../launcher/buildValues.ts'
import { launcher } from '../../launcher/launcher.ts'
import { describeFailure, toast } from '../../look/toast.ts'
import { useUserStore } from '../../session/user.ts'
import type { Draft } from '../slices.ts'
import { createVoiceAudioCapture, type VoiceCapture } from './audioCapture.ts'
import {
  applyVoiceAsrTranscriptEvent,
  buildCurrentVoiceTranscript,
  composeDictationDraft,
  NOTHING_SAID,
  type Transcript,
} from './transcript.ts'

interface Dictation {
  readonly id: string
  readonly agentId: string
  transcript: Transcript
  /** The recogniser gave up before the microphone was open. */
  failure?: string
  capture?: VoiceCapture
  /** The draft when the microphone opened, and as dictation last wrote it. */
  base: string
  written: string
  isEdited: boolean
  /** The user knows that what they say no longer comes into their own text. */
  isTold?: boolean
}

export interface DictationNeeds {
  agent: Pick<ActiveAgent, 'activeAgentId' | 'onLeave'>
  draft: Pick<Draft, 'chatDraft'>
  /** The input method shows letters that the draft doesn't hold yet. */
  isComposing(): boolean
  send(): unknown
}

const OUTDATED_BRIDGE = '当前客户端桥接未更新，请重启客户端后再试'
const NO_PERMISSION =
  '当前打包客户端没有拿到麦克风权限，语音输入无法采集你的讲话内容。请到 系统设置 > 隐私与安全性 > 麦克风 中允许 quelvar 后重启客户端再试。'

async function ensureVoiceCapturePermissions(): Promise<void> {
  const answer = await launcher().requestMicrophoneAccess?.()
  if (answer && !(answer.success && answer.granted)) throw new Error((!answer.success && answer.error) || NO_PERMISSION)
}

function refuse(tell: () => void): false {
  tell()
  return false
}

export function useVoiceDictation({
  agent: { activeAgentId, onLeave },
  draft: { chatDraft },
  isComposing,
  send,
}: DictationNeeds) {
  const phase = ref<'idle' | 'starting' | 'recording' | 'stopping'>('idle')
  let dictation: Dictation | undefined
  let dictated = ''

  const isOfActiveAgent = (of: Dictation) => of.agentId === activeAgentId.value
  const hasUserEdited = (of: Dictation) => (of.isEdited ||= chatDraft.value !== of.written)
  const isWritable = (of: Dictation) => !isComposing() && !hasUserEdited(of)

  function syncVoiceTranscriptToUi(of: Dictation): void {
    if (phase.value !== 'recording' || !isOfActiveAgent(of)) return
    if (isWritable(of)) return write(of, buildCurrentVoiceTranscript(of.transcript))
    if (!of.isEdited || of.isTold) return
    of.isTold = true
    toast.info('你改动了文字，接着说的话不会再写进来；发送后可以重新录音')
  }
  function write(of: Dictation, transcript: string): void {
    chatDraft.value = dictated = of.written = composeDictationDraft(of.base, transcript)
  }

  function handleVoiceAsrEvent(event: VoiceAsrEvent): void {
    const of = dictation
    if (!of || event.sessionId.trim() !== of.id) return
    if (event.type !== 'error') {
      of.transcript = applyVoiceAsrTranscriptEvent(of.transcript, event)
      return syncVoiceTranscriptToUi(of)
    }
    of.failure = event.error || '语音识别失败'
    if (phase.value !== 'recording') return
    toast.error(of.failure)
    void stopVoiceRecording({ notify: false })
  }

  async function startVoiceRecording(): Promise<boolean> {
    const agentId = activeAgentId.value
    if (!agentId) return refuse(() => toast.warning('请先选择一个智能体'))
    if (phase.value !== 'idle') return refuse(() => toast.info('当前已有录音正在进行'))
    const { voiceAsrStart, voiceAsrSendAudio, voiceAsrStop } = launcher()
    if (!voiceAsrStart || !voiceAsrSendAudio) return refuse(() => toast.error(OUTDATED_BRIDGE))

    phase.value = 'starting'
    const id = `dictation-${Date.now()}-${Math.random().toString(16).slice(2)}`
    const of: Dictation = { id, agentId, transcript: NOTHING_SAID, base: '', written: '', isEdited: false }
    dictation = of
    try {
      await ensureVoiceCapturePermissions()
      if (dictation !== of) return false
      const answer = await voiceAsrStart({
        sessionId: id,
        mode: 'dictation',
        agentId,
        apiBaseUrl: resolveApiBaseUrl(),
        token: useUserStore().token.trim(),
      })
      if (!answer.success) throw new Error(answer.error || '语音识别启动失败')
      if (dictation === of)
        of.capture = await createVoiceAudioCapture((audio) => voiceAsrSendAudio({ sessionId: id, audio }))
      if (of.failure) throw new Error(of.failure)
      // Whoever went on to another agent meanwhile no longer speaks to this one.
      if (dictation !== of) return abandon(of)
      of.base = of.written = chatDraft.value
      phase.value = 'recording'
      syncVoiceTranscriptToUi(of)
      return true
    } catch (error) {
      abandon(of)
      if (dictation === of) toast.error(describeFailure(error, '语音录制启动失败'))
      return false
    } finally {
      if (dictation === of && phase.value === 'starting') end()
    }

    function abandon({ capture }: Dictation): false {
      capture?.stop()
      voiceAsrStop?.({ sessionId: id }).catch(() => undefined)
      return false
    }
  }

  function end(): void {
    dictation = undefined
    phase.value = 'idle'
  }

  async function stopVoiceRecording({ submitDictation = false, notify = true } = {}): Promise<boolean> {
    const of = dictation
    if (!of || phase.value !== 'recording') return false
    let transcript = buildCurrentVoiceTranscript(of.transcript)
    let isCut = false
    hasUserEdited(of)
    phase.value = 'stopping'
    of.capture?.stop()
    try {
      const answer = await launcher().voiceAsrStop?.({ sessionId: of.id, transcript })
      transcript = (answer?.success && answer.transcript) || transcript
      isCut = answer?.success === true && answer.isCut === true
    } catch (error) {
      if (notify) toast.error(describeFailure(error, '停止语音识别失败'))
    }
    if (dictation !== of) return true
    end()
    // What was typed while the recogniser finished counts as well.
    if (isWritable(of)) write(of, transcript)
    if (!submitDictation) return true
    // What was typed alone is only half of the message.
    if (!transcript.trim()) return refuse(() => toast.warning('没有听清你说的话，消息没有发送，请再说一次'))
    // Neither is a sentence that broke off with the line.
    if (isCut && !of.isEdited)
      return refuse(() => toast.warning('网络不稳，最后说的话可能没有听全。消息没有发送，请核对后再发'))
    await nextTick()
    if (isOfActiveAgent(of) && chatDraft.value.trim()) send()
    return true
  }

  /** The old agent keeps what was understood so far. */
  function leave(): boolean {
    if (phase.value === 'idle') return false
    void stopVoiceRecording({ notify: false })
    end()
    return true
  }
  onLeave(() => {
    if (leave()) toast.info('已切换智能体，录音已结束')
  })
  onScopeDispose(leave)
  const release = launcher().onVoiceAsrEvent?.(handleVoiceAsrEvent)
  if (release) onScopeDispose(release)

  return {
    isDictationRecording: computed(() => phase.value === 'recording' || phase.value === 'stopping'),
    /** No press of the button counts now. */
    isDictationChanging: computed(() => phase.value === 'starting' || phase.value === 'stopping'),
    isDictating: computed(() => phase.value !== 'idle'),
    /** What the last one wrote. */
    readDictated: () => dictated,
    startVoiceRecording,
    stopVoiceRecording,
    /** The composer is out of sight: nobody expects to be heard any more. One that is ending already ends, and goes out, as its user asked. */
    endDictation(): void {
      if (phase.value === 'idle' || phase.value === 'stopping') return
      if (phase.value === 'recording') void stopVoiceRecording({ notify: false })
      else leave()
      toast.info('已离开对话，录音已结束')
    },
    handleDictationVoiceClick: () =>
      phase.value === 'recording' ? stopVoiceRecording({ submitDictation: true }) : startVoiceRecording(),
  }
}
