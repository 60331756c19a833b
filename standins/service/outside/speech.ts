import { randomUUID } from 'node:crypto'
import type { IncomingMessage } from 'node:http'
import type { Duplex } from 'node:stream'
import { WebSocketServer, type WebSocket } from 'ws'
import { secret } from '../account/users.ts'
import { route, type Fields, type Route } from '../core/router.ts'
import type { World } from '../core/world.ts'

const LIFETIME_S = 3600
const APP_KEY = 'quelvar-local-speech'
const BYTES_PER_SECOND = 32_000

/** It hears how long somebody speaks, not what: these lines come in turn. */
const LINES = ['这是本机演示的语音识别结果。', '真正的识别需要接入语音服务。', '你可以继续说话，文字会接着出现。']
const SECONDS_PER_LINE = 3

const tokens = new WeakMap<World, Map<string, number>>()

const tokensOf = (world: World): Map<string, number> => {
  const known = tokens.get(world) ?? new Map<string, number>()
  tokens.set(world, known)
  return known
}

export const speechRoutes: Route[] = [
  route('GET /api/aliyun/nls/token', ({ world }) => {
    const token = secret()
    const expireTime = Math.floor(Date.now() / 1000) + LIFETIME_S
    tokensOf(world).set(token, expireTime)
    return { token, appKey: APP_KEY, expireTime }
  }),
]

interface Header {
  name: string
  task_id: string
  appkey: string
}

/** Whoever finds the port can send anything; that must not end the service. */
function readHeader(frame: string): Header | undefined {
  try {
    return (JSON.parse(frame) as { header?: Header } | null)?.header
  } catch {
    return undefined
  }
}

function listen(socket: WebSocket, allowed: boolean): void {
  let taskId = ''
  let bytes = 0
  let line = 0
  let shown = 0
  const send = (name: string, payload: Fields = {}, status = 20_000_000, statusText = 'Gateway:SUCCESS:Success.') =>
    socket.send(
      JSON.stringify({
        header: {
          namespace: 'SpeechTranscriber',
          name,
          status,
          status_text: statusText,
          status_message: statusText,
          task_id: taskId,
          message_id: randomUUID().replaceAll('-', ''),
        },
        payload,
      }),
    )
  const finishLine = () => {
    if (!shown) return
    send('SentenceEnd', {
      index: line + 1,
      time: Math.round((bytes / BYTES_PER_SECOND) * 1000),
      result: LINES[line % LINES.length]!.slice(0, shown),
      confidence: 1,
    })
    line++
    shown = 0
  }

  function hear(audio: Buffer): void {
    // Silence is all zeros, or nearly.
    let loud = 0
    for (let place = 0; place + 1 < audio.length; place += 32) loud = Math.max(loud, Math.abs(audio.readInt16LE(place)))
    if (loud < 150) return
    bytes += audio.length
    const text = LINES[line % LINES.length]!
    const seconds = bytes / BYTES_PER_SECOND - line * SECONDS_PER_LINE
    const length = Math.min(text.length, Math.ceil((seconds / SECONDS_PER_LINE) * text.length))
    if (length > shown) {
      if (!shown) send('SentenceBegin', { index: line + 1 })
      shown = length
      send('TranscriptionResultChanged', { index: line + 1, result: text.slice(0, shown) })
    }
    if (seconds >= SECONDS_PER_LINE) finishLine()
  }

  socket.on('error', () => socket.terminate())
  socket.on('message', (data, binary) => {
    if (binary) return taskId ? hear(data as Buffer) : undefined
    const header = readHeader(String(data))
    if (!header) return socket.close(1007, 'frames are JSON')
    if (header.name === 'StartTranscription') {
      taskId = header.task_id
      if (!allowed || header.appkey !== APP_KEY) {
        send('TaskFailed', {}, 40_000_001, 'Gateway:ACCESS_DENIED:The token is invalid!')
        return socket.close()
      }
      return send('TranscriptionStarted', { session_id: randomUUID() })
    }
    if (header.name === 'StopTranscription') {
      finishLine()
      send('TranscriptionCompleted')
    }
  })
}

/** Real-time transcription at "/ws/v1", in the frames of the speech service. */
export function openSpeech(world: World) {
  const server = new WebSocketServer({ noServer: true, maxPayload: 1024 * 1024 })
  return {
    upgrade(request: IncomingMessage, stream: Duplex, head: Buffer): void {
      const query = new URL(request.url ?? '/', 'ws://service').searchParams
      const token = String(request.headers['x-nls-token'] ?? query.get('token') ?? '')
      const allowed = (tokensOf(world).get(token) ?? 0) > Date.now() / 1000
      server.handleUpgrade(request, stream, head, (socket) => listen(socket, allowed))
    },
    close(): void {
      for (const socket of server.clients) socket.terminate()
      server.close()
    },
  }
}
