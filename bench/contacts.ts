/** A friend who sends thousands of lines while the user looks on. */
import { setTimeout as pause } from 'node:timers/promises'
import { prepareStage } from './support/stage.ts'

interface Seen {
  seconds: number
  frames: number
  longest: number
  afterFirstSecond: number
}

export async function run() {
  const { browser, address, close } = await prepareStage('contacts')
  const page = await browser.newPage({ viewport: { width: 1392, height: 800 } })
  await page.goto(address)
  await page.evaluate('contacts.begin()')
  const watch = async (act: () => Promise<unknown>): Promise<Seen> => {
    await page.evaluate('contacts.watch()')
    await act()
    return page.evaluate('contacts.end()')
  }
  await page.evaluate('contacts.hear(5000)')
  const burst = await watch(() => page.evaluate('contacts.hear(5000)'))
  // On a busy machine a window that does nothing has long frames, too.
  const rest = await watch(() => pause(burst.seconds * 1000))
  const wheel = await watch(async () => {
    await page.mouse.move(900, 400)
    for (let notch = 0; notch < 120; notch += 1) {
      await page.mouse.wheel(0, -120)
      await pause(12)
    }
  })
  await close()
  return [
    {
      name: `5,000 lines at once into an open conversation of 5,000 (${burst.seconds.toFixed(1)} s, the longest frame of all ${burst.longest} ms): the longest frame after the first second`,
      value: burst.afterFirstSecond,
      unit: 'ms',
      yardstick: { name: 'the same window at rest', value: rest.afterFirstSecond },
      aim: 'at most 50 ms',
    },
    {
      name: `wheel up through them (the longest frame ${wheel.longest} ms)`,
      value: wheel.frames / wheel.seconds,
      unit: 'fps',
    },
  ]
}
