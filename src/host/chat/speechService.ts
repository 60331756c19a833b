import { randomUUID } from 'node:crypto'
import https from 'node:https'
import WebSocket from 'ws'
import { isRecord, readFirstText, readRecord, readText } from '#shared/values.ts'
import type { UnknownRecord } from '#shared/values.ts'
import type { SpeechCredential } from './speechCredential.ts'

/** How the speech service streams a transcription: commands and notices are JSON texts, the sound goes as it is. */

export const ALIYUN_NLS_SAMPLE_RATE = 16_000
const START_PARAMETERS = {
  format: 'pcm',
  sample_rate: ALIYUN_NLS_SAMPLE_RATE,
  enable_intermediate_result: true,
  enable_punctuation_prediction: true,
  enable_inverse_text_normalization: true,
}
const START_TIMEOUT_MS = 10_000
/** For the last results. */
const CLOSE_TIMEOUT_MS = 10_000
/** Without sound for a while, something on the way would take the line for dead. */
const PING_INTERVAL_MS = 6000
const MOST_UNANSWERED_PINGS = 2
/** Half a minute of speech: a line that takes no more by then has stalled. */
const MOST_WAITING_BYTES = 1024 * 1024
const MOST_NOTICE_BYTES = 1024 * 1024

/** The service answered, and wants none of this. */
export class SpeechRefusal extends Error {}

const NOTICES = [
  'TranscriptionStarted',
  'TranscriptionResultChanged',
  'SentenceEnd',
  'TranscriptionCompleted',
  'TaskFailed',
] as const
export type SpeechNotice = (typeof NOTICES)[number] | 'closed'
export type SpeechListener = (notice: SpeechNotice, message: UnknownRecord) => void

export type Transcriber = {
  /** Ready for sound once it resolves. */
  start(): Promise<void>
  /** False when the line does not take it. */
  sendAudio(audio: Uint8Array): boolean
  /** Waits for the last results. */
  close(): Promise<void>
  shutdown(): void
}

function readSpeechMessage(text: string): UnknownRecord {
  try {
    const message: unknown = JSON.parse(text)
    if (isRecord(message)) return message
  } catch {
    // Falls through: the service, or something before it, speaks plain text.
  }
  return text ? { raw: text } : {}
}

export const readSpeechFailure = (message: UnknownRecord): string =>
  readFirstText(readRecord(message.header).status_message, message.message, message.raw) || '语音识别失败'

export function createTranscriber(
  address: string,
  { token, appKey }: SpeechCredential,
  listener: SpeechListener,
): Transcriber {
  const socket = new WebSocket(address, {
    headers: { 'X-NLS-Token': token },
    handshakeTimeout: START_TIMEOUT_MS,
    // An office's proxy is known there.
    ...(address.startsWith('wss:') && { agent: https.globalAgent }),
    maxPayload: MOST_NOTICE_BYTES,
    perMessageDeflate: false,
  })
  const taskId = randomUUID().replaceAll('-', '')
  const started = Promise.withResolvers<void>()
  const completed = Promise.withResolvers<void>()
  // Nobody may be waiting for either when it fails.
  started.promise.catch(() => {})
  completed.promise.catch(() => {})
  const fail = (error: Error) => {
    started.reject(error)
    completed.reject(error)
  }
  const command = (name: string, payload?: object) =>
    socket.send(
      JSON.stringify({
        header: {
          message_id: randomUUID().replaceAll('-', ''),
          task_id: taskId,
          namespace: 'SpeechTranscriber',
          name,
          appkey: appKey,
        },
        payload,
      }),
    )
  let unansweredPings = 0
  const noteAnswer = () => {
    unansweredPings = 0
  }
  const ping = setInterval(() => {
    if (socket.readyState !== WebSocket.OPEN) return
    if (unansweredPings++ < MOST_UNANSWERED_PINGS) return socket.ping()
    // Whoever went on speaking would be heard by nobody.
    listener('TaskFailed', { message: '网络已断开，录音已停止。已识别的文字还在，请检查网络后接着说' })
    socket.terminate()
  }, PING_INTERVAL_MS)

  socket.on('open', () => command('StartTranscription', START_PARAMETERS))
  socket.on('unexpected-response', (_request, { statusCode }) => {
    fail(new SpeechRefusal(`语音识别服务拒绝了连接（HTTP ${statusCode}）`))
    socket.terminate()
  })
  socket.on('error', (cause) => fail(new Error('无法连接语音识别服务，请检查网络后重试', { cause })))
  socket.on('close', () => {
    clearInterval(ping)
    fail(new Error('语音识别连接已断开'))
    listener('closed', {})
  })
  socket.on('pong', noteAnswer)
  socket.on('message', (data) => {
    noteAnswer()
    const message = readSpeechMessage(String(data))
    const name = readText(readRecord(message.header).name)
    if (name === 'TranscriptionStarted') started.resolve()
    if (name === 'TranscriptionCompleted') completed.resolve()
    if (name === 'TaskFailed' || message.raw !== undefined) fail(new SpeechRefusal(readSpeechFailure(message)))
    const notice = message.raw === undefined ? NOTICES.find((known) => known === name) : 'TaskFailed'
    if (notice) listener(notice, message)
  })

  const within = async (step: Promise<void>, timeoutMs: number, text: string) => {
    const timer = setTimeout(() => fail(new Error(text)), timeoutMs)
    try {
      await step
    } finally {
      clearTimeout(timer)
    }
  }
  return {
    start: () => within(started.promise, START_TIMEOUT_MS, '语音识别服务没有响应，请稍后重试'),
    sendAudio(audio) {
      if (socket.readyState !== WebSocket.OPEN || socket.bufferedAmount > MOST_WAITING_BYTES) return false
      socket.send(audio)
      return true
    },
    async close() {
      if (socket.readyState !== WebSocket.OPEN) throw new Error('语音识别连接已断开')
      command('StopTranscription')
      await within(completed.promise, CLOSE_TIMEOUT_MS, '语音识别结果未及时返回')
      socket.close()
    },
    shutdown: () => socket.terminate(),
  }
}
