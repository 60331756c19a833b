import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { countDoublePressesOnce } from './doublePress.ts'
import { closeDialogs } from './openDialog.ts'

let release: () => void
beforeEach(() => {
  release = countDoublePressesOnce()
})
afterEach(() => {
  release()
  document.body.replaceChildren()
})

/** As a mouse does it: every event of a press, at the given moment. */
function press(target: Element, at: number, x = 100): void {
  for (const type of ['pointerdown', 'mousedown', 'pointerup', 'mouseup', 'click']) {
    const event = new MouseEvent(type, { bubbles: true, cancelable: true, clientX: x, clientY: 100, detail: 1 })
    Object.defineProperty(event, 'timeStamp', { value: at })
    target.dispatchEvent(event)
  }
}
function draw(html: string): HTMLElement[] {
  document.body.innerHTML = html
  return [...document.body.querySelectorAll<HTMLElement>('button, input, p')]
}
function listenTo(element: Element, act: () => void = () => undefined) {
  const heard = vi.fn(act)
  element.addEventListener('click', heard)
  return heard
}

it.each([
  // what happens                                 second press  heard
  ['a double press on a card buys nothing', 360, 100, 0],
  ['a press at another place is another press', 360, 140, 1],
  ['a press after a pause is one of its own', 501, 100, 1],
])('%s', (_name, at, x, count) => {
  const [card, buy] = draw('<button>小说助手</button><button>购买</button>')
  const bought = listenTo(buy!)
  press(card!, 0)
  press(buy!, at, x)
  expect(bought).toHaveBeenCalledTimes(count)
})

it('counts once what the first press has changed: 发送 that became 停止, an open menu, a tick', () => {
  const [send, tick] = draw('<button aria-label="发送"></button><input type="checkbox">') as [
    HTMLButtonElement,
    HTMLInputElement,
  ]
  const heard = listenTo(send, () => send.setAttribute('aria-label', '停止'))
  for (const at of [0, 300, 700]) press(send, at) // however long it goes on
  expect(heard).toHaveBeenCalledTimes(1)
  press(send, 1300)
  expect(heard).toHaveBeenCalledTimes(2)

  press(tick, 2000)
  press(tick, 2200)
  expect(tick.checked).toBe(true)
})

it('gives slow hands their time before it takes points or ends an answer, but hears who insists', () => {
  const [card, buy, stop] = draw(
    '<button>小说助手</button><button data-costly>购买</button><button data-costly>停止</button>',
  )
  const [bought, stopped] = [listenTo(buy!), listenTo(stop!)]
  press(card!, 0)
  press(buy!, 850)
  press(card!, 3000)
  for (const at of [3600, 4210]) press(stop!, at)
  expect([bought, stopped].map((heard) => heard.mock.calls.length)).toEqual([0, 1])
})

it('presses nothing in the conversation that comes under an impatient hand', () => {
  const [talk, picture] = draw('<button>去对话</button><button>做图片</button>')
  const drawn = listenTo(picture!)
  listenTo(talk!, closeDialogs)
  press(talk!, 0)
  for (const at of [600, 1150]) press(picture!, at)
  expect(drawn).not.toHaveBeenCalled()
  press(picture!, 1700)
  expect(drawn).toHaveBeenCalledOnce()
})

it('chooses one hour: the next one moves under the pointer', () => {
  const [eight, ten] = draw(
    '<div class="el-popper"><p class="el-time-spinner__item">08</p><p class="el-time-spinner__item">10</p></div>',
  )
  const heard = listenTo(ten!)
  press(eight!, 0)
  press(ten!, 200)
  expect(heard).not.toHaveBeenCalled()
})

it('hears every press on what stays what it is, and on what is meant to be pressed quickly', () => {
  const [next, play, word] = draw('<button>下一页</button><div data-quick><button>播放</button></div><p>会议纪要</p>')
  const turned = listenTo(next!)
  const played = listenTo(play!, () => {
    play!.textContent = play!.textContent === '播放' ? '暂停' : '播放'
  })
  const chosen = listenTo(word!)
  for (const [index, element] of [next!, play!, word!].entries())
    for (const at of [0, 200, 400]) press(element, index * 2000 + at)
  expect([turned, played, chosen].map((heard) => heard.mock.calls.length)).toEqual([3, 3, 3])
})

it.each([
  ['a double click', [0, 350], 1],
  ['slow presses', [0, 450, 900], 3],
  ['a row of fast presses, of which only the second may be half a double click', [0, 280, 560, 840], 3],
])('takes away the right number of things by %s', (_name, moments, count) => {
  const removals = draw('<button data-quick></button>'.repeat(4))
  const taken = removals.map((each) => listenTo(each))
  // The next one moves under the pointer.
  const countTaken = () => taken.filter((heard) => heard.mock.calls.length > 0).length
  for (const at of moments) press(removals[countTaken()]!, at)
  expect(countTaken()).toBe(count)
})

it('leaves the keys alone: their presses have no place', () => {
  const [open, confirm] = draw('<button>删除</button><button>确定</button>')
  const confirmed = listenTo(confirm!)
  press(open!, 0)
  confirm!.dispatchEvent(new MouseEvent('click', { bubbles: true, detail: 0 }))
  expect(confirmed).toHaveBeenCalledTimes(1)
})

it('takes the focus from nobody by a press on what is off: the browser would, and tells no mousedown', () => {
  const [off, on] = draw('<button disabled><i></i></button><button></button>')
  const isFocusKept = (target: Element) =>
    !target.dispatchEvent(new MouseEvent('pointerdown', { bubbles: true, cancelable: true }))
  expect([isFocusKept(off!.firstElementChild!), isFocusKept(on!)]).toEqual([true, false])
})
