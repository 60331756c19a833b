import type { Page } from 'playwright-core'
import { openStage } from '../test/journeys/stage.ts'
import { median } from './support/client.ts'

/** Each hides or brings back most of the rows. */
const KEYS = ['1', '2', '7', 'Backspace', 'Backspace', 'Backspace', '9', 'Backspace']
const ROUNDS = 6

/** In the page: from the key to the picture, and the longest frame of the half second that follows it. */
const WATCH = `(() => {
  const seen = { delays: [], frames: [] }
  let last = performance.now()
  const look = (now) => { seen.frames.push(now - last); last = now; requestAnimationFrame(look) }
  requestAnimationFrame(look)
  addEventListener('keydown', ({ timeStamp }) => requestAnimationFrame(() => setTimeout(() => seen.delays.push(performance.now() - timeStamp))), true)
  return seen
})()`

async function measureSearch(page: Page, label: string) {
  await page.getByRole('textbox', { name: label }).click()
  const seen = await page.evaluateHandle<{ delays: number[]; frames: number[] }>(WATCH)
  for (let round = 0; round < ROUNDS; round++) {
    for (const key of KEYS) {
      await page.keyboard.press(key)
      await page.waitForTimeout(500)
    }
  }
  const { delays, frames } = await seen.jsonValue()
  return { letter: median(delays), slowest: Math.max(...delays), longestFrame: Math.max(...frames) }
}

/** Two hundred rows and a field that hides some of them, as little as a page can do. */
const PLAIN = `<input aria-label="find"><nav style="height: 600px; overflow: auto">${Array.from({ length: 200 }, (_, at) => `<button style="display: block; height: 52px">门店助理 ${at}</button>`).join('')}</nav>
<script>document.querySelector('input').addEventListener('input', ({ target }) => {
  for (const row of document.querySelectorAll('nav > button')) row.style.display = row.textContent.includes(target.value) ? 'block' : 'none'
})</script>`

export async function run() {
  const on = await openStage('agentColumn.html')
  try {
    await on.reload()
    await on.page.getByRole('button', { name: '门店助理 199' }).waitFor({ state: 'attached' })
    const { letter, slowest, longestFrame } = await measureSearch(on.page, '搜索智能体')
    await on.page.setContent(PLAIN)
    const plain = await measureSearch(on.page, 'find')
    return [
      { name: `200 agents: a letter in the search (the slowest ${slowest.toFixed(0)} ms)`, value: letter, unit: 'ms', yardstick: { name: 'a plain page of 200 rows', value: plain.letter }, aim: 'within one frame, 16.7 ms' },
      { name: 'the longest frame meanwhile', value: longestFrame, unit: 'ms', yardstick: { name: 'the plain page', value: plain.longestFrame } },
    ]
  } finally {
    await on.close()
  }
}
