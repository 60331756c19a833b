import { messageOf } from '../core/failures.ts'
import { isMac } from '../core/machine.ts'
import { shell } from '../core/shellAccess.ts'

/** The system's word; empty where it keeps none. */
const getMediaAccessStatusSafe = (): Promise<string> =>
  shell()
    .microphone.status()
    .catch(() => '')

/** Only macOS asks its user. Elsewhere the page's own request is enough. */
export async function requestMicrophoneAccess(): Promise<{
  success: boolean
  granted: boolean
  status: string
  error?: string
}> {
  const status = await getMediaAccessStatusSafe()
  if (!isMac() || status === 'granted') return { success: true, granted: status === '' || status === 'granted', status }
  try {
    const isAllowed = await shell().microphone.request()
    const latest = (await getMediaAccessStatusSafe()) || status
    return { success: true, granted: isAllowed || latest === 'granted', status: latest }
  } catch (error) {
    return { success: false, granted: false, status, error: messageOf(error, '麦克风权限检查失败') }
  }
}
