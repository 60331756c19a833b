import type { Page } from 'playwright-core'
import { openStage } from '../test/journeys/stage.ts'
import { median } from './support/client.ts'

declare const stage: { draft: { chatDraft: { value: string } } }

const ROUNDS = 8
const KEYS = 16
const PILL = '[[SKILL_INLINE:ppt|做ppt]]'
/** 20,000 characters and 20 pills, as people read it. */
const DRAFT = `${'按原因分组。'.repeat(166)}${PILL}\n`.repeat(20)

/** In the page: each delay ends when the picture has been drawn. */
const NOTE_DELAYS = `globalThis.delays = []
addEventListener('keydown', ({ timeStamp }) => requestAnimationFrame(() => setTimeout(() => delays.push(performance.now() - timeStamp))), true)`

/** Long enough that nothing of the key before still asks for frames: the next key would wait for the clock's next one, up to 16.7 ms by luck alone. */
const REST_MS = 100

async function typeAtStart(page: Page): Promise<void> {
  await page.bringToFront()
  for (let count = 0; count < KEYS; count += 1) {
    await page.keyboard.press('x')
    await page.waitForTimeout(REST_MS)
  }
}

/** From the key to the picture. */
const readDelay = async (page: Page) => median(await page.evaluate<number[]>('delays'))

export async function run() {
  const on = await openStage('composerCard.html')
  try {
    await on.reload()
    await on.page.getByRole('textbox', { name: '消息' }).click()
    await on.page.evaluate((draft) => {
      stage.draft.chatDraft.value = draft
    }, DRAFT)
    await on.page.waitForTimeout(500)

    const plain = await on.page.context().newPage()
    await plain.setContent('<textarea style="width: 744px; height: 294px"></textarea>')
    await plain.locator('textarea').fill(DRAFT)

    for (const page of [on.page, plain]) {
      await page.keyboard.press('Control+Home')
      await page.evaluate(NOTE_DELAYS)
    }
    // By turns, as the machine is not equally fast all the time.
    for (let round = 0; round < ROUNDS; round += 1) for (const page of [on.page, plain]) await typeAtStart(page)
    return [
      {
        name: 'a key in a draft of 20,000 characters with 20 pills',
        value: await readDelay(on.page),
        unit: 'ms',
        yardstick: { name: "the browser's own text field, without pills", value: await readDelay(plain) },
        aim: 'at most 1.5 times',
      },
    ]
  } finally {
    await on.close()
  }
}
