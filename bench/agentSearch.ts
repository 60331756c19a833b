import type { Page } from 'playwright-core'
import { openStage } from '../test/journeys/stage.ts'
import { median } from './support/client.ts'

/** Each hides or brings back most of the rows. */
const KEYS = ['1', '2', '7', 'Backspace', 'Backspace', 'Backspace', '9', 'Backspace']

/** In the page: from the key to the picture. Nothing else may ask for frames: the key would wait for the clock's next one, which costs up to 16.7 ms by luck alone. */
const NOTE_DELAYS = `(() => {
  const delays = []
  addEventListener('keydown', ({ timeStamp }) => requestAnimationFrame(() => setTimeout(() => delays.push(performance.now() - timeStamp))), true)
  return delays
})()`

/** In the page: how long each frame stood, so that what moves after the key counts, too. */
const NOTE_FRAMES = `(() => {
  const frames = []
  let last = performance.now()
  const look = (now) => { frames.push(now - last); last = now; requestAnimationFrame(look) }
  requestAnimationFrame(look)
  return frames
})()`

/** The caret blinks half a second after a key: the next key would wait for the frame behind that one. */
const REST_MS = 300

async function note(page: Page, script: string, rounds: number): Promise<number[]> {
  const noted = await page.evaluateHandle<number[]>(script)
  for (let round = 0; round < rounds; round++) {
    for (const key of KEYS) {
      await page.keyboard.press(key)
      await page.waitForTimeout(REST_MS)
    }
  }
  return noted.jsonValue()
}

async function measureSearch(page: Page, label: string) {
  await page.getByRole('textbox', { name: label }).click()
  const delays = await note(page, NOTE_DELAYS, 6)
  return {
    letter: median(delays),
    slowest: Math.max(...delays),
    longestFrame: Math.max(...(await note(page, NOTE_FRAMES, 3))),
  }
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
    // Whatever asks for frames in the page before would go on asking.
    await on.page.goto('about:blank')
    await on.page.setContent(PLAIN)
    const plain = await measureSearch(on.page, 'find')
    return [
      {
        name: `200 agents: a letter in the search (the slowest ${slowest.toFixed(0)} ms)`,
        value: letter,
        unit: 'ms',
        yardstick: { name: 'a plain page of 200 rows', value: plain.letter },
        aim: 'within one frame, 16.7 ms',
      },
      {
        name: 'the longest frame meanwhile',
        value: longestFrame,
        unit: 'ms',
        yardstick: { name: 'the plain page', value: plain.longestFrame },
      },
    ]
  } finally {
    await on.close()
  }
}
