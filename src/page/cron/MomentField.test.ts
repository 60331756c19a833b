import { mount } from '@vue/test-utils'
import { expect, it } from 'vitest'
import Iconfont from '../look/Iconfont.vue'
import MomentField from './MomentField.vue'

it('a time that is typed right after the press takes the place of the old one, also while the panel is still on its way', () => {
  const field = mount(MomentField, {
    props: { kind: 'clock', label: '每天执行时间', modelValue: '09:00' },
    global: { components: { Iconfont } },
    attachTo: document.body,
  })
  const { element } = field.find<HTMLInputElement>('[aria-label=每天执行时间]')
  for (const type of ['mousedown', 'mouseup', 'click'])
    element.dispatchEvent(new MouseEvent(type, { bubbles: true, cancelable: true }))
  // What a key finds that waits in the queue behind the press.
  element.setRangeText('1', element.selectionStart!, element.selectionEnd!, 'end')
  expect(element.value).toBe('1')
  field.unmount()
})
