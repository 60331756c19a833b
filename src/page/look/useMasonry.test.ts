import { mount } from '@vue/test-utils'
import { afterEach, expect, it, vi } from 'vitest'
import { defineComponent, h, useTemplateRef } from 'vue'
import { useMasonry } from './useMasonry.ts'

afterEach(() => vi.unstubAllGlobals())

it('puts cards where they belong without a slide, moves them when one above has grown, and never watches what has gone', async () => {
  let tell!: (changed: object[]) => void
  const watched = new Set<Element>()
  vi.stubGlobal(
    'ResizeObserver',
    class {
      constructor(callback: typeof tell) {
        tell = callback
      }
      observe(element: Element) {
        watched.add(element)
      }
      unobserve(element: Element) {
        watched.delete(element)
      }
      disconnect() {
        watched.clear()
      }
    },
  )
  const wall = mount(
    defineComponent({
      props: { cards: { type: Array<string>, required: true } },
      setup(props) {
        useMasonry(
          useTemplateRef<HTMLElement>('grid'),
          () => props.cards,
          () => ({ columnCount: 2, minColumnWidth: 100, gap: 10 }),
        )
        return () =>
          h(
            'div',
            { ref: 'grid' },
            props.cards.map((card) => h('p', { key: card, id: card })),
          )
      },
    }),
    { props: { cards: ['a', 'b', 'c'] } },
  )
  const measure = (heights: Record<string, number>) =>
    tell(
      Object.entries(heights).map(([card, blockSize]) => ({
        target: wall.find(`#${card}`).element,
        borderBoxSize: [{ blockSize }],
      })),
    )
  const places = () =>
    wall
      .findAll('p')
      .map(
        ({ element }) => `${element.id} ${element.dataset.placed} ${element.style.transform.replace(/px|\.00/g, '')}`,
      )

  tell([{ target: wall.element, contentRect: { width: 210 } }])
  measure({ a: 100, b: 50, c: 60 })
  expect(wall.element.style.paddingTop).toBe('120px')
  measure({ b: 200 })
  expect(places()).toEqual(['a first translate(0, 0)', 'b first translate(110, 0)', 'c again translate(0, 110)'])

  await wall.setProps({ cards: ['c', 'd'] })
  expect([...watched].map(({ id }) => id)).toEqual(['', 'c', 'd'])
  measure({ d: 40 })
  expect(places()).toEqual(['c again translate(0, 0)', 'd first translate(110, 0)'])
  // What is painted, or soon will be, must not begin to skip what it holds.
  await wall.setProps({ cards: ['c', 'd', 'e', 'f'] })
  measure({ c: 9000, d: 9000, e: 60, f: 60 })
  expect(wall.findAll('[data-far]').map(({ element }) => element.id)).toEqual(['e', 'f'])
  wall.unmount()
  expect(watched.size).toBe(0)
})
