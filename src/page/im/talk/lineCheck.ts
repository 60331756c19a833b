import { watch } from 'vue'
import { singleFlight } from '#shared/async.ts'
import { useUserStore } from '../../session/user.ts'
import { IM_COMMAND, useImSocketStore } from '../socket.ts'

const HEARD_WITHIN_MS = 5_000
const ANSWERED_WITHIN_MS = 10_000

/**
 * Routers and offices drop a quiet line without a word to either side: it looks open, and brings nothing any more. So whenever the
 * service must have something to say, and nothing is heard, it is asked, and a line without an answer is made anew.
 */
export function useLineCheck({ currentUserId, isLive }: { currentUserId: () => string; isLive: () => boolean }) {
  const socket = useImSocketStore()
  const user = useUserStore()
  let heardAt = 0
  const isSilentFor = async (milliseconds: number) => {
    const since = performance.now()
    await new Promise((resolve) => {
      setTimeout(resolve, milliseconds)
    })
    return isLive() && socket.authenticated && heardAt < since
  }
  const expectWord = singleFlight(async () => {
    if (!(await isSilentFor(HEARD_WITHIN_MS))) return
    socket.send({ cmd: IM_COMMAND.askSnapshot, type: '0', userId: currentUserId() })
    if (await isSilentFor(ANSWERED_WITHIN_MS)) socket.reconnectNow()
  })
  // Somebody has written: the service counts it, whether the line has brought it or not.
  watch(
    () => user.imSingleUnreadCount,
    (now, before) => {
      if (now > before) void expectWord()
    },
  )
  return {
    noteHeard(): void {
      heardAt = performance.now()
    },
    expectWord,
  }
}
