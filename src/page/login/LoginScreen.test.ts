import { flushPromises, mount } from '@vue/test-utils'
import { createPinia, setActivePinia } from 'pinia'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import Iconfont from '../look/Iconfont.vue'
import { toast } from '../look/toast.ts'
import { request } from '../service/request.ts'
import { router } from '../app/router.ts'
import LoginScreen from './LoginScreen.vue'
import WechatQrLogin from './WechatQrLogin.vue'

const post = vi.spyOn(request, 'post')
const warn = vi.spyOn(toast, 'warning').mockReturnValue()
const fail = vi.spyOn(toast, 'error').mockReturnValue()

beforeEach(() => {
  setActivePinia(createPinia())
  vi.spyOn(toast, 'success').mockReturnValue()
  vi.spyOn(request, 'get').mockResolvedValue({ code: 500 })
})
afterEach(() => vi.clearAllMocks())

async function openScreen(address = '/') {
  await router.push(address)
  const screen = mount(LoginScreen, {
    global: { plugins: [router], components: { Iconfont } },
    attachTo: document.body,
  })
  await flushPromises()
  return screen
}
const typeInto = (screen: Awaited<ReturnType<typeof openScreen>>, label: string, text: string) =>
  screen.find(`input[aria-label="${label}"]`).setValue(text)

it('says once why the user has to sign in again', async () => {
  const screen = await openScreen('/?reason=token-invalid')
  expect(warn.mock.calls).toEqual([['登录态已失效，请重新登录']])
  expect(router.currentRoute.value.fullPath).toBe('/')
  screen.unmount()
  const odd = await openScreen('/?reason=odd')
  expect(warn).toHaveBeenCalledOnce()
  odd.unmount()
})

it('signs in by phone only when number, code and consent are there, and keeps what was typed', async () => {
  const screen = await openScreen()
  await screen.find('.switch').trigger('click')
  const submit = () => screen.find('form').trigger('submit')
  const told: string[] = []
  /** What is lacking stands at its field, which has the focus, until it changes. */
  async function submitAndLook(): Promise<void> {
    await submit()
    const field = document.activeElement!
    told.push(
      `${field.getAttribute('aria-label') ?? field.closest('label')?.textContent}: ${document.getElementById(field.getAttribute('aria-describedby')!)?.textContent}`,
    )
  }

  await typeInto(screen, '手机号', '23800138000')
  await submitAndLook()
  await typeInto(screen, '手机号', '138 0013 8000')
  expect(screen.find('[role="alert"]').exists()).toBe(false)
  await submitAndLook()
  await typeInto(screen, '验证码', ' 12 34 ')
  await submitAndLook()
  expect(told).toEqual([
    '手机号: 请输入正确的 11 位手机号',
    '验证码: 请输入验证码',
    '我已阅读并同意: 请先同意服务协议与隐私政策',
  ])
  expect(post).not.toHaveBeenCalled()

  await screen.find('input[type=checkbox]').setValue(true)
  await screen.find('.switch').trigger('click')
  await screen.find('.switch').trigger('click')
  post.mockResolvedValueOnce({ code: 200, data: { nickname: '没有登录凭证' } })
  void submit()
  void submit() // while the first is under way
  await flushPromises()
  expect(post.mock.calls).toEqual([
    ['/auth/sms-login', { mobile: '13800138000', code: '1234', version: expect.any(String) }],
  ])
  expect(fail.mock.calls).toEqual([['登录失败']])
  expect(screen.find<HTMLInputElement>('input[aria-label="验证码"]').element.value).toBe('1234')
  screen.unmount()
})

it('says which code counts to whoever was sent two and typed the first', async () => {
  vi.useFakeTimers()
  const screen = await openScreen()
  await screen.find('.switch').trigger('click')
  await typeInto(screen, '手机号', '13733330041')
  await screen.find('input[type=checkbox]').setValue(true)
  const told: (string | undefined)[] = []
  for (const code of ['565192', '770400']) {
    post.mockResolvedValueOnce({ code: 200 })
    await screen.find('.sms-code button').trigger('click')
    await vi.advanceTimersByTimeAsync(61_000)
    await typeInto(screen, '验证码', code)
    post.mockResolvedValueOnce({ code: 400, message: '验证码错误' })
    await screen.find('form').trigger('submit')
    await flushPromises()
    told.push(screen.find('[role=alert]').exists() ? screen.find('[role=alert]').text() : undefined)
  }
  expect(told).toEqual([undefined, '收到多条短信时，请填写最新一条里的验证码'])
  expect(fail.mock.calls).toEqual([['验证码错误'], ['验证码错误']])
  screen.unmount()
  vi.useRealTimers()
})

it.each([
  ['the code comes next', '.sms-code button', '验证码'],
  ['so it does for whoever ticks the agreement', 'input[type=checkbox]', '验证码'],
  ['whoever writes an invitation code goes on with it', 'input[aria-label="邀请码"]', '邀请码'],
])('once the text message is on its way, %s', async (_case, place, next) => {
  const screen = await openScreen()
  await screen.find('.switch').trigger('click')
  await typeInto(screen, '手机号', '13800138000')
  let answer = (_sent: object): void => undefined
  post.mockReturnValueOnce(
    new Promise((resolve) => {
      answer = resolve
    }),
  )
  await screen.find('.sms-code button').trigger('click')
  ;(document.activeElement as HTMLElement).blur()
  screen.find<HTMLElement>(place).element.focus()
  answer({ code: 200 })
  await flushPromises()
  expect(document.activeElement?.getAttribute('aria-label')).toBe(next)
  screen.unmount()
})

it('a scan that comes while a sign-in by phone is under way leaves a new code, not a used one', async () => {
  const screen = await openScreen()
  await screen.find('.switch').trigger('click')
  for (const [label, text] of [
    ['手机号', '13800138000'],
    ['验证码', '1234'],
  ] as const)
    await typeInto(screen, label, text)
  await screen.find('input[type=checkbox]').setValue(true)
  let refuse = (_error: Error): void => undefined
  post.mockReturnValueOnce(
    new Promise((_resolve, reject) => {
      refuse = reject
    }),
  )
  void screen.find('form').trigger('submit')
  await screen.find('.switch').trigger('click')
  const used = screen.findComponent(WechatQrLogin)
  used.vm.$emit('success', { token: 'scanned' })
  await flushPromises()
  refuse(new Error('验证码错误'))
  await flushPromises()
  expect([used.exists(), screen.findComponent(WechatQrLogin).exists(), fail.mock.calls]).toEqual([
    false,
    true,
    [['验证码错误']],
  ])
  screen.unmount()
})
