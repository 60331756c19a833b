import { mount } from '@vue/test-utils'
import { expect, it } from 'vitest'
import { computed, defineComponent, h, nextTick, reactive, ref } from 'vue'
import { activeAgentSlice, agentListSlice } from '../agents/slices.ts'
import { attachmentsSlice, conversationSlice } from '../chat/slices.ts'
import { navigationSlice } from '../session/slices.ts'
import SpokenNews from './SpokenNews.vue'

it('says once what others see: that a reply is on its way, an answer elsewhere, a file that is ready, news of people', async () => {
  const activeAgentId = ref('a')
  const status: Record<string, object> = reactive({ a: { busy: false }, b: { busy: true } })
  const isUploading = ref(false)
  const unread = ref(1)
  const activeMenu = ref('chat')
  const lent = {
    agent: { activeAgentId },
    list: {
      agents: ref([
        { id: 'a', name: '小满' },
        { id: 'b', name: '财务助手' },
      ]),
    },
    conversation: { getAgentRuntimeStatus: (id: string) => status[id] },
    attachments: { chatAttachments: ref([{}]), hasUploadingChatAttachments: isUploading, failedChatFiles: ref([]) },
    navigation: { activeMenu, imUnreadTotal: computed(() => unread.value) },
  }
  const workbench = mount(
    defineComponent(() => {
      activeAgentSlice.lend(lent.agent as never)
      agentListSlice.lend(lent.list as never)
      conversationSlice.lend(lent.conversation as never)
      attachmentsSlice.lend(lent.attachments as never)
      navigationSlice.lend(lent.navigation as never)
      return () => h(SpokenNews)
    }),
  )
  const heard = () => workbench.findAll('p').map((line) => line.text())

  for (const mode of ['reply', 'tool', 'reply']) {
    status.a = { busy: true, mode }
    await nextTick()
  }
  expect(heard()).toEqual(['正在回复中'])

  status.b = { busy: false }
  await nextTick()
  expect(heard()).not.toContain('小满已回复')
  // Nobody reads it aloud in a conversation that has been left.
  activeMenu.value = 'market'
  for (const value of [true, false]) {
    isUploading.value = value
    await nextTick()
  }
  status.a = { busy: false }
  unread.value = 2
  await nextTick()
  unread.value = 0
  await nextTick()
  expect(heard()).toEqual(
    ['正在回复中', '财务助手已回复', '小满已回复', '联系人有新消息', '附件已就绪'].toSorted(
      (one, other) => heard().indexOf(one) - heard().indexOf(other),
    ),
  )
  workbench.unmount()
})
