import { launcher } from '../launcher/launcher.ts'
import { pageRouter } from '../launcher/pageRouter.ts'
import { allowDashboardEntry } from '../session/dashboardEntry.ts'

/** How long the gateway's console may take to answer after its start. */
function resolveDashboardServiceWaitPolicy(platform: string): { checks: number; pauseMs: number } {
  if (platform === 'darwin') return { checks: 18, pauseMs: 1000 }
  return platform === 'win32' ? { checks: 30, pauseMs: 1000 } : { checks: 12, pauseMs: 750 }
}

/** Another program holds the gateway's port; the gateway can go to the one that is free. */
export class PortTaken extends Error {
  readonly freePort: number
  constructor(message: string, freePort: number) {
    super(message)
    this.freePort = freePort
  }
}

/** Starts the gateway, or takes the running one, and waits until its console answers. With a port it moves there for good. */
export async function startGateway({
  platform,
  port,
  announce,
}: {
  platform: string
  port?: number
  announce: (url: string) => void
}): Promise<void> {
  const answer = await launcher().start?.({ reason: 'setup-run-step4', ...(port && { port }) })
  if (!answer?.success || !answer.url) {
    const text = answer?.error || '未能启动 DiriDuzu 服务'
    throw answer?.portConflict ? new PortTaken(text, answer.portConflict.freePort) : new Error(text)
  }
  announce(answer.url)
  if (answer.serviceAccessible === true || (await waitForDashboardServiceReachable(answer.url, platform))) return
  throw new Error('DiriDuzu 网关未真正启动成功，请检查日志后重试')
}

async function waitForDashboardServiceReachable(url: string, platform: string): Promise<boolean> {
  const { checks, pauseMs } = resolveDashboardServiceWaitPolicy(platform)
  for (let check = 1; check <= checks; check++) {
    const report = await launcher().checkService?.(url)
    if (report?.accessible) return true
    if (check < checks)
      await new Promise((resolve) => {
        setTimeout(resolve, pauseMs)
      })
  }
  return false
}

/** The workbench lets in whoever setup sends, once. */
export async function enterWorkbench(): Promise<void> {
  allowDashboardEntry()
  await pageRouter().push('/dashboard/chat')
}
