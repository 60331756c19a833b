import fs from 'node:fs'
import type { BrowserConnectionState, BrowserRun, BrowserScreenshot, PendingBrowserCall } from '#bridge/desktop.ts'
import { readList, readRecord, readText, type UnknownRecord } from '#shared/values.ts'
import { BrowserConnectionError, browserError } from './browserErrors.ts'
import { openChrome } from './browserLaunch.ts'
import { isLive, keepNewest, markLost } from './browserRuns.ts'
import { detectChrome, type ChromeDetection } from './chromeDetection.ts'

/** Where the user allows the running Chrome to be driven. */
export const SETUP_URL = 'chrome://inspect/#remote-debugging'
/** Without an address, a running Chrome opens a further window, over the one in which it asks its user. */
const EMPTY_PAGE = 'about:blank'
const RPC_PREFIX = 'quelvar.browser.'
const POLL_MS = 2500
const BROWSER_CALL_MS = 15_000
/** Chrome asks its user meanwhile. */
const ATTACH_MS = 85_000
/** The gateway's own answer comes before the connection gives up. */
const ANSWER_MARGIN_MS = 3000

const CONNECTING = '请留意 Chrome 中的“允许”弹窗…'
const NOT_INSTALLED = '未检测到 Google Chrome，本机浏览器连接不可用，其他功能可继续使用。'
const UNSUPPORTED = '当前 Chrome 版本不支持本机连接，其他功能可继续使用。如需连接，可更新到 144 或更高版本。'
const NOT_READY = 'Chrome 尚未就绪。请确认浏览器已打开、已开启远程调试并允许本次连接，再重试。'

export type BrowserServices = {
  /** A request to the gateway. */
  rpc(method: string, params?: UnknownRecord, options?: { timeoutMs?: number }): Promise<unknown>
  /** The script that the gateway starts to reach Chrome. */
  mcpEntry: string
  platform: NodeJS.Platform
  detect?: () => Promise<ChromeDetection>
  publish?: (state: BrowserConnectionState) => void
  clipboard: { writeText(text: string): Promise<void> }
  openChrome?: (executable: string, address?: string) => Promise<void>
  readImage(file: string): Promise<string>
  now?: () => number
}

/**
 * Lends the user's own Chrome to the agents' browser tool. The gateway's plugin knows which run works in Chrome and which
 * calls wait; this side attaches and detaches at the user's word, lets waiting calls go on one at a time, and tells the page.
 */
export class BrowserConnectionService {
  readonly #services: Required<BrowserServices>
  #state: BrowserConnectionState = {
    status: 'disconnected',
    code: '',
    message: '',
    chrome: null,
    runs: [],
    pending: [],
    owner: '',
    active: '',
    epoch: '',
  }
  /** Work that finds another number than the one it began with is out of date, and changes nothing. */
  #generation = 0
  #running = false
  #timer: NodeJS.Timeout | undefined
  #connection: { generation: number; done: Promise<BrowserConnectionState> } | undefined
  #refreshPromise: Promise<BrowserConnectionState> | undefined
  #pumpPromise: Promise<void> | undefined
  #disconnectPromise: Promise<BrowserConnectionState> | undefined
  #previewBusy = false
  /** What the gateway still reports does not count until the user connects again. */
  #userDisconnected = false
  #recoveredRuns: BrowserRun[] = []

  constructor(services: BrowserServices) {
    this.#services = {
      detect: detectChrome,
      publish: () => undefined,
      openChrome: openChrome(services.platform),
      now: Date.now,
      ...services,
    }
  }

  snapshot(): BrowserConnectionState {
    return structuredClone(this.#state)
  }

  emit(change: Partial<BrowserConnectionState> = {}): void {
    Object.assign(this.#state, change)
    this.#services.publish(this.snapshot())
  }

  #ask(name: string, params: UnknownRecord = {}): Promise<unknown> {
    return this.#services.rpc(RPC_PREFIX + name, params)
  }

  /** A request to the gateway's own control of browsers, for the profile that is the user's Chrome. */
  async native(
    method: 'GET' | 'POST',
    path: string,
    body?: UnknownRecord,
    timeoutMs = BROWSER_CALL_MS,
  ): Promise<UnknownRecord> {
    const request = { method, path, query: { profile: 'user' }, ...(body ? { body } : {}), timeoutMs }
    return readRecord(await this.#services.rpc('browser.request', request, { timeoutMs: timeoutMs + ANSWER_MARGIN_MS }))
  }

  // ── Following the gateway ────────────────────────────────────────────────

  async start(): Promise<BrowserConnectionState> {
    this.#running = true
    this.startPolling()
    if (!this.#state.chrome) this.#state.chrome = publicChrome(await this.#services.detect())
    return this.refresh()
  }

  /** Asks the plugin alone. Asking Chrome would attach again after a loss, and Chrome would ask its user again and again. */
  startPolling(): void {
    this.#timer ??= setInterval(() => void this.refresh(), POLL_MS).unref()
  }

  /** Never fails: the state tells what went wrong. */
  async refresh(): Promise<BrowserConnectionState> {
    if (!this.#running) return this.snapshot()
    return (this.#refreshPromise ??= this.doRefresh().finally(() => {
      this.#refreshPromise = undefined
    }))
  }

  async doRefresh(): Promise<BrowserConnectionState> {
    const generation = this.#generation
    const isOutOfDate = () => !this.#running || generation !== this.#generation
    try {
      const answer = readRecord(await this.#ask('state'))
      if (isOutOfDate()) return this.snapshot()
      if (!Array.isArray(answer.runs) || !Array.isArray(answer.pending))
        throw new Error('The gateway tells nothing of its browser runs')
      const chrome = await this.#readChrome(answer)
      if (isOutOfDate()) return this.snapshot()
      this.#take(answer, chrome)
      this.emit()
      if (this.#state.status === 'connected') this.pump().catch(() => undefined)
    } catch (error) {
      if (!isOutOfDate() && !this.#isConnecting()) this.emit({ status: 'disconnected', ...browserError(error) })
    }
    return this.snapshot()
  }

  /** Chrome may be installed while the client is open. */
  async #readChrome({ chrome, chromeInstalled }: UnknownRecord): Promise<BrowserConnectionState['chrome']> {
    const { installed, supported, version } = readRecord(chrome)
    if (typeof installed === 'boolean' && typeof supported === 'boolean')
      return { installed, supported, version: readText(version) }
    if (typeof chromeInstalled !== 'boolean' || chromeInstalled === this.#state.chrome?.installed)
      return this.#state.chrome
    return publicChrome(await this.#services.detect())
  }

  #take(answer: UnknownRecord, chrome: BrowserConnectionState['chrome']): void {
    const state = this.#state
    const epoch = readText(answer.epoch)
    if (state.epoch !== '' && epoch !== state.epoch) {
      this.#generation++
      state.status = 'disconnected'
      this.#recoveredRuns = keepNewest([...this.#recoveredRuns, ...state.runs.filter(isLive).map(markLost)])
    }
    const runs = readList(answer.runs) as BrowserRun[]
    Object.assign(state, {
      chrome,
      epoch,
      pending: readList(answer.pending) as PendingBrowserCall[],
      owner: readText(answer.owner),
      active: answer.active ?? '',
      runs: keepNewest([...this.#recoveredRuns.filter(({ key }) => !runs.some((run) => run.key === key)), ...runs]),
    })
    const isAttached = answer.connected === true
    // An attempt that was given up, by a reload of the page for example, leaves "connecting" behind.
    if ((state.status === 'connected' && !isAttached) || (state.status === 'connecting' && !this.#isConnecting()))
      state.status = 'disconnected'
    // Why an attempt failed is told until the next one; that the gateway did not answer, only until it does.
    if (state.status === 'disconnected' || state.code === 'runtime-update')
      Object.assign(state, { code: '', message: '' })
    if (isAttached && state.status === 'disconnected' && !this.#disconnectPromise && !this.#userDisconnected)
      state.status = 'connected'
  }

  /** Lets the first waiting call go on whose turn it is. */
  async pump(): Promise<void> {
    if (!this.#running || this.#pumpPromise || this.#previewBusy || this.#state.status !== 'connected') return
    this.#pumpPromise = this.#releaseNext().finally(() => {
      this.#pumpPromise = undefined
    })
    await this.#pumpPromise
  }

  async #releaseNext(): Promise<void> {
    const { connected, active, owner, pending } = readRecord(await this.#ask('state'))
    if (connected !== true || active || this.#state.status !== 'connected') return
    const next = readList(pending)
      .map(readRecord)
      .find((call) => call.approvalReady === true && (!owner || owner === call.runKey))
    if (next) await this.#ask('release', { key: next.key })
  }

  // ── Connecting ───────────────────────────────────────────────────────────

  #isConnecting(): boolean {
    return this.#connection?.generation === this.#generation
  }

  async connect(): Promise<BrowserConnectionState> {
    if (this.#disconnectPromise) {
      await this.#disconnectPromise
      return this.connect()
    }
    if (this.#connection) {
      if (this.#isConnecting()) return this.#connection.done
      // Given up, but perhaps still attaching: it has to let go of Chrome first.
      await this.#endAttach()
      return this.connect()
    }
    if (this.#state.status === 'connected') return this.snapshot()
    const generation = ++this.#generation
    const done = this.doConnect(generation).finally(() => {
      this.#connection = undefined
    })
    this.#connection = { generation, done }
    return done
  }

  /** Never fails: the state tells what went wrong. */
  async doConnect(generation: number): Promise<BrowserConnectionState> {
    const isCurrent = () => generation === this.#generation
    this.#running = true
    this.startPolling()
    this.#userDisconnected = false
    this.emit({ status: 'connecting', code: '', message: CONNECTING })
    try {
      for (const step of this.#attachSteps()) {
        await step()
        if (!isCurrent()) break
      }
      if (isCurrent()) {
        this.emit({ status: 'connected', code: '', message: '' })
        await this.refresh()
      }
    } catch (error) {
      if (isCurrent()) this.emit({ status: 'error', ...browserError(error) })
    }
    // Whatever it may have opened must not survive it. A disconnect does this by itself.
    if (!isCurrent() && !this.#disconnectPromise) await this.native('POST', '/stop').catch(() => undefined)
    return this.snapshot()
  }

  #attachSteps(): Array<() => Promise<unknown>> {
    return [
      async () => {
        const { installed, supported } = await this.#findChrome()
        if (!installed) throw new BrowserConnectionError('not-installed', NOT_INSTALLED)
        if (!supported) throw new BrowserConnectionError('unsupported', UNSUPPORTED)
        if (!fs.existsSync(this.#services.mcpEntry)) throw new Error('浏览器组件未就绪')
      },
      () => this.#ask('state'),
      () => this.#ask('connection', { connected: false }),
      () => this.native('POST', '/start', undefined, ATTACH_MS),
      async () => {
        const { running, tabs } = await this.native('GET', '/tabs')
        if (running !== true || !Array.isArray(tabs)) throw new BrowserConnectionError('setup', NOT_READY)
      },
      () => this.#ask('connection', { connected: true }),
      // An answer from before would take the connection back.
      async () => this.#refreshPromise,
    ]
  }

  async disconnect(): Promise<BrowserConnectionState> {
    return (this.#disconnectPromise ??= this.#doDisconnect().finally(() => {
      this.#disconnectPromise = undefined
    }))
  }

  async #doDisconnect(): Promise<BrowserConnectionState> {
    this.#generation++
    this.#userDisconnected = true
    this.emit({ status: 'disconnected', code: '', message: '' })
    const told = this.#ask('connection', { connected: false })
    await told.catch(() => undefined)
    // An attach that still succeeds must not outlive the user's word, so Chrome is let go once more after it.
    await this.#endAttach()
    await this.native('POST', '/stop')
    await this.#refreshPromise
    await this.refresh()
    await told
    return this.snapshot()
  }

  /** An attach may wait most of a minute for the user's word in Chrome. Without its transport it ends at once. */
  async #endAttach(): Promise<void> {
    if (!this.#connection) return
    const { done } = this.#connection
    await this.native('POST', '/stop').catch(() => undefined)
    await done
  }

  /** Ends the polling. The connection itself stays, and so does what the page shows of it. */
  stop(): void {
    this.#running = false
    clearInterval(this.#timer)
    this.#timer = undefined
    this.#generation++
  }

  // ── What the user does with Chrome ───────────────────────────────────────

  async #findChrome(): Promise<ChromeDetection> {
    const chrome = await this.#services.detect()
    this.#state.chrome = publicChrome(chrome)
    return chrome
  }

  /** `copied`: where Chrome takes no address from outside, the user pastes it. */
  async setup(): Promise<{ copied: boolean }> {
    const { installed, executable } = await this.#findChrome()
    this.emit()
    if (!installed) throw new Error(NOT_INSTALLED)
    const copied = this.#services.platform !== 'darwin'
    if (copied) await this.#services.clipboard.writeText(SETUP_URL)
    await this.#services.openChrome(executable, ...(copied ? [] : [SETUP_URL]))
    return { copied }
  }

  findRun(runKey: string): BrowserRun {
    const run = this.#state.runs.find(({ key }) => key === runKey)
    if (!run) throw new Error('当前浏览器任务已失效，请刷新后重试。')
    return run
  }

  /** Holds the agents off while the user looks at a run's page. */
  async #withPreview<Result>(
    runKey: string,
    busyText: string,
    look: (targetId: string) => Promise<Result>,
  ): Promise<Result> {
    const { acquired, targetId, id } = readRecord(await this.#ask('preview', { runKey }))
    if (acquired !== true) throw new Error(busyText)
    try {
      return await look(readText(targetId))
    } finally {
      await this.#ask('preview-end', { id }).catch(() => undefined)
    }
  }

  /** Brings a run's page, or Chrome as it is, to the front. */
  async focus(runKey = ''): Promise<void> {
    const hasPage = runKey !== '' && this.findRun(runKey).targetId !== ''
    if (hasPage) {
      await this.#withPreview(runKey, '网页正在操作，待当前动作完成后可切换页面。', (targetId) =>
        this.native('POST', '/tabs/focus', { targetId }),
      )
    }
    const { installed, executable } = await this.#services.detect()
    if (!installed) throw new Error('未检测到 Google Chrome')
    if (this.#services.platform === 'darwin') await this.#services.openChrome(executable)
    else if (!hasPage) await this.#services.openChrome(executable, EMPTY_PAGE)
  }

  async cancel(runKey: string): Promise<void> {
    const run = this.findRun(runKey)
    if (!isLive(run)) return
    await this.#ask('cancel', { runKey })
    const aborted = this.#services.rpc('chat.abort', { sessionKey: run.sessionKey, runId: run.runId })
    await aborted.catch(() => undefined)
    if (this.#state.owner === runKey && this.#state.active) await this.disconnect()
    await this.refresh()
    await aborted
  }

  async screenshot(runKey: string): Promise<BrowserScreenshot> {
    if (this.#previewBusy) throw new Error('画面正在更新，请稍候。')
    this.#previewBusy = true
    try {
      await this.#pumpPromise
      const { status, active, owner, epoch } = await this.refresh()
      const run = this.findRun(runKey)
      if (status !== 'connected' || !run.targetId) throw new Error('尚无可预览的页面。')
      if (active || (owner !== '' && owner !== runKey)) throw new Error('网页正在操作，待当前动作完成后可更新画面。')
      return await this.#withPreview(runKey, '网页正在操作，请稍后更新画面。', async (targetId) => {
        const { path } = await this.native('POST', '/screenshot', { targetId, type: 'jpeg', fullPage: false })
        if (this.#state.epoch !== epoch || this.#state.status !== 'connected')
          throw new Error('浏览器连接已改变，请重新更新画面。')
        return {
          image: await this.#services.readImage(readText(path)),
          at: this.#services.now(),
          runKey,
          targetId: run.targetId,
        }
      })
    } finally {
      this.#previewBusy = false
    }
  }
}

const publicChrome = ({ installed, supported, version }: ChromeDetection) => ({ installed, supported, version })
