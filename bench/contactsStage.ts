/** The page of conversations with a friend who writes without end. `contacts.ts` drives it through `window.contacts`. */
import { createPinia } from 'pinia'
import { computed, createApp, defineComponent, h, ref } from 'vue'
import { createMemoryHistory, createRouter } from 'vue-router'
import '#page/look/ground.css'
import '#page/look/tokens.css'
import '#page/look/pieces.css'
import IMView from '#page/im/IMView.vue'
import { officialNoticeActionsSlice } from '#page/im/noticeRedirect.ts'
import { useImSocketStore } from '#page/im/socket.ts'
import { mountIconSprite } from '#page/look/icons.ts'
import Iconfont from '#page/look/Iconfont.vue'
import { request } from '#page/service/request.ts'
import { navigationSlice, type Navigation } from '#page/session/slices.ts'
import { useUserStore } from '#page/session/user.ts'

const WORDS = [
  '在吗',
  '明天上午十点去滨江店，记得带上合同和样品',
  '好的',
  '三家门店的外卖差评我整理了一下：\n滨江店 12 条\n城西店 7 条\n大学城店 3 条',
  '菜单在这里：https://menu.example.com/laochen',
]
const NOWHERE = { handled: true, target: '' } as const
const friends = Array.from({ length: 60 }, (_, at) => ({
  friendUserId: at + 1,
  nickname: `朋友 ${at + 1}`,
  phone: '',
  unreadCount: 0,
  lastMsgType: '0',
  lastMsgContent: '{"text":"在吗"}',
}))
request.get = async (path) => ({ code: 200, data: path === '/im/friend/list' ? friends : null })
request.post = async () => ({ code: 200, data: { records: [] } })

/** The service's end of the line. */
const line = new EventTarget()
class Line {
  static readonly OPEN = 1
  readonly readyState = 1
  readonly addEventListener = line.addEventListener.bind(line)
  send() {
    /* Nobody listens. */
  }
  close() {
    /* It stays. */
  }
}
window.WebSocket = Line as unknown as typeof WebSocket
const tell = (frame: object) => line.dispatchEvent(new MessageEvent('message', { data: JSON.stringify(frame) }))

const nextFrame = () =>
  new Promise<number>((resolve) => {
    requestAnimationFrame(resolve)
  })
const { port1, port2 } = new MessageChannel()
port1.start()
/** Each message comes as a task of its own, as from a real line. */
const nextTask = () =>
  new Promise((resolve) => {
    port1.addEventListener('message', resolve, { once: true })
    port2.postMessage(undefined)
  })

const eyes = { areOpen: false }
let seen: Promise<{ at: number; took: number }[]>
async function watchFrames() {
  const frames: { at: number; took: number }[] = []
  const began = await nextFrame()
  for (let last = began; eyes.areOpen;) {
    const time = await nextFrame()
    frames.push({ at: last - began, took: time - last })
    last = time
  }
  return frames
}

let said = 0
const stage = {
  async begin() {
    mountIconSprite()
    Object.assign(window, { launcher: { buildValues: { messagingEndpoint: 'ws://line.example/ws' } } })
    const router = createRouter({
      history: createMemoryHistory(),
      routes: [{ path: '/', name: 'IM', component: IMView }],
    })
    await router.push('/')
    const Workbench = defineComponent(() => {
      useUserStore().$patch({ userId: '1000' })
      navigationSlice.lend({
        imConversationUnreadTotal: ref(),
        imUnreadTotal: computed(() => 0),
      } as unknown as Navigation)
      officialNoticeActionsSlice.lend({ openNotice: async () => NOWHERE, openRedirect: async () => NOWHERE })
      useImSocketStore().startSession({ userId: '1000', token: 'x' })
      return () => h(IMView)
    })
    createApp(Workbench).use(createPinia()).use(router).component('Iconfont', Iconfont).mount('#app')
    tell({ command: 6, code: 10007 })
    while (!document.querySelector('[role="log"]')) await nextFrame()
  },
  /** So many lines at once, until the last one is on the screen. */
  async hear(count: number) {
    const last = said + count
    while (said < last) {
      said += 1
      tell({
        command: 11,
        data: {
          messageId: `2071${String(said).padStart(15, '0')}`,
          from: '1',
          to: '1000',
          chatType: '2',
          msgType: '0',
          content: JSON.stringify({ text: `${said} ${WORDS[said % WORDS.length]}` }),
          createTime: 1_798_000_000_000 + said,
        },
      })
      await nextTask()
    }
    while (!document.querySelector(`[aria-posinset="${last}"]`)) await nextFrame()
    for (let frame = 0; frame < 30; frame += 1) await nextFrame()
  },
  watch() {
    eyes.areOpen = true
    seen = watchFrames()
  },
  async end() {
    eyes.areOpen = false
    const frames = await seen
    const longest = (some: typeof frames) => Math.round(Math.max(0, ...some.map(({ took }) => took)))
    return {
      seconds: frames.reduce((sum, { took }) => sum + took, 0) / 1000,
      frames: frames.length,
      longest: longest(frames),
      afterFirstSecond: longest(frames.filter(({ at }) => at > 1000)),
    }
  },
}
declare global {
  interface Window {
    contacts: typeof stage
  }
}
window.contacts = stage
