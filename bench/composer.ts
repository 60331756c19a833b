import type { Page } from 'playwright-core'
import { openStage } from '../test/journeys/stage.ts'
import { median } from './support/client.ts'

declare const stage: { draft: { chatDraft: { value: string } } }

const ROUNDS = 5
const KEYS = 25
const PILL = '[[SKILL_INLINE:ppt|做ppt]]'
/** 20,000 characters and 20 pills, as people read it. */
const DRAFT = `${'按原因分组。'.repeat(166)}${PILL}\n`.repeat(20)

/** In the page: each delay ends when the picture has been drawn. */
const NOTE_DELAYS = `(() => {
  const delays = []
  addEventListener('keydown', ({ timeStamp }) => requestAnimationFrame(() => setTimeout(() => delays.push(performance.now() - timeStamp))), true)
  return delays
})()`

/** Long enough that nothing of the key before still asks for frames: the next key would wait for the clock's next one, up to 16.7 ms by luck alone. */
const REST_MS = 100

/** From the key to the picture, each in a moment of rest. */
async function measureKeys(page: Page): Promise<number[]> {
  const delays = await page.evaluateHandle<number[]>(NOTE_DELAYS)
  for (let count = 0; count < KEYS; count += 1) {
    await page.keyboard.press('x')
    await page.waitForTimeout(REST_MS)
  }
  return delays.jsonValue()
}

export async function run() {
  const on = await openStage('composerCard.html')
  const [ours, plain]: [number[], number[]] = [[], []]
  try {
    // By turns, as the machine is not equally fast all the time.
    for (let round = 0; round < ROUNDS; round += 1) {
      await on.reload()
      await on.page.getByRole('textbox', { name: '消息' }).click()
      await on.page.evaluate((draft) => { stage.draft.chatDraft.value = draft }, DRAFT)
      await on.page.waitForTimeout(500)
      await on.press('Control+Home')
      ours.push(...await measureKeys(on.page))

      await on.page.goto('about:blank')
      await on.page.setContent('<textarea style="width: 744px; height: 294px"></textarea>')
      await on.page.locator('textarea').fill(DRAFT)
      await on.press('Control+Home')
      plain.push(...await measureKeys(on.page))
    }
    return [{
      name: 'a key in a draft of 20,000 characters with 20 pills', value: median(ours), unit: 'ms',
      yardstick: { name: 'the browser\'s own text field, without pills', value: median(plain) }, aim: 'at most 1.5 times',
    }]
  } finally {
    await on.close()
  }
}
