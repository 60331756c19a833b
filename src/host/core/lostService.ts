import { singleFlight } from '#shared/async.ts'
import { explainTechnicalText } from '#shared/failureText.ts'
import { messageOf } from './failures.ts'
import { httpRequest } from './httpClient.ts'
import { logLine } from './launcherLog.ts'
import { machine } from './machine.ts'
import { deriveApiBaseUrlFallback } from './makerService.ts'

const LONGEST_LOOK_MS = 3000
/** The page asks after each request that failed, and some go out every few seconds. */
const KNOWN_FOR_MS = 20_000
/** What only the user, or whoever looks after the network, can mend. Of a line that is down the page knows by itself. */
const LASTING = /certificate|tunnel/i

/** The proxy that this client was started with, without what it may know of its users. */
export function nameOfficeProxy(): string {
  const { NODE_USE_ENV_PROXY, https_proxy, http_proxy } = machine().env
  return (NODE_USE_ENV_PROXY && URL.parse(https_proxy || http_proxy || '')?.host) || ''
}

let known = { reason: '', until: 0 }

export const explainLostService = singleFlight(async (): Promise<string> => {
  if (machine().steadyNow() >= known.until) {
    const reason = await findReason()
    if (reason && reason !== known.reason) logLine(`服务无法访问：${reason}`, 'stderr')
    known = { reason, until: machine().steadyNow() + KNOWN_FOR_MS }
  }
  if (LASTING.test(known.reason)) return explainTechnicalText(known.reason)
  const proxy = nameOfficeProxy()
  return known.reason && proxy ? `无法通过网络代理 ${proxy} 连接，请检查网络；代理设置更改后请重新打开 quelvar` : ''
})

async function findReason(): Promise<string> {
  try {
    const { body } = await httpRequest(deriveApiBaseUrlFallback(), {
      method: 'HEAD',
      idleTimeoutMs: LONGEST_LOOK_MS,
      followRedirects: false,
    })
    body.destroy()
    return ''
  } catch (error) {
    return messageOf(error)
  }
}
