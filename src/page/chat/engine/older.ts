/** Paging back: first through the current session, then through those before it. */
import { ref } from 'vue'
import { isConversationHistoryAnchor } from '#shared/chat/anchors.ts'
import { localizeRuntimeMessage } from '../../gateway/localize.ts'
import { describeFailure } from '../../look/toast.ts'
import type { EngineContext } from './context.ts'
import { readArchivePage, readCurrentPage } from './hostHistory.ts'
import { joinStretches, takeBefore } from './lists.ts'
import type { Conversation, Messages, SessionMeta } from './types.ts'

/** Pages of nothing but tool calls show as one card, so one request may read several. */
const AGENT_CHAT_VISIBLE_HISTORY_SEARCH_PAGE_LIMIT = 12

interface Found {
  meta: Partial<SessionMeta>
  messages: Messages
  archivedMessages: Messages
}

async function readUntilAnchor(base: Conversation, isStillWanted: () => boolean): Promise<Found | undefined> {
  const { agentId } = base
  let { currentNextCursor, hasMoreCurrent, nextCursor, hasMore } = base
  let messages: Messages = []
  let archivedMessages: Messages = []
  for (
    let page = 0;
    page < AGENT_CHAT_VISIBLE_HISTORY_SEARCH_PAGE_LIMIT && (currentNextCursor || nextCursor);
    page += 1
  ) {
    if (currentNextCursor) {
      const cursor = currentNextCursor
      const read = await readCurrentPage(agentId, { cursor, needsAnchor: true }, '读取更早消息失败')
      if (!isStillWanted()) return undefined
      const older = takeBefore(read.messages, base.messages) ?? read.messages
      messages = joinStretches(older, messages)
      ;({ currentNextCursor, hasMoreCurrent } = read.meta)
      if (!nextCursor) ({ nextCursor, hasMore } = read.meta)
      if (older.some(isConversationHistoryAnchor)) break
      if (currentNextCursor === cursor) {
        // It leads nowhere: the archives are still there.
        ;[currentNextCursor, hasMoreCurrent] = ['', false]
        break
      }
    } else {
      const cursor = nextCursor
      const read = await readArchivePage(agentId, { cursor, needsAnchor: true })
      if (!isStillWanted()) return undefined
      archivedMessages = joinStretches(read.messages, archivedMessages)
      ;({ nextCursor, hasMore } = read.meta)
      if (read.hasAnchor) break
      if (nextCursor === cursor && read.messages.length === 0) {
        ;[nextCursor, hasMore] = ['', false]
        break
      }
    }
  }
  return { meta: { currentNextCursor, hasMoreCurrent, nextCursor, hasMore }, messages, archivedMessages }
}

export function createOlder(context: EngineContext, isLoading: () => boolean) {
  const {
    activeAgent,
    conversations: { of, tell },
  } = context
  const loadingOlderAgentChat = ref(false)
  /** Whose request waits for the chat to be loaded. */
  let waitingAgentId = ''
  let reading = 0

  async function loadOlderActiveAgentChat(): Promise<boolean> {
    const agentId = activeAgent.activeAgentId.value
    if (!agentId) return false
    if (isLoading()) {
      waitingAgentId = agentId
      loadingOlderAgentChat.value = true
      return true
    }
    const base = of(agentId)
    if (loadingOlderAgentChat.value || (!base.currentNextCursor && !base.nextCursor)) return false
    loadingOlderAgentChat.value = true
    const mine = ++reading
    const isStillWanted = () => mine === reading && context.isOpen(agentId)
    const list = context.list()
    const metrics = list?.captureScrollMetrics() ?? null
    try {
      const found = await readUntilAnchor(base, isStillWanted)
      if (!found || !tell(agentId, { kind: 'older', at: Date.now(), base, ...found })) return false
      loadingOlderAgentChat.value = false
      await list
        ?.restoreAfterPrepend(metrics)
        .catch((error: unknown) => console.warn('[quelvar] the list lost its place:', error))
      return true
    } catch (error) {
      if (isStillWanted()) context.notify.error(localizeRuntimeMessage(describeFailure(error, '读取历史会话失败')))
      return false
    } finally {
      if (mine === reading) loadingOlderAgentChat.value = false
    }
  }

  return {
    loadingOlderAgentChat,
    loadOlderActiveAgentChat,
    /** The chat is loaded: what was asked for meanwhile goes on. */
    resume(): void {
      if (!waitingAgentId || isLoading()) return
      const isWanted = context.isOpen(waitingAgentId)
      waitingAgentId = ''
      loadingOlderAgentChat.value = false
      if (isWanted) void loadOlderActiveAgentChat()
    },
    /** The user goes to another agent. */
    cancel(): void {
      reading += 1
      waitingAgentId = ''
      loadingOlderAgentChat.value = false
    },
  }
}
