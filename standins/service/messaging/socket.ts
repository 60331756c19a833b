/*
 * Runs the messaging WebSocket: it checks logins, keeps the open sockets of each user and turns
 * incoming frames into snapshots or stored messages. openMessaging installs world.send,
 * world.replay and world.cutSockets, through which the chat and notice code and the script route
 * reach clients. upgrade admits a socket and hands its frames to receive; a delivered message
 * comes back to its sender through world.send, not as a direct reply.
 */
import type { IncomingMessage } from 'node:http'
import type { Duplex } from 'node:stream'
import { WebSocketServer, type WebSocket } from 'ws'
import { userOfToken, users, type User } from '../account/users.ts'
import { fromJson, toJson } from '../core/json.ts'
import { route, text, type Fields, type Route } from '../core/router.ts'
import { withoutSecrets } from '../core/script.ts'
import type { World } from '../core/world.ts'
import { deliverMessage, friendsOf, waitingMessages } from './chat.ts'

const LOGIN = 6
const MESSAGE = 11
/**
 * A client's request for its friends and unread messages, answered with USERS and then STORED.
 */
const SNAPSHOT = 17
const USERS = 18
const STORED = 20
const ACCEPTED = 10007
const REFUSED = 10008

/** Text, picture, video, file. All other types are the service's own. */
const PEOPLE_SEND = new Set(['0', '1', '2', '4'])
/**
 * How many of the latest frames, over all users together, replay can send again.
 */
const SENT_LIMIT = 50

/** What tells a sender that the message has arrived. */
function isOwnCopy(userId: number, { data }: Fields): boolean {
  const { from, content } = data as Fields
  return from === String(userId) || (content as Fields | undefined)?.eventType === 'MESSAGE_PERSISTED'
}

const ANSWER_AFTER_MS = 1500
/**
 * In bytes; ws closes a connection that sends a larger message.
 */
const LONGEST_MESSAGE = 256 * 1024

export const socketScript: Route[] = [
  route('POST /socket', ({ world, body }) => {
    // Only real booleans count, so a switch left out of the body keeps its state.
    for (const name of ['refuse', 'holdAcks'] as const)
      if (typeof body[name] === 'boolean') world.script.socket[name] = body[name]
    if (body.cut === true) world.cutSockets()
    if (body.replay === true) world.replay()
  }),
]

/** The messaging socket, "/ws/?username=…&password=…&token=…". */
export function openMessaging(world: World, password: string) {
  const server = new WebSocketServer({ noServer: true, maxPayload: LONGEST_MESSAGE })
  // One user may have several windows open, hence a set of sockets.
  const open = new Map<number, Set<WebSocket>>()
  const timers = new Set<NodeJS.Timeout>()
  const sent: { userId: number; frame: Fields }[] = []

  world.send = (userId, frame) => {
    // Held frames return before they are recorded, so a later replay does not bring them either.
    // The recipient still gets the message.
    if (world.script.socket.holdAcks && isOwnCopy(userId, frame)) return false
    const sockets = open.get(userId)
    for (const socket of sockets ?? []) socket.send(toJson(frame))
    // Recorded even when nobody is connected; replay can then reach a client that has connected
    // since.
    sent.push({ userId, frame })
    if (sent.length > SENT_LIMIT) sent.shift()
    return Boolean(sockets?.size)
  }
  world.replay = () => {
    for (const { userId, frame } of sent) for (const socket of open.get(userId) ?? []) socket.send(toJson(frame))
  }
  world.cutSockets = () => {
    for (const socket of server.clients) socket.terminate()
  }

  /** Residents of this world answer, so that a conversation can be tried alone. */
  function answerAs(resident: User, to: number): void {
    // The answer goes straight to deliverMessage and not through receive, so two residents cannot
    // set each other off. Friendship is tested again when the timer fires: if it was deleted
    // meanwhile, nothing is sent.
    const timer = setTimeout(() => {
      timers.delete(timer)
      const line = `我是演示用户${resident.nickname}，消息已经收到。`
      deliverMessage(world, {
        from: resident.id,
        to,
        msgType: '0',
        content: JSON.stringify({ text: line, mentions: [], mentionAll: false }),
        clientMsgTime: Date.now(),
      })
    }, ANSWER_AFTER_MS)
    timers.add(timer)
  }

  function receive(user: User, socket: WebSocket, frame: Fields): void {
    const send = (fields: Fields) => socket.send(toJson(fields))
    // Recorded before any check, so scripts also see frames that are ignored or refused below.
    world.script.frames.push({ at: Date.now(), userId: user.id, frame: withoutSecrets(frame) as Fields })
    if (frame.cmd === SNAPSHOT) {
      const list = friendsOf(world, user.id).map((friend) => ({
        userId: String(friend.id),
        nick: friend.nickname,
        avatar: friend.avatar,
      }))
      send({ command: USERS, code: 10005, data: { groups: [{ groupId: 'friends', users: list }] } })
      return send({ command: STORED, code: 10016, data: { friends: waitingMessages(world, user.id), groups: {} } })
    }
    if (frame.cmd !== MESSAGE || text(frame.chatType) === '1') return
    const to = users(world).get(text(frame.to))
    // Falsy for an unknown recipient, a type people may not send, or a missing friendship; all
    // three get the same 10001 reply. An empty type counts as '0'.
    const kept =
      to &&
      PEOPLE_SEND.has(text(frame.msgType) || '0') &&
      deliverMessage(world, {
        from: user.id,
        to: to.id,
        msgType: text(frame.msgType) || '0',
        clientMsgTime: Number(frame.createTime) || Date.now(),
        content: typeof frame.content === 'string' ? frame.content : toJson(frame.content ?? ''),
      })
    if (!kept) return send({ command: MESSAGE, code: 10001, msg: '对方还不是你的好友，消息未送达' })
    if (to.resident) answerAs(to, user.id)
  }

  return {
    upgrade(request: IncomingMessage, stream: Duplex, head: Buffer): void {
      const query = new URL(request.url ?? '/', 'ws://service').searchParams
      server.handleUpgrade(request, stream, head, (socket) => {
        // The login is judged after the handshake, so a refused client can still be sent a frame
        // with the reason and the close code 4401.
        const user = userOfToken(world, text(query.get('token')))
        // An 'error' event without a listener would be thrown and could end the process.
        socket.on('error', () => socket.terminate())
        if (
          world.script.socket.refuse ||
          !user ||
          String(user.id) !== query.get('username') ||
          query.get('password') !== password
        ) {
          socket.send(toJson({ command: LOGIN, code: REFUSED, msg: '登录已失效，请重新登录' }))
          return socket.close(4401, 'login refused')
        }
        const sockets = open.get(user.id) ?? new Set()
        open.set(user.id, sockets.add(socket))
        // The emptied set stays in the map and is used again at the next login, so this handler
        // and world.send keep working on the same set.
        socket.on('close', () => sockets.delete(socket))
        socket.on('message', (data) => {
          // A malformed frame is logged and the connection stays open.
          try {
            const frame = fromJson(String(data))
            if (frame && typeof frame === 'object') receive(user, socket, frame as Fields)
          } catch (error) {
            world.log(`messaging: ${String(error)}`)
          }
        })
        socket.send(
          toJson({
            command: LOGIN,
            code: ACCEPTED,
            msg: '登录成功',
            data: { userId: String(user.id), nick: user.nickname },
          }),
        )
      })
    },
    close(): void {
      // Pending answers are cancelled first, so that none is delivered after closing.
      for (const timer of timers) clearTimeout(timer)
      for (const socket of server.clients) socket.terminate()
      server.close()
    },
  }
}
