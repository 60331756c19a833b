// Runs the gateway as a program of its own, in a home of its own, for tests and demonstrations.
import { spawn, type ChildProcess } from 'node:child_process'
import { createHash, generateKeyPairSync, randomUUID, sign, type KeyObject } from 'node:crypto'
import { once } from 'node:events'
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { fileURLToPath } from 'node:url'
import { WebSocket } from 'ws'

// The client's frames are loose records; a test reads from them what it expects.
// eslint-disable-next-line typescript/no-explicit-any
export type Loose = any
type Scene = Record<string, unknown> & { scene: string }

const ENTRY = fileURLToPath(new URL('package/diriduzu.mjs', import.meta.url))
const SCOPES = ['operator.read', 'operator.write', 'operator.admin']
const TOKEN = 'test-gateway-token'

export type GatewayOptions = {
  /** The gateway's state folder; a fresh one when left out. */
  home?: string
  /** Merged into a local configuration on a free port with a token. */
  config?: Record<string, unknown>
  entry?: string
  env?: Record<string, string>
}

export type RunningGateway = Awaited<ReturnType<typeof startGateway>>

/** A state folder with its configuration, and the means to run commands on it. */
export function prepareGatewayHome({ home, config, entry = ENTRY, env = {} }: GatewayOptions = {}) {
  const folder = home ?? mkdtempSync(path.join(tmpdir(), 'gateway-'))
  const configPath = path.join(folder, 'diriduzu.json')
  if (config || !home) {
    const gateway = {
      mode: 'local',
      bind: 'loopback',
      port: 0,
      auth: { mode: 'token', token: TOKEN },
      ...(config?.['gateway'] as object),
    }
    mkdirSync(folder, { recursive: true })
    writeFileSync(configPath, JSON.stringify({ ...config, gateway }, null, 2))
  }
  // The system's temporary folder holds the lock, and the user's home personal skills: both are the test's own.
  const environment = {
    ...process.env,
    HOME: folder,
    TMPDIR: folder,
    TMP: folder,
    TEMP: folder,
    DIRIDUZU_STATE_DIR: folder,
    DIRIDUZU_CONFIG_PATH: configPath,
    DIRIDUZU_NO_RESPAWN: '1',
    ...env,
  }
  const launch = (args: string[]): ChildProcess =>
    spawn(process.execPath, [entry, ...args], { cwd: folder, env: environment, stdio: ['ignore', 'pipe', 'pipe'] })
  return {
    home: folder,
    configPath,
    launch,
    /** Runs one command to its end. */
    async command(...args: string[]): Promise<{ code: number | null; stdout: string; stderr: string }> {
      const child = launch(args)
      let stdout = ''
      let stderr = ''
      child.stdout!.on('data', (chunk) => (stdout += chunk))
      child.stderr!.on('data', (chunk) => (stderr += chunk))
      const [code] = (await once(child, 'close')) as [number | null]
      return { code, stdout, stderr }
    },
    remove: () => rmSync(folder, { recursive: true, force: true, maxRetries: 5 }),
  }
}

/** Starts the gateway and waits until it listens. */
export async function startGateway(options: GatewayOptions = {}) {
  const prepared = prepareGatewayHome(options)
  // In this order the command line does not look like a gateway that the client may end: tests run side by side.
  const child = prepared.launch(['gateway', '--force', '--allow-unconfigured', '--scenes-port', '0', 'run'])
  let output = ''
  const found = (pattern: RegExp): string | undefined => pattern.exec(output)?.[1]
  await new Promise<void>((resolve, reject) => {
    const read = (chunk: Buffer): void => {
      output += chunk
      if (found(/Dashboard URL: (\S+)/)) resolve()
    }
    child.stdout!.on('data', read)
    child.stderr!.on('data', read)
    child.on('exit', (code) => reject(new Error(`the gateway ended with code ${code}:\n${output}`)))
  })
  const url = found(/Dashboard URL: (\S+)/)!.replace(/\/$/, '')
  const scenes = found(/scenes listening on (\S+)/)!
  const connect = (how: ConnectOptions = {}) =>
    connectClient(url.replace(/^http/, 'ws'), prepared.home, { token: TOKEN, ...how })
  return {
    ...prepared,
    url,
    token: TOKEN,
    child,
    socketUrl: url.replace(/^http/, 'ws'),
    output: () => output,
    /** Says what happens next: see scenes-control.js for the scenes. */
    async play(scene: Scene): Promise<Loose> {
      const response = await fetch(scenes, { method: 'POST', body: JSON.stringify(scene) })
      const answer = (await response.json()) as Loose
      if (!response.ok) throw new Error(answer.error)
      return answer
    },
    connect,
    /** Connects again after a restart inside the process, as soon as the gateway is back on its port. */
    async reconnect(how: ConnectOptions = {}): ReturnType<typeof connect> {
      for (let attempt = 0; ; attempt += 1) {
        try {
          return await connect(how)
        } catch (error) {
          if (attempt === 100) throw error
          await new Promise((resolve) => {
            setTimeout(resolve, 50)
          })
        }
      }
    },
    async stop(signal: NodeJS.Signals = 'SIGTERM'): Promise<void> {
      if (child.exitCode !== null || child.signalCode !== null) return
      child.kill(signal)
      await once(child, 'exit')
    },
  }
}

export type ConnectOptions = {
  token?: string
  scopes?: string[]
  /** What the signature covers, when it differs from what is sent. */
  signedScopes?: string[]
  device?: boolean
  pair?: boolean
  identity?: { publicKey: KeyObject; privateKey: KeyObject }
  origin?: string
  clientId?: string
}

/** Connects as a client does: challenge, signature, hello. */
async function connectClient(
  url: string,
  home: string,
  {
    token = '',
    scopes = SCOPES,
    signedScopes = scopes,
    device = true,
    pair = true,
    identity = generateKeyPairSync('ed25519'),
    origin,
    clientId = 'webchat-ui',
  }: ConnectOptions,
) {
  const raw = identity.publicKey.export({ type: 'spki', format: 'der' }).subarray(12)
  const deviceId = createHash('sha256').update(raw).digest('hex')
  if (device && pair) {
    const pairing = (await import(new URL('package/dist/device-pairing-store.js', import.meta.url).href)) as Loose
    const { request } = await pairing.requestDevicePairing(
      { deviceId, publicKey: raw.toString('base64url'), platform: 'linux', role: 'operator', scopes, silent: true },
      home,
    )
    await pairing.approveDevicePairing(request.requestId, { callerScopes: scopes }, home)
  }
  const socket = new WebSocket(url, { ...(origin && { origin }) })
  const waiting = new Map<string, (frame: Loose) => void>()
  const events: Loose[] = []
  const watchers = new Set<() => void>()
  const closed = new Promise<{ code: number; reason: string }>((resolve) => {
    socket.on('close', (code, reason) => resolve({ code, reason: String(reason) }))
  })
  socket.on('message', (data) => {
    const frame = JSON.parse(String(data)) as Loose
    if (frame.type === 'event') events.push(frame)
    else waiting.get(frame.id)?.(frame)
    for (const look of watchers) look()
  })
  const client = {
    events,
    closed,
    deviceId,
    /** The payload of the answer, or the gateway's error. */
    async request(method: string, params: unknown = {}): Promise<Loose> {
      const id = randomUUID()
      const answer = new Promise<Loose>((resolve, reject) => {
        waiting.set(id, resolve)
        void closed.then(({ code, reason }) => reject(new Error(`closed ${code} ${reason}`)))
      })
      socket.send(JSON.stringify({ type: 'req', id, method, params }))
      const frame = await answer
      waiting.delete(id)
      if (!frame.ok) throw Object.assign(new Error(frame.error.message), frame.error)
      return frame.payload
    },
    /** The first event for which `wanted` holds, past or future. */
    async event(name: string, wanted: (payload: Loose) => boolean = () => true): Promise<Loose> {
      const find = (): Loose => events.find((frame) => frame.event === name && wanted(frame.payload))
      while (!find()) {
        await new Promise<void>((resolve, reject) => {
          const look = (): void => {
            watchers.delete(look)
            resolve()
          }
          watchers.add(look)
          void closed.then(({ code, reason }) => reject(new Error(`closed ${code} ${reason}`)))
        })
      }
      return find().payload
    },
    close: () => {
      socket.close()
      return closed
    },
  }
  await new Promise((resolve, reject) => {
    socket.once('open', resolve)
    socket.once('error', reject)
  })
  const { nonce } = await client.event('connect.challenge')
  const signedAt = Date.now()
  const content = [
    'v3',
    deviceId,
    clientId,
    'webchat',
    'operator',
    signedScopes.join(','),
    signedAt,
    token,
    nonce,
    'linux',
    '',
  ].join('|')
  await client.request('connect', {
    minProtocol: 4,
    maxProtocol: 4,
    role: 'operator',
    scopes,
    caps: [],
    locale: 'zh-CN',
    client: {
      id: clientId,
      displayName: 'test',
      version: 'dev',
      platform: 'linux',
      mode: 'webchat',
      instanceId: 'test',
    },
    ...(token && { auth: { token } }),
    ...(device && {
      device: {
        id: deviceId,
        publicKey: raw.toString('base64url'),
        signature: sign(null, Buffer.from(content), identity.privateKey).toString('base64url'),
        signedAt,
        nonce,
      },
    }),
  })
  return client
}
