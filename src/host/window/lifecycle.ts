import { recordDiagnosticEvent } from '../core/diagnostics.ts'
import { flushLauncherLogFileQueueSync, flushLauncherLogIpcQueue, logLine } from '../core/launcherLog.ts'
import { machine } from '../core/machine.ts'
import { ignoreFailure, messageOf } from '../core/failures.ts'
import { shell } from '../core/shellAccess.ts'

const WINDOWS_GATEWAY_APP_QUIT_CLEANUP_TIMEOUT_MS = 10_000

/** These only ever go from false to true within a run. */
export const quitState = { applicationQuitInProgress: false, gatewayCleanup: 'none' as 'none' | 'running' | 'finished' }

/** What the quit needs of the parts that hold something. Each step is guarded, so one failure stops no other. */
export type QuitSteps = {
  /** First of all: what polls or waits. */
  stopBrowserConnection(): void
  closeGatewayControl(reason: string): void
  /** Preview server, folder watchers, dictation sessions … */
  closeServices: Array<() => void>
  /** macOS: signals the gateway that this run started, without waiting. */
  terminateOwnGateway(): void
  /** Windows: whether a gateway process, its lock or a process that looks like one remains. */
  isGatewayLeft(): boolean
  /** Windows: ends them. */
  stopGatewayForQuit(): Promise<unknown>
}

function flushLogs(): void {
  flushLauncherLogIpcQueue()
  flushLauncherLogFileQueueSync()
}

export function installApplicationHooks(steps: QuitSteps): void {
  const { app } = shell()
  app.onServiceProcessGone((details) => recordDiagnosticEvent('child-process-gone', details))
  app.onGraphicsProcessCrashed(({ killed }) => recordDiagnosticEvent('gpu-process-crashed', { killed }))
  app.setName('quelvar')
  app.onQuitForUpdate(() => {
    quitState.applicationQuitInProgress = true
  })
  app.onBeforeQuit((request) => prepareQuit(steps, request))
  app.onAllWindowsClosed(() => app.quit())
}

/** Runs each time the application is about to quit, before its windows close. */
function prepareQuit(steps: QuitSteps, request: { refuse(): void }): void {
  ignoreFailure(() => steps.stopBrowserConnection())
  quitState.applicationQuitInProgress = true
  ignoreFailure(() => steps.closeGatewayControl('Application quitting'))
  flushLogs()
  for (const close of steps.closeServices) ignoreFailure(close)

  const { platform } = machine()
  if (platform === 'darwin' && quitState.gatewayCleanup === 'none') {
    ignoreFailure(() => steps.terminateOwnGateway())
    quitState.gatewayCleanup = 'finished'
  }
  if (platform === 'win32') holdForGateway(steps, request)
}

/** Windows keeps files of a running process locked, so the client stays until its gateway is gone or 10 s have passed. */
function holdForGateway(steps: QuitSteps, request: { refuse(): void }): void {
  if (quitState.gatewayCleanup === 'finished') return
  if (quitState.gatewayCleanup === 'running') {
    request.refuse()
    return
  }
  if (!isGatewayLeft(steps)) {
    quitState.gatewayCleanup = 'finished'
    return
  }
  request.refuse()
  quitState.gatewayCleanup = 'running'
  setImmediate(() => void stopGatewayThenExit(steps))
}

/** Whoever cannot tell must not keep the user from quitting. */
function isGatewayLeft(steps: QuitSteps): boolean {
  try {
    return steps.isGatewayLeft()
  } catch {
    return false
  }
}

async function stopGatewayThenExit(steps: QuitSteps): Promise<void> {
  let timer: NodeJS.Timeout | undefined
  const timeUp = new Promise<'time-up'>((resolve) => {
    timer = setTimeout(() => resolve('time-up'), WINDOWS_GATEWAY_APP_QUIT_CLEANUP_TIMEOUT_MS)
  })
  try {
    const outcome = await Promise.race([steps.stopGatewayForQuit(), timeUp])
    if (outcome === 'time-up')
      logLine('app quit cleanup timed out; exiting client after best-effort gateway termination.', 'stderr')
  } catch (error) {
    logLine(`app quit cleanup reported: ${messageOf(error)}`, 'stderr')
  }
  clearTimeout(timer)
  quitState.gatewayCleanup = 'finished'
  setImmediate(() => {
    flushLogs()
    shell().app.exit(0)
  })
}
