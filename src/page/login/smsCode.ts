import { onScopeDispose, ref } from 'vue'
import { useLack } from '../look/lack.ts'
import { describeFailure, toast } from '../look/toast.ts'
import { sendSmsCode } from '../service/auth.ts'

const RESEND_SECONDS = 60

/** A number and the code that it was sent, with a pause between two of them. What is not right is told at its field. */
export function useSmsCode<Form extends { phone: string; code: string }>(form: Form) {
  const lack = useLack(form)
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
    timer = setInterval(() => {
      if (--countdown.value <= 0) stopCountdown()
    }, 1000)
  }
  onScopeDispose(stopCountdown)

  function readMobile(): string {
    const mobile = form.phone.trim()
    if (/^1\d{10}$/.test(mobile)) return mobile
    lack.tell({ field: 'phone', text: '请输入正确的 11 位手机号' })
    return ''
  }
  function read(): { mobile: string; code: string } | undefined {
    const mobile = readMobile()
    const code = form.code.trim()
    if (mobile && !code) lack.tell({ field: 'code', text: '请输入验证码' })
    return mobile && code ? { mobile, code } : undefined
  }

  /** A text message can come late: whoever asked for another one then mostly types the first, which counts no longer. */
  const askedFor: string[] = []
  function explainRefusal(text: string): void {
    const codes = askedFor.filter((mobile) => mobile === form.phone.trim()).length
    if (codes > 1 && text.includes('验证码'))
      lack.tell({ field: 'code', text: '收到多条短信时，请填写最新一条里的验证码' })
  }

  async function sendCode(): Promise<void> {
    const mobile = readMobile()
    if (mobile === '' || countdown.value > 0 || sendingCode.value) return
    sendingCode.value = true
    try {
      await sendSmsCode(mobile)
      askedFor.push(mobile)
      startCountdown()
      toast.success('验证码发送成功')
    } catch (error) {
      toast.error(describeFailure(error, '验证码发送失败'))
    } finally {
      sendingCode.value = false
    }
  }
  return { lack, read, explainRefusal, sendingCode, countdown, sendCode, stopCountdown }
}
