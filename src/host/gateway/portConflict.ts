import type { GatewayStartAnswer } from '#bridge/gateway.ts'
import { updateRuntimeConfig } from '../config/runtimeConfig.ts'
import { createGatewayAuthToken } from '../config/gatewayToken.ts'
import { createEdit } from '../config/values.ts'
import { logLine } from '../core/launcherLog.ts'
import { machine } from '../core/machine.ts'
import type { Variables } from '../runtime/environment.ts'
import { clearCurrentDashboardUrl } from './consoleAddress.ts'
import { resolveGatewayConnectionInfo, type GatewayConnectionInfo } from './connectionInfo.ts'
import { readWindowsGatewayLockState } from './lockFile.ts'
import { isServedByAnotherUser } from './portOwner.ts'
import { isPortFree } from './probes.ts'
import {
  isGatewayProcess,
  listLikelyDiriDuzuGatewayProcesses,
  listListeningPortPids,
  readProcessCommand,
} from './processDiscovery.ts'
import { runningGatewayPid } from './trackedProcess.ts'
import { isPidAliveSync } from './windowsProcess.ts'

/** The name is empty when the system does not tell, as of other users' programs. */
export type PortHolder = { program: string }

/** The system keeps ranges of a hundred ports, often several in a row. */
const MOST_PORTS_TRIED = 1000

/** The last owner of the lock that was looked at, by what the lock says of it: asking the system takes long, and this is asked often. */
let known = { lock: '', isGateway: false, until: 0 }
/** A system that had no answer may have one later. */
const ASK_AGAIN_MS = 30_000

/**
 * A crash leaves the lock behind, and the system gives its process number to another program. In turn, systems clean the
 * folder of the lock after some days, while the gateway works on.
 */
export function isOwnGatewayAlive(env?: Variables): boolean {
  if (runningGatewayPid() !== null) return true
  const { pid, raw } = readWindowsGatewayLockState(env)
  if (!isPidAliveSync(pid)) return false
  if (known.lock !== raw || machine().steadyNow() >= known.until) {
    const isGateway = isGatewayProcess(pid!, resolveGatewayConnectionInfo().port)
    // What tells nothing says nothing against it: a gateway at work would be ended for that.
    known = {
      lock: raw,
      isGateway: isGateway ?? true,
      until: isGateway === undefined ? machine().steadyNow() + ASK_AGAIN_MS : Infinity,
    }
  }
  return known.isGateway
}

/** Who holds the gateway's port when it is neither our gateway nor another one that this user may end. */
export function findForeignPortHolder({ url, port }: GatewayConnectionInfo, env: Variables): PortHolder | undefined {
  const mayBeOurs = !isServedByAnotherUser(url)
  if (mayBeOurs && (isOwnGatewayAlive(env) || listLikelyDiriDuzuGatewayProcesses(port).some(({ pid }) => mayEnd(pid))))
    return undefined
  const pid = listListeningPortPids(port).find((holder) => holder !== process.pid)
  return { program: pid === undefined ? '' : nameProgram(readProcessCommand(pid), pid) }
}

function mayEnd(pid: number): boolean {
  try {
    return process.kill(pid, 0)
  } catch {
    return false
  }
}

/** "python3（进程 4711）", without what the program was given: that may hold a secret. */
function nameProgram(commandLine: string, pid: number): string {
  const [, quoted, plain = ''] = /^(?:"([^"]+)"|(\S+))/.exec(commandLine) ?? []
  const name = (quoted ?? plain).split(/[\\/]/).at(-1) ?? ''
  return name === '' ? '' : `${name}（进程 ${pid}）`
}

/** The answer of a start that found somebody else on its port, or a port that the system keeps, with another port to go to. */
export async function answerPortConflict(port: number, holder?: PortHolder): Promise<GatewayStartAnswer> {
  const last = Math.min(port + MOST_PORTS_TRIED, 65_535)
  let freePort = port + 1
  while (freePort <= last && !(await isPortFree(freePort))) freePort++
  const program = holder?.program ?? ''
  return {
    success: false,
    url: '',
    error: holder
      ? `端口 ${port} 正被${program ? ` ${program}` : '其他程序'}占用，后台服务无法启动。请关闭该程序后重试，或改用其他端口`
      : `端口 ${port} 被系统保留，后台服务无法启动。请改用其他端口`,
    portConflict: { port, program, freePort: freePort <= last ? freePort : 0 },
  }
}

/** The user's way on when another program keeps the port. That program may have heard the token, so there is a new one. */
export function moveGateway(port: unknown): void {
  if (typeof port !== 'number' || !Number.isInteger(port) || port < 1024 || port > 65_535)
    throw new Error('端口无效，请选择 1024 到 65535 之间的端口')
  const token = createGatewayAuthToken()
  updateRuntimeConfig((config) => {
    createEdit().section(config, 'gateway').port = port
    createEdit().section(config, 'gateway', 'auth').token = token
  })
  clearCurrentDashboardUrl()
  logLine(`Gateway 端口已改为 ${port}`)
}
