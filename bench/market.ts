/** Scrolling through 500 cases of the market, beside the same cards in plain columns. */
import { setTimeout as pause } from 'node:timers/promises'
import type { Page } from 'playwright-core'
import { prepareStage } from './support/stage.ts'

interface Seen { fps: number; late: number; longest: number; way: number }

async function scroll(page: Page): Promise<Seen> {
  await page.mouse.move(700, 400)
  await page.evaluate('wall.watch()')
  for (let notch = 0; notch < 200; notch += 1) {
    await page.mouse.wheel(0, 120)
    await pause(12)
  }
  return page.evaluate('wall.end()')
}

export async function run() {
  const { browser, address, close } = await prepareStage('market')
  const page = await browser.newPage({ viewport: { width: 1392, height: 744 } })
  await page.route('https://pictures.example/**', (route) => {
    const [width, height] = new URL(route.request().url()).pathname.split('/')[1]!.split('x')
    return route.fulfill({ contentType: 'image/svg+xml', body: `<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${height}"><rect width="100%" height="100%" fill="#9ab"/></svg>` })
  })
  await page.goto(address)
  await page.evaluate('wall.begin()')
  const wall = await scroll(page)
  await page.evaluate('wall.makePlain()')
  const plain = await scroll(page)
  await close()
  const describe = ({ late, longest, way }: Seen) => `${Math.round(way)} px, ${late} frames over 32 ms, the longest ${longest}`
  return [{ name: `scrolling 500 cases (${describe(wall)})`, value: wall.fps, unit: 'fps', yardstick: { name: `plain columns (${describe(plain)})`, value: plain.fps }, aim: 'as many' }]
}
