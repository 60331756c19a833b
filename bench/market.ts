/** Scrolling through 500 cases of the market, beside the same cards in plain columns. */
import { setTimeout as pause } from 'node:timers/promises'
import type { Page } from 'playwright-core'
import { prepareStage } from './support/stage.ts'

interface Seen {
  fps: number
  late: number
  longest: number
}

/** From the top, through all that two hundred turns of the wheel reach. */
async function scroll(page: Page): Promise<Seen> {
  await page.bringToFront()
  await page.evaluate('wall.toTop()')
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
  const open = async () => {
    const page = await browser.newPage({ viewport: { width: 1392, height: 744 } })
    await page.route('https://pictures.example/**', (route) => {
      const [width, height] = new URL(route.request().url()).pathname.split('/')[1]!.split('x')
      return route.fulfill({
        contentType: 'image/svg+xml',
        body: `<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${height}"><rect width="100%" height="100%" fill="#9ab"/></svg>`,
      })
    })
    await page.goto(address)
    await page.evaluate('wall.begin()')
    return page
  }
  const [wall, plain] = [await open(), await open()]
  await plain.evaluate('wall.makePlain()')
  // In turns, because the machine has other work, too: the middle one of each counts.
  const seen: [Seen, Seen][] = []
  for (let turn = 0; turn < 5; turn += 1) seen.push([await scroll(wall), await scroll(plain)])
  await close()
  const middle = (which: 0 | 1) =>
    seen.map((turn) => turn[which]).toSorted((one, other) => one.fps - other.fps)[seen.length >> 1]!
  const describe = ({ late, longest }: Seen) => `${late} frames over 32 ms, the longest ${longest}`
  return [
    {
      name: `scrolling 500 cases (${describe(middle(0))})`,
      value: middle(0).fps,
      unit: 'fps',
      yardstick: { name: `plain columns (${describe(middle(1))})`, value: middle(1).fps },
      aim: 'as many',
    },
  ]
}
