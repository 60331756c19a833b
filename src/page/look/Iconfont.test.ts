import { mount } from '@vue/test-utils'
import { expect, it } from 'vitest'
import Iconfont from './Iconfont.vue'

it.each([
  [{ name: 'jia' }, '#icon-jia'],
  [{ name: ' icon-jia ' }, '#icon-jia'],
  [{ name: '#other' }, '#other'],
  [{ name: 'jia', prefix: '' }, '#jia'],
  [{ name: '' }, undefined],
])('%o draws %s', (props, reference) => {
  const icon = mount(Iconfont, { props, attrs: { class: 'mine' } })
  expect(icon.find('use').exists() ? icon.find('use').attributes('href') : undefined).toBe(reference)
  expect(icon.classes()).toEqual(['icon', 'iconfont-icon', 'mine'])
  expect(icon.attributes()).toMatchObject({ 'aria-hidden': 'true' })
})

it('speaks when it has a title', () => {
  const icon = mount(Iconfont, { props: { name: 'jia', title: '添加' } })
  expect(icon.attributes()).not.toHaveProperty('aria-hidden')
  expect([icon.attributes('role'), icon.text()]).toEqual(['img', '添加'])
})
