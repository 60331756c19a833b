import { afterEach, expect, it, vi } from 'vitest'
import { tellOfStrayFiles } from './strayFiles.ts'

const { warning } = vi.hoisted(() => ({ warning: vi.fn() }))
vi.mock('./toast.ts', () => ({ toast: { warning } }))
afterEach(() => {
  document.body.innerHTML = ''
})

it('says that files let go beside the conversation, or on what just came over it, were not added', () => {
  tellOfStrayFiles()
  document.body.innerHTML = '<nav></nav><section></section>'
  const [aside, conversation] = document.body.children
  for (const type of ['dragover', 'drop']) conversation!.addEventListener(type, (event) => event.preventDefault())
  const bring = (place: Element, type: string, types: string[]) => {
    const event = Object.assign(new Event(type, { bubbles: true, cancelable: true }), { dataTransfer: { types } })
    place.dispatchEvent(event)
    return event.defaultPrevented
  }
  const letGo = (place: Element, types: string[]) =>
    ['dragenter', 'dragover', 'drop'].map((type) => bring(place, type, types))

  // Whatever is not prevented, down to the entering, the browser opens by itself.
  expect(letGo(aside!, ['Files'])).toEqual([true, true, true])
  expect(warning).toHaveBeenCalledTimes(1)
  letGo(conversation!, ['Files'])
  expect(letGo(aside!, ['text/plain'])).toEqual([false, false, false])
  expect(letGo(aside!, ['text/html', 'Files'])).toEqual([false, false, false])
  expect(warning).toHaveBeenCalledTimes(1)
})
