import { nextTick, reactive, watch } from 'vue'
import { launcher } from '../../launcher/launcher.ts'
import { describeFailure } from '../../look/toast.ts'
import { readWebAddress } from '../caseFacts.ts'
import type { CaseForm } from './caseForm.ts'
import { uploadCaseFile } from './uploads.ts'

/** The host's picture of a page as a file. */
function toPictureFile({ mimeType = '', base64 = '' }: { mimeType?: string; base64?: string }): File {
  const text = base64.replace(/^data:.*?;base64,/, '').trim()
  if (!text) throw new Error('网页截图数据为空')
  const type = mimeType.trim() || 'image/jpeg'
  return new File(
    [Uint8Array.from(atob(text), (letter) => letter.charCodeAt(0))],
    `website-cover-${Date.now()}${type === 'image/png' ? '.png' : '.jpg'}`,
    { type },
  )
}

/**
 * The cover of a web page is a picture of that page. It is taken when its address is there, never while somebody types,
 * and belongs to that address: with another one it goes.
 */
export function useWebsiteCover(form: CaseForm, closing: AbortSignal) {
  const state = reactive({
    isCapturing: false,
    /** The user brings a picture of their own. */ isByHand: false,
    failure: '',
  })
  let capturedAddress = form.mode === 'website' && form.coverImage ? form.referenceLink.trim() : ''
  let running: AbortController | undefined

  function cancel(): void {
    running?.abort()
    running = undefined
    state.isCapturing = false
  }
  closing.addEventListener('abort', cancel)

  /** `force` takes a new picture where there is one, or one on its way. */
  async function capture({ force = false } = {}): Promise<void> {
    const address = form.referenceLink.trim()
    if (closing.aborted || form.mode !== 'website' || state.isByHand || !readWebAddress(address)) return
    if (!force && (running || (form.coverImage && capturedAddress === address))) return
    const { captureWebsiteCover, cancelWebsiteCoverCapture } = launcher()
    if (!captureWebsiteCover) {
      state.failure = '当前客户端暂不支持自动截取网页封面，请升级或重启客户端'
      return
    }
    cancel()
    const { signal } = (running = new AbortController())
    const requestId = crypto.randomUUID()
    signal.addEventListener('abort', () => void cancelWebsiteCoverCapture?.({ requestId }).catch(() => undefined))
    Object.assign(state, { isCapturing: true, failure: '' })
    try {
      const picture = await captureWebsiteCover({ url: address, requestId })
      if (!signal.aborted && !picture.success && !picture.canceled) throw new Error(picture.error || '网页封面截取失败')
      const cover =
        signal.aborted || !picture.success
          ? ''
          : await uploadCaseFile(toPictureFile(picture), '网页封面上传成功但未返回地址', signal, {
              fileStem: 'case-website-cover',
            })
      if (cover) [form.coverImage, capturedAddress] = [cover, address]
    } catch (error) {
      if (signal.aborted) return
      form.coverImage = capturedAddress = ''
      state.failure = describeFailure(error, '网页封面生成失败，请稍后重试')
    } finally {
      if (!signal.aborted) running = undefined
      if (!running) state.isCapturing = false
    }
  }

  watch(
    () => form.referenceLink.trim(),
    (address) => {
      if (form.mode !== 'website') return
      cancel()
      state.failure = ''
      if (!state.isByHand && address !== capturedAddress) form.coverImage = ''
    },
  )
  watch(
    () => form.mode,
    (mode) => {
      cancel()
      Object.assign(state, { isByHand: false, failure: '' })
      capturedAddress = ''
      if (mode === 'website') void nextTick(capture)
    },
  )
  void nextTick(capture)

  return Object.assign(state, {
    capture,
    bringOwn(): void {
      cancel()
      Object.assign(state, { isByHand: true, failure: '' })
      form.coverImage = capturedAddress = ''
    },
    /** Before the form is sent: the picture shows the page that is named. */
    async ensure(): Promise<void> {
      if (
        form.mode === 'website' &&
        !state.isByHand &&
        (!form.coverImage || capturedAddress !== form.referenceLink.trim())
      )
        await capture({ force: true })
    },
  })
}
export type WebsiteCover = ReturnType<typeof useWebsiteCover>
