import { randomUUID } from 'node:crypto'
import type { VoiceAsrEvent, VoiceAsrStartRequest } from '#bridge/chat.ts'
import type { AskingPage } from '#bridge/table.ts'
import { ALIYUN_NLS_URL, isAddressSet } from '#shared/buildSettings.ts'
import { normalizeDocumentText } from '#shared/chat/text.ts'
import { readBytes, readNumber, readRecord, readText } from '#shared/values.ts'
import type { UnknownRecord } from '#shared/values.ts'
import { announce } from '../core/announce.ts'
import { messageOf } from '../core/failures.ts'
import { readSetting } from '../core/release.ts'
import { dropSpeechCredential, fetchAliyunNlsCredential } from './speechCredential.ts'
import { ALIYUN_NLS_SAMPLE_RATE, createTranscriber, readSpeechFailure, SpeechRefusal } from './speechService.ts'
import type { SpeechNotice, Transcriber } from './speechService.ts'

// The page sends the sound, the host alone talks to the speech service, and what was understood goes back as events.

type SpeechSession = {
  id: string
  /** Missing while the credential is on its way. */
  transcriber?: Transcriber
  closing: boolean
  /** Sentences by their number. */
  finalSegments: Map<number, string>
  /** For a sentence that comes without one. */
  nextSegmentIndex: number
  forgetPage: () => void
}

const voiceAsrSessions = new Map<string, SpeechSession>()

/** Ends a session at once, whatever it was doing. */
function dropSession(session: SpeechSession): void {
  if (voiceAsrSessions.get(session.id) === session) voiceAsrSessions.delete(session.id)
  session.forgetPage()
  session.transcriber?.shutdown()
}

export const shutDownVoiceAsrSessions = (): void => {
  for (const session of voiceAsrSessions.values()) dropSession(session)
}

// ---- what the service says

type EventFields = VoiceAsrEvent extends infer Event
  ? Event extends VoiceAsrEvent
    ? Omit<Event, 'sessionId' | 'mode'>
    : never
  : never
const tellPage = ({ id }: SpeechSession, event: EventFields) =>
  announce('onVoiceAsrEvent', { sessionId: id, mode: 'dictation', ...event } as VoiceAsrEvent)

function readSentence(message: UnknownRecord): { text: string; index: number } {
  const payload = readRecord(message.payload)
  return {
    text: readText(payload.result ?? payload.text ?? message.result ?? message.text),
    index: readNumber(payload.index ?? message.index),
  }
}

function rememberVoiceFinalSegment(session: SpeechSession, { text, index }: { text: string; index: number }): void {
  if (text) session.finalSegments.set(index > 0 ? index : session.nextSegmentIndex++, text)
}

function hearNotice(session: SpeechSession, notice: SpeechNotice, payload: UnknownRecord): void {
  if (notice === 'closed') return tellPage(session, { type: 'closed' })
  if (notice === 'TranscriptionStarted') return tellPage(session, { type: 'started', payload })
  if (notice === 'TaskFailed') return tellPage(session, { type: 'error', error: readSpeechFailure(payload), payload })
  const sentence = readSentence(payload)
  if (notice === 'TranscriptionResultChanged') return tellPage(session, { type: 'partial', ...sentence, payload })
  rememberVoiceFinalSegment(session, sentence)
  tellPage(session, { type: notice === 'SentenceEnd' ? 'final' : 'completed', ...sentence, payload })
}

function getVoiceSessionTranscript({ finalSegments }: SpeechSession): string {
  const sentences = [...finalSegments].sort(([a], [b]) => a - b).map(([, text]) => text)
  return normalizeDocumentText(sentences.join('\n'))
}

// ---- what the page asks

function speechAddress(): string {
  const address = readSetting('ALIYUN_NLS_URL') || ALIYUN_NLS_URL
  if (!isAddressSet(address)) throw new Error('语音识别服务尚未配置，暂时无法使用语音输入')
  return address
}

/** A pass can end before its time. One that is refused is fetched anew, once; only the second refusal is news. */
async function openLine(session: SpeechSession, request: VoiceAsrStartRequest, isSecond = false): Promise<void> {
  const credential = await fetchAliyunNlsCredential(request)
  if (session.closing || voiceAsrSessions.get(session.id) !== session) throw new Error('语音识别已停止')
  let isOpen = isSecond
  session.transcriber = createTranscriber(speechAddress(), credential, (notice, message) => {
    isOpen ||= notice === 'TranscriptionStarted'
    if (isOpen) hearNotice(session, notice, message)
  })
  try {
    await session.transcriber.start()
  } catch (error) {
    if (!(error instanceof SpeechRefusal)) throw error
    dropSpeechCredential(credential)
    if (isSecond) throw error
    session.transcriber.shutdown()
    await openLine(session, request, true)
  }
}

/** A session ends with its page: nobody else could stop it. */
export async function startVoiceAsrSession(page: AskingPage, request: VoiceAsrStartRequest) {
  const id = readText(request.sessionId || randomUUID())
  if (!id) throw new Error('语音识别会话标识不能为空')
  if (voiceAsrSessions.has(id)) throw new Error('语音识别会话已存在')
  const session: SpeechSession = {
    id,
    closing: false,
    finalSegments: new Map(),
    nextSegmentIndex: 1,
    forgetPage: () => {},
  }
  voiceAsrSessions.set(id, session)
  session.forgetPage = page.onGone(() => dropSession(session))
  try {
    await openLine(session, request)
  } catch (error) {
    dropSession(session)
    throw error
  }
  return { sessionId: id, mode: 'dictation' as const, sampleRate: ALIYUN_NLS_SAMPLE_RATE }
}

function readSound({ audio, audioBase64 }: { audio?: unknown; audioBase64?: unknown }): Uint8Array {
  const sound = audio ?? audioBase64
  return typeof sound === 'string' ? Buffer.from(sound, 'base64') : readBytes(sound)
}

export function forwardVoiceAudio(chunk: { sessionId: string; audio?: unknown; audioBase64?: unknown }): void {
  const session = voiceAsrSessions.get(readText(chunk?.sessionId))
  if (!session?.transcriber || session.closing) return
  const audio = readSound(chunk)
  if (audio.length === 0) return
  const error = '语音数据发送失败'
  try {
    if (!session.transcriber.sendAudio(audio)) tellPage(session, { type: 'error', error })
  } catch (failure) {
    tellPage(session, { type: 'error', error: messageOf(failure, error) })
  }
}

/** Answers the longer of two transcripts: the page's, or the service's with its last results. Without these it may lack what was said last. */
export async function stopVoiceAsrSession(request: { sessionId: string; transcript?: string }) {
  const sessionId = readText(request.sessionId)
  const session = voiceAsrSessions.get(sessionId)
  if (!session) return { sessionId, alreadyStopped: true }
  let transcript = normalizeDocumentText(readText(request.transcript) || getVoiceSessionTranscript(session))
  session.closing = true
  let isCut = false
  try {
    await session.transcriber?.close()
    const heard = getVoiceSessionTranscript(session)
    if (heard.length > transcript.length) transcript = heard
  } catch {
    isCut = true
  } finally {
    dropSession(session)
  }
  return { sessionId, transcript, ...(isCut && { isCut }) }
}
