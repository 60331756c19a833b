import { mount } from '@vue/test-utils'
import { createPinia, setActivePinia } from 'pinia'
import { beforeEach, expect, it, vi } from 'vitest'
import { nextTick, reactive, ref } from 'vue'
import { toast } from '../look/toast.ts'
import { keepForm } from './keptForm.ts'
import { useUserStore } from './user.ts'

beforeEach(() => {
  localStorage.clear()
  setActivePinia(createPinia())
  vi.stubGlobal('launcher', {})
  vi.spyOn(toast, 'success').mockReturnValue()
})

function open(text = '') {
  const [form, isShown] = [reactive({ text, tags: [] as string[] }), ref(true)]
  const view = mount({
    setup() {
      keepForm('case', text, form, () => isShown.value && form.text !== text)
      return () => undefined
    },
  })
  return { form, isShown, leave: () => view.unmount() }
}

it('a form that a sign-out took away has its words again when the same person opens it; one that was put away begins anew', async () => {
  const user = useUserStore()
  user.userId = 7
  const first = open()
  Object.assign(first.form, { text: '写了半小时', tags: ['周报'] })
  await nextTick()
  user.userId = 0
  first.leave()

  user.userId = 8
  expect(open().form.text).toBe('')
  user.userId = 7
  expect(open('别的案例').form.text).toBe('别的案例')
  const again = open()
  expect(again.form).toEqual({ text: '写了半小时', tags: ['周报'] })
  again.isShown.value = false
  await nextTick()
  again.leave()
  expect(open().form.text).toBe('')
})
