import { mount } from '@vue/test-utils'
import { afterEach, expect, it } from 'vitest'
import FilterPills from './FilterPills.vue'

afterEach(() => {
  document.body.innerHTML = ''
})

it('a group is one stop of the Tab key, and arrows walk round in it', async () => {
  const group = mount(FilterPills, {
    props: { label: '分类', modelValue: 'b', options: ['a', 'b', 'c'].map((value) => ({ value, label: value })) },
    attachTo: document.body,
  })
  const stops = () =>
    group
      .findAll('button')
      .map(({ element }) => (element as HTMLElement).tabIndex)
      .join()
  const press = async (key: string) => {
    document.activeElement!.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true }))
    return document.activeElement!.textContent
  }
  expect(stops()).toBe('-1,0,-1')
  group.findAll('button')[1]!.element.focus()
  expect([await press('ArrowRight'), await press('ArrowRight'), await press('End'), await press('Home')]).toEqual([
    'c',
    'a',
    'c',
    'a',
  ])
  expect(stops()).toBe('0,-1,-1')
})
