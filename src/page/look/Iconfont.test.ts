import { mount } from '@vue/test-utils'
import { expect, it } from 'vitest'
import Iconfont from './Iconfont.vue'
import { resolveIconReference } from './icons.ts'
import sprite from './icons.svg?raw'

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

it('has a drawing for every name that a screen writes down', () => {
  const sources = import.meta.glob<string>(['../**/*.{vue,ts}', '!../**/*.test.ts'], {
    query: '?raw',
    import: 'default',
    eager: true,
  })
  const drawn = new Set([...sprite.matchAll(/ id="([^"]+)"/g)].map(([, id]) => `#${id}`))
  const names = Object.values(sources).flatMap((source) => [
    ...source.matchAll(/<iconfont\b[^>]*? name="([^"]+)"|'(icon-[a-z\d_-]+)'/g),
  ])
  expect(names.length).toBeGreaterThan(10)
  expect(
    names
      .map(([, name, id]) => resolveIconReference((name ?? id)!, 'icon'))
      .filter((reference) => !drawn.has(reference)),
  ).toEqual([])
  expect(
    [...sprite.matchAll(/href="([^"]+)"/g)]
      .map(([, reference]) => reference!)
      .filter((reference) => !drawn.has(reference)),
  ).toEqual([])
})
