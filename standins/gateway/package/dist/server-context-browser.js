// The gateway's browser control: the routes behind "browser.request" and the browser tool.
import { randomUUID } from 'node:crypto'
import fs from 'node:fs'
import path from 'node:path'
import { registerTools } from './agent-tools.js'
import * as chromeMcp from './chrome-mcp-session.js'
import { resolveStateDir } from './paths-state.js'
import { GatewayError, record, text, wholeNumber } from './values.js'

const ATTACH_TIMEOUT_MS = 15_000
const ATTACH_STEP_MS = 500

export class BrowserProfileUnavailableError extends GatewayError {
  constructor(message) {
    super('UNAVAILABLE_BROWSER', message)
  }
}

export const formatChromeMcpAttachFailure = (error) => `Could not connect to Chrome: ${error instanceof Error ? error.message : String(error)}`

const state = { running: false }

async function waitForChromeMcpReadyAfterAttach(profile) {
  const deadline = Date.now() + ATTACH_TIMEOUT_MS
  let lastError = new Error('no answer')
  while (Date.now() < deadline) {
    try {
      await chromeMcp.listChromeMcpTabs(ATTACH_TIMEOUT_MS)
      return
    } catch (error) {
      lastError = error
    }
    await new Promise((resolve) => { setTimeout(resolve, ATTACH_STEP_MS) })
  }
  throw new BrowserProfileUnavailableError(`profile "${profile.name}": ${formatChromeMcpAttachFailure(lastError)}`)
}

const requireRunning = () => {
  if (!state.running) throw new BrowserProfileUnavailableError('the browser is not attached; start it first')
}
const targetOf = (body) => {
  const page = Number(text(body.targetId))
  if (!text(body.targetId) || !Number.isInteger(page)) throw new GatewayError('INVALID_REQUEST', 'targetId is missing')
  return page
}

const routes = {
  async 'POST /start'(_body, profile) {
    try {
      await chromeMcp.openChromeMcpSession()
      await waitForChromeMcpReadyAfterAttach(profile)
    } catch (error) {
      chromeMcp.closeChromeMcpSession()
      throw error instanceof GatewayError ? error : new BrowserProfileUnavailableError(formatChromeMcpAttachFailure(error))
    }
    state.running = true
    return { ok: true, profile: profile.name }
  },
  async 'POST /stop'() {
    chromeMcp.closeChromeMcpSession()
    state.running = false
    return { ok: true, stopped: true }
  },
  async 'GET /tabs'() {
    return state.running ? { running: true, tabs: await chromeMcp.listChromeMcpTabs() } : { running: false, tabs: [] }
  },
  async 'POST /tabs/focus'(body) {
    requireRunning()
    await chromeMcp.callChromeMcpTool('select_page', { pageId: targetOf(body), bringToFront: true })
    return { ok: true }
  },
  async 'POST /tabs/open'(body) {
    requireRunning()
    await chromeMcp.callChromeMcpTool('new_page', { url: text(body.url) })
    return { ok: true, ...(await chromeMcp.listChromeMcpTabs()).find((tab) => tab.selected) }
  },
  async 'POST /navigate'(body) {
    requireRunning()
    return { ok: true, text: await chromeMcp.callChromeMcpTool('navigate_page', { type: 'url', url: text(body.url) }) }
  },
  async 'GET /snapshot'() {
    requireRunning()
    return { ok: true, snapshot: await chromeMcp.callChromeMcpTool('take_snapshot') }
  },
  async 'POST /act'(body) {
    requireRunning()
    const acts = { click: ['click', { uid: text(body.ref) }], type: ['fill', { uid: text(body.ref), value: String(body.text ?? '') }], press: ['press_key', { key: text(body.key) }] }
    const act = acts[text(body.kind)]
    if (!act) throw new GatewayError('INVALID_REQUEST', `unknown action: ${text(body.kind)}`)
    return { ok: true, text: await chromeMcp.callChromeMcpTool(...act) }
  },
  async 'POST /screenshot'(body) {
    requireRunning()
    const type = text(body.type) === 'png' ? 'png' : 'jpeg'
    const name = `${randomUUID()}.${type}`
    // The server may write only below its own folder.
    const temporary = path.join(chromeMcp.resolvePreferredTmpDir(), name)
    fs.mkdirSync(path.dirname(temporary), { recursive: true })
    if (text(body.targetId)) await chromeMcp.callChromeMcpTool('select_page', { pageId: targetOf(body) })
    await chromeMcp.callChromeMcpTool('take_screenshot', { format: type, fullPage: body.fullPage === true, filePath: temporary })
    const file = path.join(resolveStateDir(), 'media', 'browser', name)
    fs.mkdirSync(path.dirname(file), { recursive: true })
    fs.copyFileSync(temporary, file)
    fs.rmSync(temporary, { force: true })
    return { ok: true, path: file }
  },
}

/** One request to the browser control. */
export async function handleBrowserRequest({ method = 'GET', path: route = '/', query, body }) {
  const run = routes[`${text(method).toUpperCase()} ${text(route)}`]
  if (!run) throw new GatewayError('NOT_FOUND', `there is no browser route ${text(method)} ${text(route)}`)
  return run(record(body), { name: text(record(query).profile) || 'user' })
}

export function closeBrowser() {
  chromeMcp.closeChromeMcpSession()
  state.running = false
}

export const browserRequests = {
  'browser.request': {
    scope: 'operator.write',
    async run({ params }) {
      const limit = wholeNumber(params.timeoutMs, 30_000, 1000, 600_000)
      let timer
      const late = new Promise((_resolve, reject) => { timer = setTimeout(() => reject(new GatewayError('TIMEOUT', `browser request timed out after ${limit}ms`)), limit) })
      return Promise.race([handleBrowserRequest(params), late]).finally(() => clearTimeout(timer))
    },
  },
}

const ACTIONS = {
  tabs: (args) => ['GET', '/tabs', args], open: (args) => ['POST', '/tabs/open', args], focus: (args) => ['POST', '/tabs/focus', args], navigate: (args) => ['POST', '/navigate', args],
  snapshot: (args) => ['GET', '/snapshot', args], act: (args) => ['POST', '/act', args], screenshot: (args) => ['POST', '/screenshot', args],
}

export const installBrowserTool = () => registerTools({
  browser: {
    description: 'Use the user\'s own Chrome. Take a snapshot to see a page; its elements carry refs for "act".',
    parameters: {
      type: 'object', required: ['action'],
      properties: {
        action: { type: 'string', enum: Object.keys(ACTIONS) }, profile: { type: 'string' }, target: { type: 'string' }, targetId: { type: 'string' }, url: { type: 'string' },
        kind: { type: 'string', enum: ['click', 'type', 'press'] }, ref: { type: 'string' }, text: { type: 'string' }, key: { type: 'string' },
      },
    },
    title: (args) => [text(args.action), text(args.url)].filter(Boolean).join(' '),
    async run(args) {
      const action = ACTIONS[text(args.action)]
      if (!action) throw new Error(`unknown action: ${text(args.action)}`)
      const [method, route, body] = action(args)
      const answer = await handleBrowserRequest({ method, path: route, body, query: { profile: args.profile } })
      return { text: answer.snapshot ?? answer.text ?? JSON.stringify(answer) }
    },
  },
})
