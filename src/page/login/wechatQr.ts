import { onScopeDispose, reactive } from 'vue'
import { readRecord, readText } from '#shared/values.ts'
import type { UnknownRecord } from '#shared/values.ts'
import { describeFailure } from '../look/toast.ts'
import {
  checkWechatLoginStatus,
  getWechatQrcode,
  normalizeWechatOaLoginStatus,
  normalizeWechatOaQrSession,
  resolveWechatOaLoginPayload,
} from '../service/auth.ts'
import type { WechatOaLoginStatus } from '../service/auth.ts'

const POLL_INTERVAL_MS = 2000
const QR_EXPIRE_MS = 300_000
/** One lost answer is no news; from the third in a row on the user is told. */
const POLL_WARNING_THRESHOLD = 3

export type WechatAuthInfo = { openid: string; unionid: string; sceneStr: string }
export type WechatQrOutcome = {
  success: (payload: UnknownRecord) => void
  needBindPhone: (info: WechatAuthInfo) => void
}

/**
 * Fetches a sign-in code and asks every 2 s what has become of its scan, until there is an outcome or
 * the code expires. Whatever belongs to an older code is dropped when it arrives.
 */
export function useWechatQr({ success, needBindPhone }: WechatQrOutcome) {
  const state = reactive({
    loading: false,
    imageReady: false,
    error: '',
    pollNotice: '',
    status: 'WAITING' as WechatOaLoginStatus,
    qrcodeUrl: '',
    sceneStr: '',
  })
  let pollTimer: ReturnType<typeof setTimeout> | undefined
  let expireTimer: ReturnType<typeof setTimeout> | undefined
  let requestGeneration = 0
  let consecutivePollFailures = 0

  function stopTimers(): void {
    clearTimeout(pollTimer)
    clearTimeout(expireTimer)
  }
  /** Everything that is still under way for the current code comes to nothing. */
  function abandonCode(): void {
    requestGeneration++
    stopTimers()
  }

  async function loadQrCode(): Promise<void> {
    abandonCode()
    const generation = requestGeneration
    consecutivePollFailures = 0
    Object.assign(state, {
      loading: true,
      imageReady: false,
      error: '',
      pollNotice: '',
      status: 'WAITING',
      qrcodeUrl: '',
      sceneStr: '',
    })
    try {
      const session = normalizeWechatOaQrSession(await getWechatQrcode())
      if (generation !== requestGeneration) return
      if (!session.sceneStr || !session.qrcodeUrl) throw new Error('二维码数据不完整，请重试')
      Object.assign(state, session)
      expireTimer = setTimeout(expire, QR_EXPIRE_MS)
      schedulePoll(generation)
    } catch (error) {
      if (generation === requestGeneration) state.error = describeFailure(error, '二维码加载失败，请重试')
    } finally {
      if (generation === requestGeneration) state.loading = false
    }
  }

  function expire(): void {
    abandonCode()
    state.status = 'EXPIRED'
    state.pollNotice = ''
  }

  function schedulePoll(generation: number): void {
    pollTimer = setTimeout(() => void pollStatus(generation), POLL_INTERVAL_MS)
  }

  async function pollStatus(generation: number): Promise<void> {
    try {
      const answer = readRecord(await checkWechatLoginStatus(state.sceneStr))
      if (generation === requestGeneration) takeStatus(answer, generation)
    } catch (error) {
      if (generation === requestGeneration) retryPoll(generation, describeFailure(error, '网络波动，正在自动重试...'))
    }
  }

  function retryPoll(generation: number, notice: string): void {
    if (++consecutivePollFailures >= POLL_WARNING_THRESHOLD) state.pollNotice = notice
    schedulePoll(generation)
  }

  function takeStatus(answer: UnknownRecord, generation: number): void {
    const status = normalizeWechatOaLoginStatus(answer.status)
    const payload = resolveWechatOaLoginPayload(answer)
    const info = { openid: readText(answer.openid), unionid: readText(answer.unionid), sceneStr: state.sceneStr }

    if (status === 'UNKNOWN') return retryPoll(generation, '登录状态暂时无法确认，正在自动重试...')
    if (status !== 'WAITING') stopTimers()
    if (status === 'SUCCESS' && !readText(payload?.token))
      return void (state.error = '登录结果不完整，请刷新二维码重试')
    if (status === 'NEED_BIND' && !info.openid) return void (state.error = '扫码结果不完整，请刷新二维码重试')

    consecutivePollFailures = 0
    state.pollNotice = ''
    state.status = status
    if (status === 'WAITING') schedulePoll(generation)
    if (status === 'SUCCESS' && payload) success(payload)
    if (status === 'NEED_BIND') needBindPhone(info)
  }

  function handleImageError(): void {
    abandonCode()
    Object.assign(state, { loading: false, imageReady: false, error: '二维码图片加载失败，请检查网络后重试' })
  }

  onScopeDispose(abandonCode)
  return { state, loadQrCode, handleImageError }
}
