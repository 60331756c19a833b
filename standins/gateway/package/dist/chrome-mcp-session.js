// Talks to a Chrome DevTools MCP server, which drives the user's own Chrome.
import { spawn } from 'node:child_process'
import os from 'node:os'
import path from 'node:path'
import { VERSION } from './version.js'

const DEFAULT_CHROME_MCP_COMMAND = 'chrome-devtools-mcp'
const CALL_TIMEOUT_MS = 30_000

/** Where the server may put files that the gateway then reads. */
export const resolvePreferredTmpDir = () => path.join(os.tmpdir(), 'diriduzu')

/** Without routing, tools act on the page that was selected last. */
const buildChromeMcpArgs = (options) => [...(options.args ?? []), '--autoConnect', '--no-page-id-routing', '--no-usage-statistics']

/** Lines of JSON over the standard streams of a child process. */
class StdioTransport {
  constructor({ command, args, env }) {
    Object.assign(this, { command, args, env, pending: new Map(), nextId: 1, errors: '' })
  }

  async start() {
    const child = spawn(this.command, this.args, { env: this.env, stdio: ['pipe', 'pipe', 'pipe'], windowsHide: true })
    this.child = child
    let buffer = ''
    child.stdout.setEncoding('utf8').on('data', (chunk) => {
      const lines = (buffer + chunk).split('\n')
      buffer = lines.pop()
      for (const line of lines) this.read(line)
    })
    child.stderr.setEncoding('utf8').on('data', (chunk) => { this.errors = (this.errors + chunk).slice(-2000) })
    child.stdin.on('error', () => {})
    child.on('close', (code) => this.fail(new Error(`the Chrome MCP server ended (${code})${this.errors ? `: ${this.errors.trim()}` : ''}`)))
    await new Promise((resolve, reject) => { child.once('spawn', resolve); child.once('error', reject) })
    child.on('error', (error) => this.fail(error))
  }

  read(line) {
    let message
    try {
      message = JSON.parse(line)
    } catch {
      return
    }
    const call = this.pending.get(message.id)
    if (!call) return
    this.pending.delete(message.id)
    if (message.error) call.reject(new Error(message.error.message))
    else call.resolve(message.result)
  }

  fail(error) {
    this.closed = true
    for (const call of this.pending.values()) call.reject(error)
    this.pending.clear()
  }

  request(method, params, timeoutMs = CALL_TIMEOUT_MS) {
    if (this.closed) return Promise.reject(new Error('the Chrome MCP server is not running'))
    const id = this.nextId
    this.nextId += 1
    return new Promise((resolve, reject) => {
      const timer = setTimeout(() => { this.pending.delete(id); reject(new Error(`${method} timed out after ${timeoutMs}ms`)) }, timeoutMs)
      const settle = (end) => (value) => { clearTimeout(timer); end(value) }
      this.pending.set(id, { resolve: settle(resolve), reject: settle(reject) })
      this.send({ id, method, params })
    })
  }

  send(message) {
    this.child.stdin.write(`${JSON.stringify({ jsonrpc: '2.0', ...message })}\n`)
  }

  close() {
    this.fail(new Error('the Chrome MCP session was closed'))
    this.child?.kill()
  }
}

async function createRealSession(options) {
  const command = options.command ?? DEFAULT_CHROME_MCP_COMMAND
  const transport = new StdioTransport({
    command,
    args: buildChromeMcpArgs(options),
    env: process.env,
  })
  await transport.start()
  await transport.request('initialize', { protocolVersion: '2025-06-18', capabilities: {}, clientInfo: { name: 'diriduzu', version: VERSION } })
  transport.send({ method: 'notifications/initialized' })
  return transport
}

let session = null

export async function openChromeMcpSession(options = {}) {
  if (session && !session.closed) return session
  session = await createRealSession(options)
  return session
}

export function closeChromeMcpSession() {
  session?.close()
  session = null
}

/** One tool of the server; its answer as text. */
export async function callChromeMcpTool(name, args = {}, timeoutMs = undefined) {
  const open = await openChromeMcpSession()
  const result = await open.request('tools/call', { name, arguments: args }, timeoutMs)
  const answer = (result.content ?? []).filter((block) => block.type === 'text').map((block) => block.text).join('\n')
  if (result.isError) throw new Error(answer || `${name} failed`)
  return answer
}

/** The open tabs: the server lists them as "<number>: <address> [selected]", or with "<title> (<address>)". */
export async function listChromeMcpTabs(timeoutMs = undefined) {
  const answer = await callChromeMcpTool('list_pages', {}, timeoutMs)
  return [...answer.matchAll(/^\s*(\d+):\s+(.*?)(\s+\[selected\])?\s*$/gm)].map(([, targetId, page, selected]) => {
    const [, title = '', url = page] = /^(.*?) ?\(([a-z][a-z\d+.-]*:.*)\)$/i.exec(page) ?? []
    return { targetId, title, url, selected: Boolean(selected) }
  })
}
