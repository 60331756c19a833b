import { mount } from '@vue/test-utils'
import { defineComponent } from 'vue'
import { afterEach, expect, it, vi } from 'vitest'
import { useChatScroll } from './chatScroll.ts'

afterEach(() => vi.unstubAllGlobals())

it('a photo that has gone out leaves the end in sight, and only a hand leads away from it', () => {
  vi.stubGlobal(
    'ResizeObserver',
    class {
      observe = vi.fn()
      disconnect = vi.fn()
    },
  )
  const view = { scrollHeight: 8254, clientHeight: 516, scrollTop: 0 }
  const scroller = document.createElement('div')
  for (const name of ['scrollHeight', 'clientHeight', 'scrollTop'] as const)
    Object.defineProperty(scroller, name, {
      get: () => view[name],
      set(value: number) {
        view[name] = value
      },
    })
  let chat!: ReturnType<typeof useChatScroll>
  const page = mount(
    defineComponent(() => {
      chat = useChatScroll({
        rows: () => [],
        readKey: String,
        estimateHeight: () => 0,
        scroller: () => scroller,
        header: () => null,
      })
      return () => null
    }),
  )
  expect(view.scrollTop).toBe(7738)
  // Its progress is told no more, so the browser moves the view, and before anybody hears of that the photo has its height.
  Object.assign(view, { scrollHeight: 8498, clientHeight: 562, scrollTop: 7692 })
  chat.noteScroll()
  expect(chat.isFollowing.value).toBe(true)
  view.scrollTop = 7000
  chat.noteScroll()
  expect(chat.isFollowing.value).toBe(false)
  page.unmount()
})
