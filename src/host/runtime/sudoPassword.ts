import type { SudoRequest } from '#bridge/runtime.ts'
import { announce, onPageMessage } from '../core/announce.ts'
import { machine } from '../core/machine.ts'
import { rememberSecret } from '../core/redact.ts'
import { mainWindow } from '../core/shellAccess.ts'
import { buildEnv } from './environment.ts'

const VERIFY_LIMIT_MS = 8000
const WRONG_PASSWORD = '密码错误，请重试'

/** In memory for the rest of the run; never in a file, a log line, an error or on a command line. */
let verifiedSudoPassword: string | undefined
let lastTurn: Promise<unknown> = Promise.resolve()

/**
 * Asks the user for the administrator password until the system accepts it. Fails with "user_cancelled".
 * The page holds one request at a time, so requests take turns; the first verified answer serves them all.
 */
export function requestSudoPassword(reason: string): Promise<string> {
  const turn = lastTurn.then(() => verifiedSudoPassword ?? askForPassword(reason))
  lastTurn = turn.catch(() => {})
  return turn
}

async function askForPassword(message: string): Promise<string> {
  const id = String(machine().now())
  for (let error: string | null = null; ; error = WRONG_PASSWORD) {
    const password = await askPage({ id, message, error })
    rememberSecret(password)
    if (await isPasswordAccepted(password)) return (verifiedSudoPassword = password)
  }
}

function askPage(request: SudoRequest): Promise<string> {
  return new Promise((resolve, reject) => {
    const window = mainWindow()
    const cancelled = () => settle(() => reject(new Error('user_cancelled')))
    const releases = [
      onPageMessage('sudoResponse', (response) => {
        if (response?.id !== request.id) return
        if (response.cancel) cancelled()
        else settle(() => resolve(String(response.password ?? '')))
      }),
      // The dialog is lost with its page; a request that nobody sees would hold every later one.
      window?.onClosed(cancelled),
      window?.onPageGone(cancelled),
      window?.onPageReplaced(cancelled),
    ]
    function settle(end: () => void) {
      for (const release of releases.splice(0)) release?.()
      end()
    }
    if (window) announce('onSudoRequest', request)
    else cancelled()
  })
}

/** "-k" makes the tool forget what it accepted before, so that this password is really tested. */
function isPasswordAccepted(password: string): Promise<boolean> {
  return new Promise((resolve) => {
    const child = machine().spawn('sudo', ['-S', '-k', '-v'], { env: buildEnv(), stdio: ['pipe', 'ignore', 'ignore'] })
    const timer = setTimeout(() => {
      child.kill()
      resolve(false)
    }, VERIFY_LIMIT_MS)
    const settle = (accepted: boolean) => {
      clearTimeout(timer)
      resolve(accepted)
    }
    child.on('error', () => settle(false))
    child.on('exit', (code) => settle(code === 0))
    child.stdin.on('error', () => {})
    child.stdin.end(`${password}\n`)
  })
}
