import { createPinia, setActivePinia } from 'pinia'
import { beforeEach, expect, it, vi } from 'vitest'
import { request } from '../service/request.ts'
import { useUserStore } from '../session/user.ts'
import { refreshWallet, walletApi } from './wallet.ts'

const get = vi.spyOn(request, 'get')
/** Answers when the test says so. */
function hold() {
  const answers: Array<(data: object) => void> = []
  get.mockImplementation(() => new Promise((resolve) => answers.push((data) => resolve({ code: 200, data }))))
  return answers
}
beforeEach(() => {
  setActivePinia(createPinia())
  useUserStore().$patch({ token: 'a', userId: 7, availableRewardPoints: 5 })
  get.mockReset()
})

it('shares a read under way; a forced one answers for it, and alone writes the balance', async () => {
  const answers = hold()
  const [first, second] = [refreshWallet(), refreshWallet()]
  const forced = refreshWallet(true)
  expect(answers).toHaveLength(2)
  answers[1]!({ availablePoints: 30 })
  await forced
  answers[0]!({ availablePoints: 20 })
  expect(await Promise.all([first, second])).toEqual([{ availablePoints: 30 }, { availablePoints: 30 }])
  expect(useUserStore().availableRewardPoints).toBe(30)
  void refreshWallet()
  expect(answers).toHaveLength(3)
  answers[2]!({})
})

it("keeps one account's money off the next one's screen", async () => {
  const answers = hold()
  const old = refreshWallet()
  useUserStore().$patch({ token: 'b', userId: 8 })
  const next = refreshWallet()
  answers[0]!({ availablePoints: 99 })
  await expect(old).rejects.toThrow('账号已切换，请重新打开钱包')
  answers[1]!({ availablePoints: '12' })
  await next
  expect(useUserStore().availableRewardPoints).toBe(12)
  await expect(walletApi(7)('/user/token/overview')).rejects.toThrow('账号已切换')
  expect(answers).toHaveLength(2)
})

it('a failed read tells why, and forgets what an earlier one said was about to expire', async () => {
  const user = useUserStore()
  user.applyWalletOverview({ availablePoints: 10, expiringPoints7Days: 4 })
  get.mockResolvedValue({ code: 500 })
  await expect(refreshWallet()).rejects.toMatchObject({ message: '钱包请求失败', code: 500 })
  expect([user.availableRewardPoints, user.expiringPoints7Days]).toEqual([10, null])
})
