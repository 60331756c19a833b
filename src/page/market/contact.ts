import { useRouter } from 'vue-router'
import { readFirstText, readText } from '#shared/values.ts'
import { noteSession, useAct } from '../look/act.ts'
import { toast } from '../look/toast.ts'
import { addImFriendByPhoneNoWrap, searchImFriendByPhone } from '../service/friends.ts'
import { leaveErrand } from '../session/errands.ts'

export interface Contact {
  phone: unknown
  name?: unknown
  avatar?: unknown
}

/**
 * Leads to the chat with somebody whose phone number a record of the market names: `contact.start({ phone, name })`, true when
 * the chat opens. `missing` is said where the record has no number. Call it in `setup`: what asked may be gone before the answer comes.
 */
export function useContact(missing: string) {
  const router = useRouter()
  const reaching = useAct('添加好友失败', async ({ phone, name, avatar }: Contact) => {
    const number = readText(phone)
    const isSameUser = noteSession()
    const found = await searchImFriendByPhone(number)
    if (!found) throw new Error('未找到该用户')
    // Refused for whoever is a friend already: their chat opens all the same.
    await addImFriendByPhoneNoWrap(number)
    if (!isSameUser()) return
    leaveErrand({
      to: 'im',
      friendPhone: number,
      friendUserId: readText(found.userId),
      friendName: readFirstText(found.nickname, name),
      friendAvatar: readFirstText(found.avatar, avatar),
      scrollToBottom: true,
    })
    await router.push({ name: 'IM' })
  })
  return {
    get isRunning() {
      return reaching.isRunning
    },
    async start(person: Contact): Promise<boolean> {
      if (readText(person.phone)) return reaching.start(person)
      toast.warning(missing)
      return false
    },
  }
}
