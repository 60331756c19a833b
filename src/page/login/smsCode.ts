import { onScopeDispose, ref } from 'vue'
import { describeFailure, toast } from '../look/toast.ts'
import { sendSmsCode } from '../service/auth.ts'

const RESEND_SECONDS = 60

/** The trimmed number, when it is a mobile one; else the user is told and the answer is empty. */
export function checkMobile(phone: string): string {
  const mobile = phone.trim()
  if (/^1\d{10}$/.test(mobile)) return mobile
  toast.warning('请输入正确的 11 位手机号')
  return ''
}

/** Requests SMS codes, with a pause between two. */
export function useSmsCode() {
  const sendingCode = ref(false)
  const countdown = ref(0)
  let timer: ReturnType<typeof setInterval> | undefined

  function stopCountdown(): void {
    clearInterval(timer)
    countdown.value = 0
  }
  function startCountdown(): void {
    stopCountdown()
    countdown.value = RESEND_SECONDS
    timer = setInterval(() => { if (--countdown.value <= 0) stopCountdown() }, 1000)
  }
  onScopeDispose(stopCountdown)

  async function sendCode(phone: string): Promise<void> {
    const mobile = checkMobile(phone)
    if (mobile === '' || countdown.value > 0 || sendingCode.value) return
    sendingCode.value = true
    try {
      await sendSmsCode(mobile)
      startCountdown()
      toast.success('验证码发送成功')
    } catch (error) {
      toast.error(describeFailure(error, '验证码发送失败'))
    } finally {
      sendingCode.value = false
    }
  }
  return { sendingCode, countdown, sendCode, stopCountdown }
}
