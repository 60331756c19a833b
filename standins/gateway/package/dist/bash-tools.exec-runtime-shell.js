import { execFile, spawn } from 'node:child_process'

const MAX_OUTPUT_CHARACTERS = 60_000
const CAPTURE_TIMEOUT_MS = 10_000
const shellQuote = (value) => `'${value.replaceAll("'", "'\\''")}'`

let capturedEnvironment

/** The environment of the user's login shell: programs started from a desktop do not inherit it. */
export function captureLoginShellEnvironment() {
  capturedEnvironment ??= new Promise((resolve) => {
    if (process.platform === 'win32') return resolve({})
    const captureCommand = `${shellQuote(process.execPath)} -e 'process.stdout.write(JSON.stringify(process.env))'`
    execFile(process.env.SHELL || '/bin/sh', ['-lc', captureCommand], { timeout: CAPTURE_TIMEOUT_MS, maxBuffer: 4_000_000 }, (error, stdout) => {
      resolve(error ? {} : readEnvironment(stdout))
    })
  })
  return capturedEnvironment
}

/** Profiles may print greetings before the environment. */
function readEnvironment(output) {
  try {
    return JSON.parse(output.slice(output.indexOf('{"')))
  } catch {
    return {}
  }
}

/** Runs one command line; ends its whole process group when time is up or the run is stopped. */
export async function runShellCommand({ command, cwd, timeoutMs, signal }) {
  const login = await captureLoginShellEnvironment()
  signal.throwIfAborted()
  const windows = process.platform === 'win32'
  const child = spawn(windows ? process.env.ComSpec || 'cmd.exe' : '/bin/sh', windows ? ['/d', '/s', '/c', command] : ['-c', command], {
    cwd, env: { ...login, ...process.env, PATH: process.env.PATH || login.PATH }, detached: !windows, windowsHide: true, stdio: ['ignore', 'pipe', 'pipe'],
  })
  let output = ''
  const add = (chunk) => {
    output += chunk
    if (output.length > MAX_OUTPUT_CHARACTERS) output = `…${output.slice(-MAX_OUTPUT_CHARACTERS)}`
  }
  child.stdout.setEncoding('utf8').on('data', add)
  child.stderr.setEncoding('utf8').on('data', add)
  let timedOut = false
  const kill = () => {
    try {
      if (windows) spawn('taskkill', ['/PID', String(child.pid), '/T', '/F'], { windowsHide: true }).on('error', () => {})
      else process.kill(-child.pid, 'SIGKILL')
    } catch { /* it ended by itself */ }
  }
  const timer = setTimeout(() => { timedOut = true; kill() }, timeoutMs)
  signal.addEventListener('abort', kill, { once: true })
  try {
    const code = await new Promise((resolve, reject) => { child.on('error', reject); child.on('close', resolve) })
    return { output, code, timedOut, pid: child.pid }
  } finally {
    clearTimeout(timer)
    signal.removeEventListener('abort', kill)
  }
}
