import { computed, onActivated, onScopeDispose, ref, shallowRef, watch } from 'vue'
import { useRoute } from 'vue-router'
import { readText } from '#shared/values.ts'
import { attempt, noteSession } from '../../look/act.ts'
import { askToConfirm } from '../../look/confirm.ts'
import { listen } from '../../look/listen.ts'
import { createSlice } from '../../look/slice.ts'
import { useStepBack } from '../../look/stepBack.ts'
import { toast } from '../../look/toast.ts'
import { deleteImFriend, fetchImFriendList } from '../../service/friends.ts'
import { onErrand, takeErrand, type Errand } from '../../session/errands.ts'
import { navigationSlice } from '../../session/slices.ts'
import { useUserStore } from '../../session/user.ts'
import { useNoticePanel } from '../notices/useNoticePanel.ts'
import { IM_COMMAND, useImSocketStore } from '../socket.ts'
import { useConversations, type Conversation } from './conversations.ts'
import { useDownloads } from './downloads.ts'
import { createHistory } from './history.ts'
import type { ImMessage } from './messages.ts'
import { createRealtime } from './realtime.ts'
import { recallMessage } from './recall.ts'
import { useSending } from './sending.ts'
import { useUnconfirmed } from './unconfirmed.ts'

const ACTION_WINDOW_TICK_MS = 1_000
/** Messages that come one after another are marked together. */
const BURST_MS = 500

/** The contacts page: one state, and the modules that change it. It lives on while the user is elsewhere in the workbench. */
export function useIm() {
  const route = useRoute()
  const user = useUserStore()
  const socket = useImSocketStore()
  const { imConversationUnreadTotal, isPlaceCovered } = navigationSlice.use()
  const isSameUser = noteSession()
  let isGone = false
  const isLive = () => !isGone && isSameUser()
  const currentUserId = () => String(user.userId).trim()

  const imPageActive = computed(() => route.name === 'IM')
  const panel = useNoticePanel(isLive)
  const conversations = useConversations({ currentUserId, isLive })
  const { friendConversations, activeConversation, activeConversationId, searchKeyword, list, markConversationRead } =
    conversations
  const history = createHistory({ currentUserId, isLive })
  /** The user is being led to somebody: whoever stands first in the list is not meant. */
  const errand = shallowRef<Errand<'im'>>()
  const isOnErrand = computed(() => errand.value !== undefined)
  /** Put away, or behind another program's. */
  const isWindowHidden = ref(document.hidden)
  listen(document, 'visibilitychange', () => {
    isWindowHidden.value = document.hidden
  })
  /** Before the user's eyes: only this one counts as read. */
  const shownConversation = computed(() =>
    imPageActive.value && !isWindowHidden.value && !isPlaceCovered.value && !panel.isOpen.value && !isOnErrand.value
      ? activeConversation.value
      : undefined,
  )
  const realtime = createRealtime(conversations, { currentUserId, isLive })
  const unconfirmed = useUnconfirmed({
    conversations,
    history,
    currentUserId,
    isLive,
    send: (conversation, message) => sending.sendOnceMore(conversation, message),
  })
  const sending = useSending({
    conversations,
    currentUserId,
    isLive,
    appendMessages: realtime.appendMessages,
    noteSent: unconfirmed.noteSent,
  })
  /** A recalled message takes the place of whatever is being written by now. */
  const rewriting = useStepBack(sending.readForm, () => shownConversation.value !== undefined)

  /** What may be recalled or written anew goes by this clock. */
  const actionWindowNowTs = ref(Date.now())
  const ticker = setInterval(() => {
    if (imPageActive.value) actionWindowNowTs.value = Date.now()
  }, ACTION_WINDOW_TICK_MS)
  // Over midnight "21:10" has become 昨天.
  watch(() => new Date(actionWindowNowTs.value).toDateString(), conversations.scheduleFriendListRefresh)

  /** Whoever has scrolled up does not see what is said meanwhile. */
  const isReadingBack = ref(false)
  /** Stands there as the first that fits the search, perhaps beside a namesake who is meant: it is read once the user turns to it. */
  const firstFound = shallowRef<Conversation>()
  watch(
    [shownConversation, () => shownConversation.value?.unread, isReadingBack, firstFound],
    ([conversation, unread, isAbove], [before]) => {
      if (!conversation) return
      const isOpened = conversation !== before
      if (searchKeyword.value.trim() && conversation.id !== activeConversationId.value) firstFound.value = conversation
      const isSeen = !isAbove && firstFound.value !== conversation
      if (isSeen && (isOpened || unread)) markConversationRead(conversation, isOpened ? 0 : BURST_MS)
      if (!isOpened) return
      activeConversationId.value = conversation.id
      void history.loadFirst(conversation)
    },
  )
  // Nobody told what was said while the line was down, nor whether the user's last words have arrived.
  watch(
    () => socket.authenticated,
    (isBack) => {
      if (!isBack) return
      const active = activeConversation.value
      void history.loadMissed([...new Set([...(active ? [active] : []), ...friendConversations.value])])
      conversations.scheduleFriendListRefresh()
    },
  )
  // Somebody who has parted with the user is gone from the list, and another conversation stands there.
  watch(shownConversation, (_now, before) => {
    if (before && !friendConversations.value.includes(before) && !conversations.isFriend(before.peerUserId))
      toast.info(`${before.name}已不在你的好友列表中`)
  })

  /** The user has chosen where to write, until the composer has taken the focus. */
  const wantsToWrite = ref(false)
  /** Somebody else only stands there because they are the first in the list. */
  let chosenId = ''
  function selectConversation(conversation: Conversation): void {
    // Whoever presses the name in their own conversation wants to see what is new there.
    if (conversation.unread && conversation === shownConversation.value) isReadingBack.value = false
    chosenId = conversation.id
    errand.value = undefined
    firstFound.value = undefined
    panel.close()
    activeConversationId.value = conversation.id
    wantsToWrite.value = true
    if (conversation.unread) markConversationRead(conversation)
    // Whose history could not be read gets another try with each press.
    void history.loadFirst(conversation)
  }

  // ---- what other screens leave

  async function meet(asked: Errand<'im'>): Promise<void> {
    const { friendPhone = '', friendUserId = '', friendName, friendAvatar, draftMessage = '', autoSend } = asked
    errand.value = asked
    panel.close()
    await conversations.loadFriendList()
    // The user may have turned to somebody else meanwhile.
    if (!isLive() || errand.value !== asked) return
    errand.value = undefined
    if (panel.isOpen.value) return
    const isMeant = ({ phone, peerUserId }: Conversation) =>
      (friendPhone !== '' && [phone, peerUserId].includes(friendPhone)) ||
      (friendUserId !== '' && peerUserId === friendUserId)
    let target = friendConversations.value.find(isMeant)
    if (!target && friendUserId) {
      target = conversations.ensureFriendConversation(friendUserId, friendName)
      Object.assign(target, { phone: friendPhone, avatar: friendAvatar ?? '', meta: friendName || target.meta })
    }
    if (!target) return
    // A search that hides them, also one that was begun meanwhile, would show somebody else in their place, and give them the draft.
    searchKeyword.value = ''
    selectConversation(target)
    if (target.messagesLoaded) void history.loadFirst(target, true)
    const text = draftMessage.trim()
    if (text && !(autoSend === true && sending.sendText(target, text))) sending.draftMessage.value = text
  }
  function consumePendingImTarget(): void {
    const left = imPageActive.value ? takeErrand('im') : undefined
    if (left) void meet(left)
  }
  onErrand('im', consumePendingImTarget)
  watch(imPageActive, consumePendingImTarget)

  // ---- life

  onActivated(() => {
    if (route.query.refresh) panel.activeNotice.value = undefined
    // Whoever comes here wants to see what was said.
    socket.checkLine()
    if (list.failure) void conversations.loadFriendList()
    // Whoever has looked at something else in the middle of a sentence, or of a conversation, goes on with it.
    const isTalking = sending.draftMessage.value !== '' || activeConversation.value?.id === chosenId
    if (isTalking && !panel.isOpen.value) wantsToWrite.value = true
  })
  const unsubscribe = socket.subscribe(realtime.handleImCommand)
  if (currentUserId()) socket.send({ cmd: IM_COMMAND.askSnapshot, type: '0', userId: currentUserId() })
  void conversations.loadFriendList()
  watch(
    () => list.isLoaded,
    async () => {
      const people = new Set([
        ...(await unconfirmed.bringBack()),
        ...friendConversations.value.filter(sending.hasLostFiles),
      ])
      const names = [...people].map(({ name }) => name).join('、')
      if (names && isLive()) toast.warning(`上次发给${names}的消息或文件可能没有送达，请在对话里查看`)
    },
  )

  // Until the list is there, the service's own count stands.
  watch(
    () => (list.isLoaded ? friendConversations.value.reduce((sum, { unread }) => sum + unread, 0) : undefined),
    (total) => {
      imConversationUnreadTotal.value = total
    },
    { immediate: true },
  )

  // What was read on another device, only the service's own count tells.
  watch(
    () => user.imSingleUnreadCount,
    (count) => {
      if (count < (imConversationUnreadTotal.value ?? 0)) conversations.scheduleFriendListRefresh()
    },
  )

  onScopeDispose(() => {
    isGone = true
    imConversationUnreadTotal.value = undefined
    unsubscribe()
    clearInterval(ticker)
    conversations.clearFriendListRefresh()
  })

  return {
    ...conversations,
    isOnErrand,
    panel,
    history,
    sending,
    actionWindowNowTs,
    selectConversation,
    wantsToWrite,
    isReadingBack,
    turnToConversation(): void {
      firstFound.value = undefined
    },
    demandCollapsed: ref(false),
    downloads: useDownloads(),
    sendAgain: unconfirmed.sendAgain,
    reedit({ content }: ImMessage): void {
      rewriting.write({ text: content })
      wantsToWrite.value = true
    },
    recall(conversation: Conversation, message: ImMessage): Promise<void> {
      // The question gives the focus back to where it was, and the button goes with the message.
      wantsToWrite.value = true
      return recallMessage(conversation, message, currentUserId(), realtime.handleRecalled)
    },
    /** True when they are gone. */
    deleteFriend: async (conversation: Conversation): Promise<boolean> =>
      (await askToConfirm({ title: '提示', text: '确认删除该好友吗？', confirmText: '确认删除', danger: true })) &&
      attempt('删除好友失败', async () => {
        await deleteImFriend(conversation.peerUserId).catch(async (error: unknown) => {
          // Gone all the same: the answer was lost, or it was done elsewhere.
          const friends = await fetchImFriendList().catch(() => undefined)
          if (!friends || friends.some(({ friendUserId }) => readText(friendUserId) === conversation.peerUserId))
            throw error
        })
        sending.forget(conversation)
        conversations.removeConversation(conversation)
        // Until then they still count as a friend.
        conversations.scheduleFriendListRefresh()
        return '好友已删除'
      }),
  }
}
export type Im = ReturnType<typeof useIm>
export const imSlice = createSlice<Im>('contacts page')
