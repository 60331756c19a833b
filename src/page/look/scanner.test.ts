import { expect, it } from 'vitest'
import { keepScannersOffButtons } from './scanner.ts'

it('a scanned code does not press the button that was pressed last, and is ended by its Enter in a field', () => {
  const release = keepScannersOffButtons()
  document.body.innerHTML = '<button>立即执行</button><input><quelvar-dialog tabindex="0"></quelvar-dialog>'
  const isHeard = (selector: string, keys: string[], takesMs: number) => {
    const place = document.querySelector<HTMLElement>(selector)!
    place.focus()
    const events = keys.map((key, at) => {
      const event = new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true })
      Object.defineProperty(event, 'timeStamp', { value: at * takesMs })
      place.dispatchEvent(event)
      return event
    })
    return !events.at(-1)!.defaultPrevented
  }
  const code = [...'MSKU1234565', 'Enter']
  expect([isHeard('button', code, 2), isHeard('input', code, 2), isHeard('button', ['7', 'Enter'], 150)]).toEqual([
    false,
    true,
    true,
  ])
  expect(isHeard('button', ['7', 'Tab', 'Enter'], 2)).toBe(true)
  // What is asked by the shell has its field inside.
  expect(isHeard('quelvar-dialog', code, 2)).toBe(true)
  release()
  document.body.replaceChildren()
})
