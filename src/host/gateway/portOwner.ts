import fs from 'node:fs'
import { isIPv4 } from 'node:net'
import { isMac, isWindows } from '../core/machine.ts'
import { runCommandSync } from '../runtime/commands.ts'
import { getWindowsSystemExecutablePath } from '../runtime/windowsSystem.ts'
import { listListeningPortPids } from './processDiscovery.ts'

export const FOREIGN_GATEWAY_TEXT = '后台服务的端口正被这台电脑的其他用户占用，请重启客户端并改用其他端口'

/**
 * Whether another user of this machine serves the gateway's port. Any program can take it while the gateway is away, and
 * say yes to everything: the token and the user's messages are only for a program of the user's own.
 */
export function isServedByAnotherUser(gatewayUrl: string): boolean {
  const { hostname, port: portText } = new URL(gatewayUrl)
  const port = Number(portText)
  if (isWindows()) return isInAnotherSession(listListeningPortPids(port))
  const user = process.geteuid!()
  if (isMac()) {
    // This system shows people only their own programs. A tool that fails says nothing of others.
    const own = runCommandSync('lsof', ['-nP', '-a', '-u', String(user), `-iTCP:${port}`, '-sTCP:LISTEN', '-t'], {
      timeout: 3000,
    })
    return own.error === null && own.stdout.trim() === '' && isAnybodyThere(port)
  }
  try {
    const tables = ['/proc/net/tcp', '/proc/net/tcp6']
      .filter((file) => fs.existsSync(file))
      .map((file) => fs.readFileSync(file, 'utf8'))
    const owners = findServingUsers(tables.join('\n'), hostname, port)
    return owners.some((owner) => owner !== user)
  } catch {
    // A system that keeps its list to itself tells nobody who is there.
    return false
  }
}

/** On a Mac, for the programs of all users. Who has let go of the port may have kept those who had come. */
const isAnybodyThere = (port: number): boolean =>
  runCommandSync('netstat', ['-an', '-p', 'tcp'], { timeout: 3000 })
    .stdout.split('\n')
    .map((row) => row.trim().split(/\s+/))
    .some(([, , , local = '', , state = '']) => local.endsWith(`.${port}`) && ['LISTEN', 'ESTABLISHED'].includes(state))

/** Stands before everything secret that is said there. */
export function expectOwnPort(gatewayUrl: string): void {
  if (isServedByAnotherUser(gatewayUrl)) throw new Error(FOREIGN_GATEWAY_TEXT)
}

const SERVING = new Set(['01', '0A'])

/**
 * The users behind a port in the kernel's list of sockets. Accepted connections count too: a program could let go of
 * the port and keep who had come, while the real gateway takes its place.
 */
export function findServingUsers(table: string, host: string, port: number): number[] {
  const mark = `:${port.toString(16).toUpperCase().padStart(4, '0')}`
  const sockets = table
    .split('\n')
    .map((line) => line.trim().split(/\s+/))
    // One without an inode has not been accepted yet, and belongs to nobody.
    .filter(
      ([, local = '', , state = '', , , , , , inode]) => local.endsWith(mark) && SERVING.has(state) && inode !== '0',
    )
  const address = isIPv4(host) ? Buffer.from(host.split('.').map(Number).reverse()).toString('hex').toUpperCase() : ''
  const exact = sockets.filter(([, local]) => local!.endsWith(address + mark))
  return (exact.length > 0 ? exact : sockets).map((fields) => Number(fields[7]))
}

/** Each user has a session of their own, and an elevated program stays in its user's. What the tools don't tell counts as ours. */
function isInAnotherSession(pids: number[]): boolean {
  const own = readWindowsSession(process.pid)
  return (
    own !== '' && pids.length > 0 && pids.map(readWindowsSession).every((session) => session !== '' && session !== own)
  )
}

const readWindowsSession = (pid: number): string =>
  /^"[^"]*","\d+","[^"]*","(\d+)"/m.exec(
    runCommandSync(getWindowsSystemExecutablePath('tasklist.exe'), ['/FI', `PID eq ${pid}`, '/FO', 'CSV', '/NH'], {
      timeout: 4000,
    }).stdout,
  )?.[1] ?? ''
