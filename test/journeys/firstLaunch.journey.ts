import { afterAll, beforeAll, expect, it, onTestFailed } from 'vitest'
import { createUserMachine, type UserMachine } from './client.ts'

let machine: UserMachine
beforeAll(async () => { machine = await createUserMachine() })
afterAll(() => machine.release())

it('shows the login screen to a new user', async () => {
  onTestFailed(() => console.error(machine.readLog()))
  const { page, picture, quit } = await machine.startClient()
  await page.getByText('微信扫码登录/注册').waitFor()
  await picture('login')
  expect(await page.evaluate(() => typeof (globalThis as { launcher?: unknown }).launcher)).toBe('object')
  await quit()
})
