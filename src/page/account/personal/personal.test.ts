import { flushPromises, mount } from '@vue/test-utils'
import { createPinia, setActivePinia } from 'pinia'
import { beforeEach, expect, it, vi } from 'vitest'
import { request } from '../../service/request.ts'
import { useUserStore } from '../../session/user.ts'
import { describeAccount } from './account.ts'
import ProfileDialog from './ProfileDialog.vue'

it.each([
  [
    { nickname: ' 小满 ', username: 'xiaoman' },
    { name: '小满', initial: '小', id: 'xiaoman' },
  ],
  [
    { username: 'bo', phone: '138' },
    { name: 'bo', initial: 'B', id: 'bo' },
  ],
  [{ userId: 7 }, { name: '当前用户', initial: '当', id: 'ID 7' }],
  [{}, { name: '当前用户', initial: '当', id: '个人中心' }],
])('%j is called %j', (user, account) =>
  expect(describeAccount({ nickname: '', username: '', phone: '', userId: '', ...user })).toEqual(account),
)

const put = vi.spyOn(request, 'put')
beforeEach(() => {
  setActivePinia(createPinia())
  useUserStore().$patch({ token: 't', userId: 7, nickname: '小满', avatar: 'https://a.example/1.png' })
  vi.spyOn(request, 'get').mockResolvedValue({ code: 200, data: [] })
})

it('a new name is kept once the service has it, and never by whoever signs in meanwhile', async () => {
  const dialog = mount(ProfileDialog, {
    props: { fallback: '小' },
    global: { stubs: { teleport: true, iconfont: true } },
  })
  const user = useUserStore()
  const confirm = () => dialog.findAll('button').find((button) => button.text() === '确定')!
  const type = (name: string) => dialog.get('#profile-name').setValue(name)
  await flushPromises()
  await type(' 小满 ')
  expect(confirm().attributes('disabled')).toBeDefined()

  await type('晚舟 ')
  put.mockResolvedValueOnce({ code: 500, message: '忙' })
  await confirm().trigger('click')
  await flushPromises()
  expect([put.mock.calls[0], user.nickname]).toEqual([
    ['/user/avatar', { avatar: 'https://a.example/1.png', nickname: '晚舟' }],
    '小满',
  ])

  const late = Promise.withResolvers<object>()
  put.mockReturnValueOnce(late.promise)
  await confirm().trigger('click')
  user.clearSession()
  user.$patch({ token: 'u', userId: 8, nickname: '阿宁' })
  late.resolve({ code: 200 })
  await flushPromises()
  expect([user.nickname, user.profileOverride.nickname]).toEqual(['阿宁', ''])
})
