import { readRecord, readText } from '#shared/values.ts'
import type { UnknownRecord } from '#shared/values.ts'
import { RequestError } from '../service/envelope.ts'
import { request } from '../service/request.ts'
import type { RequestOptions } from '../service/request.ts'
import { useUserStore } from '../session/user.ts'

/** What an account screen may send, see `walletApi`. */
export type WalletRequest = (
  url: string,
  options?: Omit<RequestOptions, 'headers'> & { method?: 'GET' | 'POST' | 'PUT' | 'DELETE'; data?: unknown },
) => Promise<unknown>

/** Requests of one account: money that is meant for it never lands on a screen that belongs to another by now. */
export function walletApi(userId: string | number): WalletRequest {
  const user = useUserStore()
  const { token } = user
  const assertAccount = () => {
    if (!token || user.token !== token || user.userId !== userId) throw new Error('账号已切换，请重新打开钱包')
  }
  return async (url, { method = 'GET', data, ...options } = {}) => {
    assertAccount()
    const headers = { satoken: token, Authorization: `Bearer ${token}` }
    const answer = await (method === 'GET' || method === 'DELETE'
      ? request[method === 'GET' ? 'get' : 'delete'](url, { ...options, headers })
      : request[method === 'POST' ? 'post' : 'put'](url, data, { ...options, headers }))
    assertAccount()
    const { code, message, data: content } = readRecord(answer)
    if (code !== 200) throw new RequestError(readText(message) || '钱包请求失败', { code })
    return content
  }
}

type WalletRead = { token: string; userId: string | number; outcome: Promise<UnknownRecord>; replacement?: WalletRead }

/** The latest read under way, shared by all screens. */
let currentRead: WalletRead | undefined

/** Reads the balance into the user store. A forced read answers also for those that began before it. */
export function refreshWallet(force = false): Promise<UnknownRecord> {
  const user = useUserStore()
  const { token, userId } = user
  const running = currentRead?.token === token && currentRead.userId === userId ? currentRead : undefined
  if (running && !force) return running.outcome

  const read: WalletRead = { token, userId, outcome: undefined! }
  const isCurrent = () => currentRead === read
  read.outcome = walletApi(userId)('/user/token/overview')
    .then(readRecord)
    .then(
      (overview) => {
        if (read.replacement) return read.replacement.outcome
        if (isCurrent()) user.applyWalletOverview(overview)
        return overview
      },
      (error: unknown) => {
        if (read.replacement) return read.replacement.outcome
        // What was about to expire may have by now; the balance itself is better old than gone.
        if (isCurrent() && user.token === token && user.userId === userId) user.applyWalletOverview(undefined)
        throw error
      },
    )
    .finally(() => {
      if (isCurrent()) currentRead = undefined
    })
  if (running) running.replacement = read
  currentRead = read
  return read.outcome
}
