/*
 * Measures how smoothly the page draws while a chat of 10,000 messages is chosen and shared. A
 * script in the page records the longest gap between two frames, and the same page at rest gives
 * the yardstick. Answers for the two outside hosts are made up by the routes, so the figures hold
 * the page's own work and no network. The steps build on each other: sharing needs the choice made
 * before it.
 */
import type { Page } from 'playwright-core'
import { openStage } from '../test/journeys/stage.ts'

/** In the page: the longest time in which it drew nothing, and how often the button told how far it is. */
const WATCH = `(() => {
  const seen = { longest: 0, told: new Set() }
  let last = performance.now()
  const look = (now) => {
    seen.longest = Math.max(seen.longest, now - last)
    last = now
    const progress = /\\d+%/.exec(document.querySelector('.share-bar')?.textContent ?? '')
    if (progress) seen.told.add(progress[0])
    requestAnimationFrame(look)
  }
  requestAnimationFrame(look)
  return seen
})()`

async function watch(page: Page, act: () => Promise<unknown>) {
  // The handle keeps the object alive in the page, where the frame loop goes on changing it while
  // the action runs. Every watch gets a new object, so the pause of one step does not show up in
  // the next.
  const seen = await page.evaluateHandle<{ longest: number; told: Set<string> }>(WATCH)
  const began = performance.now()
  await act()
  const took = performance.now() - began
  // A set does not survive the way out of the page as plain JSON, so its size is taken inside. It
  // counts different percentages: 10%, 10% and 20% make two steps.
  return { took, ...(await seen.evaluate(({ longest, told }) => ({ longest, steps: told.size }))) }
}

/** Everything that was said in 10,000 messages goes on one page, from the first click to the link. */
export async function run() {
  const on = await openStage('sharing.html', async (page) => {
    await page.route('https://api.example/**', (route) =>
      route.fulfill({
        headers: { 'access-control-allow-origin': '*', 'access-control-allow-headers': '*' },
        json: {
          code: 200,
          data: { host: 'https://storage.example', accessId: 'a', policy: 'p', signature: 's', dir: 'share' },
        },
      }),
    )
    // Uploads go to another origin than the page, so even an empty answer needs the header that
    // lets the page read it.
    await page.route('https://storage.example/**', (route) =>
      route.fulfill({ headers: { 'access-control-allow-origin': '*' }, body: '' }),
    )
  })
  try {
    const { page } = on
    await on.reload()
    // Found by their look: to search a page by its words costs it whole frames.
    const share = page.locator('[aria-label="分享当前问答"]').last()
    const all = page.locator('.share-bar .el-checkbox')
    await share.waitFor()
    const idle = await watch(page, () => page.waitForTimeout(3000))
    const choosing = await watch(page, async () => {
      await share.click()
      await all.click()
      // Waits until the same checkbox is also marked as checked, so the time includes showing the
      // choice and not just the click.
      await all.and(page.locator('.is-checked')).waitFor()
    })
    const sharing = await watch(page, async () => {
      await page.locator('.share-bar .el-button--primary').click()
      await page.locator('.el-message--success').waitFor({ timeout: 120_000 })
    })
    const yardstick = { name: 'the same page at rest', value: idle.longest }
    return [
      {
        name: '10,000 messages are chosen: the longest frame',
        value: choosing.longest,
        unit: 'ms',
        yardstick,
        aim: 'at most 50 ms',
      },
      {
        name: `they are shared in ${(sharing.took / 1000).toFixed(1)} s, told in ${sharing.steps} steps: the longest frame`,
        value: sharing.longest,
        unit: 'ms',
        yardstick,
        aim: 'at most 50 ms',
      },
    ]
  } finally {
    await on.close()
  }
}
