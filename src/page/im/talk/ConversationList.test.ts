import { mount } from '@vue/test-utils'
import { defineComponent, h, reactive, ref, shallowReactive } from 'vue'
import { expect, it } from 'vitest'
import ConversationList from './ConversationList.vue'
import { readMessage } from './messages.ts'
import { imSlice, type Im } from './useIm.ts'

it('tells of words that may not have arrived to whoever writes to the next one by now', async () => {
  const sent = readMessage({ from: '7', to: 1, content: '改到西门', createTime: 1000 }, '7')!
  const people = ['王芳', '李雷'].map((name, at) =>
    shallowReactive({
      id: `friend-${at}`,
      name,
      meta: name,
      phone: '',
      preview: '改到西门',
      messages: at ? [] : [sent],
    }),
  )
  const now = ref(2000)
  const page = mount(
    defineComponent(() => {
      imSlice.lend({
        panel: { noticeUnreadCount: ref(0), isOpen: ref(false) },
        searchKeyword: ref(''),
        friendConversations: ref(people),
        visibleConversations: ref(people),
        activeConversation: ref(people[1]),
        list: reactive({ isLoaded: true }),
        actionWindowNowTs: now,
      } as unknown as Im)
      return () => h(ConversationList)
    }),
    { global: { stubs: { iconfont: true, ElInput: true, ElDropdown: true, ElButton: true } } },
  )
  const previews = () => page.findAll('small').map((each) => each.text())
  expect(previews().slice(1)).toEqual(['改到西门', '改到西门'])
  now.value = 7000
  await page.vm.$nextTick()
  expect(previews().slice(1)).toEqual(['[有消息可能未送达] 改到西门', '改到西门'])
  people[0]!.messages = [{ ...sent, serverMessageId: '1' }]
  await page.vm.$nextTick()
  expect(previews()[1]).toBe('改到西门')
})
