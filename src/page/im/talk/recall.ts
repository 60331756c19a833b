import { readFirstText, readNumber, type UnknownRecord } from '#shared/values.ts'
import { attempt } from '../../look/act.ts'
import { askToConfirm } from '../../look/confirm.ts'
import { RequestError } from '../../service/envelope.ts'
import { recallImChatMessage } from '../../service/friends.ts'
import type { Conversation } from './conversations.ts'
import { ONE_TO_ONE } from './history.ts'
import type { ImMessage } from './messages.ts'

const IM_MESSAGE_ID_ACK_WAIT_MS = 3_000
const IM_MESSAGE_ID_ACK_POLL_MS = 50
const IM_MESSAGE_RECALL_RETRY_DELAY_MS = 1_000
const NOT_STORED_YET = 404

const pause = (milliseconds: number) =>
  new Promise((resolve) => {
    setTimeout(resolve, milliseconds)
  })

/** A message that has just gone out gets its number in a moment. */
async function waitForServerMessageId(read: () => ImMessage): Promise<void> {
  const until = performance.now() + IM_MESSAGE_ID_ACK_WAIT_MS
  while (!read().serverMessageId && performance.now() < until) await pause(IM_MESSAGE_ID_ACK_POLL_MS)
}

/** The service's own refusal; an address that is not there is another matter. */
const isNotStoredYet = (error: unknown) =>
  error instanceof RequestError && error.status === undefined && readNumber(error.code) === NOT_STORED_YET

/** Takes back a message of the user's own. `apply` marks it as the service's event would. */
export async function recallMessage(
  conversation: Conversation,
  message: ImMessage,
  currentUserId: string,
  apply: (event: UnknownRecord) => void,
): Promise<void> {
  const [{ peerUserId }, { clientMsgTime, msgType }] = [conversation, message]
  if (!(await askToConfirm({ title: '提示', text: '确认撤回这条消息吗？', confirmText: '确认撤回' }))) return
  const read = () => conversation.messages.find((each) => each.id === message.id) ?? message
  await attempt('撤回消息失败', async () => {
    const recall = () =>
      recallImChatMessage({
        chatType: ONE_TO_ONE,
        messageId: read().serverMessageId,
        clientMsgTime,
        msgType,
        peerUserId,
      })
    await waitForServerMessageId(read)
    const answer = await recall().catch(async (error: unknown) => {
      if (!isNotStoredYet(error)) throw error
      await pause(IM_MESSAGE_RECALL_RETRY_DELAY_MS)
      return recall()
    })
    apply({
      clientMsgTime,
      ...answer,
      messageId: readFirstText(read().serverMessageId, answer.messageId),
      fromUserId: currentUserId,
      toUserId: peerUserId,
    })
    return '消息已撤回'
  })
}
