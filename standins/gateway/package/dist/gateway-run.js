// The running gateway: lock, port, events, restarts inside the same process.
import fs from 'node:fs'
import { listAgentRuns, onAgentEvent } from './agent-events-runs.js'
import { agentRequests } from './agent-requests.js'
import { channelRequests } from './channels-runtime.js'
import { chatRequests } from './chat-requests.js'
import { setGatewayDraining } from './command-queue-lanes.js'
import { listAgents, loadConfig, readConfigSnapshot } from './config-store.js'
import { acquireGatewayLock, stopLockOwner } from './gateway-lock.js'
import { gatewayRequests } from './gateway-requests.js'
import { openGatewayServer, resolveEndpoint } from './gateway-server.js'
import { writeFileAtomic } from './atomic-files.js'
import { loadPlugins } from './plugin-loader.js'
import { endRuns } from './runs-embedded.js'
import { buildGatewayCronService, cronRequests } from './server-cron-service.js'
import { browserRequests, closeBrowser, handleBrowserRequest, installBrowserTool } from './server-context-browser.js'
import { isSubagentSessionKey } from './session-key-utils-keys.js'
import { sessionRequests } from './session-requests.js'
import { skillMethods } from './skills-catalog.js'
import { runStateMigrations } from './state-migrations-plugins.js'
import { forgetRunsOfEarlierProcesses } from './subagent-registry-state-runs.js'
import { installSubagentTools } from './subagents.js'
import { configureTaskRegistryMaintenance, startTaskRegistryMaintenance, stopTaskRegistryMaintenance } from './task-registry.maintenance-sweep.js'
import { restoreTasks } from './task-registry-store.js'
import { taskRequests } from './task-requests.js'
import { installMemoryTools } from './tools-memory-search.js'
import { text } from './values.js'
import { openWorkspace } from './workspace-files.js'

const IDLE_CHECK_MS = 500

const say = (line) => void process.stdout.write(`${line}\n`)
const warn = (line) => void process.stderr.write(`${line}\n`)

/** @param {{ port?: number, force: boolean, allowUnconfigured: boolean, scenesPort?: number }} options */
export async function runGateway({ port, force, allowUnconfigured, scenesPort }) {
  // The configuration is judged before force is applied, so a start that would be refused does not
  // first stop a running gateway.
  const snapshot = readConfigSnapshot()
  if (!snapshot.valid) return fail(`gateway failed to start: ${snapshot.error}`)
  const mode = text(snapshot.config.gateway?.mode)
  if (mode !== 'local' && !allowUnconfigured) {
    return fail(`gateway start blocked: set gateway.mode=local (current: ${mode || 'unset'}) or pass --allow-unconfigured`)
  }
  if (force) {
    // Must come before the lock is taken, since acquireGatewayLock waits only about two seconds
    // for a living owner and then throws.
    const stopped = await stopLockOwner()
    say(stopped ? `force: stopped the gateway with pid ${stopped}` : 'force: no other gateway was running')
  }
  let releaseLock
  try {
    releaseLock = await acquireGatewayLock()
  } catch (error) {
    return fail(error.message)
  }
  // Exit handlers must be synchronous, and releaseLock is. After a SIGKILL it does not run; the
  // next start then finds no living owner and removes the file.
  process.on('exit', releaseLock)
  // The program that started the gateway may be gone; the gateway goes on without its pipes.
  for (const stream of [process.stdout, process.stderr]) stream.on('error', () => {})
  // Without this handler Node would end the process on a rejected promise that nobody handles.
  process.on('unhandledRejection', (error) => warn(`gateway: ${error?.stack ?? error}`))

  const scenes = scenesPort === undefined ? undefined : await (await import('./scenes-control.js')).openScenes(scenesPort, say)
  // State shared by start, restart and stop. The gateway field keeps the closed server during a
  // restart, because open reads its port from there.
  const life = { gateway: null, plugins: null, ending: false, restarting: false, timer: undefined }
  const stop = async (signal) => {
    if (life.ending) return
    // Set before the first await, so a second signal during the shutdown returns at once and a
    // pending restart gives up.
    life.ending = true
    say(`gateway stopping (${signal})`)
    await closeDown(life, 1001, 'gateway stopping')
    process.exit(0)
  }
  for (const signal of ['SIGTERM', 'SIGINT']) process.on(signal, () => void stop(signal))

  // The scenes control can hold back restarts even when no agent runs.
  const isBusy = () => listAgentRuns().length > 0 || scenes?.deferRestarts === true
  /** Restarts after a delay, and not before running work is done. */
  const scheduleRestart = (reason, delayMs) => {
    // There is one timer for all restarts, so a later request replaces the reason and delay of a
    // waiting one.
    clearTimeout(life.timer)
    // The delay runs out first, then work is checked every 500 ms. With a delay of 2000 ms and a
    // run that ends after 2700 ms, the checks fall at 2000, 2500 and 3000, and the third one
    // restarts.
    life.timer = setTimeout(() => (isBusy() || life.restarting ? scheduleRestart(reason, IDLE_CHECK_MS) : void restart(reason)), delayMs)
    // The deferred mark describes the moment of the call; work that begins later can still
    // postpone the restart.
    return { scheduled: true, reason, delayMs, ...(isBusy() && { deferred: true }) }
  }
  // Closes and reopens within the same process, so the pid and the lock stay. The old server must
  // be closed first, because the new one usually wants the same port.
  const restart = async (reason) => {
    if (life.ending) return
    life.restarting = true
    say(`gateway restarting (${reason})`)
    await closeDown(life, 1012, 'service restart')
    try {
      await open()
    } catch (error) {
      // The gateway is already closed here, so there is nothing to fall back to. The process exits
      // with 1, and the exit handler gives the lock back.
      process.exit(fail(`gateway failed to start: ${error.message}`))
    }
    life.restarting = false
  }
  const open = async () => {
    // Undoes what closeDown switched on; otherwise the gateway would still count as draining after
    // a restart.
    setGatewayDraining(false)
    // With port 0 the first open might get 50123 from the system; after a restart 0 || 50123 picks
    // that port again, and clients can reconnect.
    const configured = resolveEndpoint(undefined, port)
    // Any free port was asked for: after a restart it is still the same one.
    const endpoint = { ...configured, port: configured.port || life.gateway?.port || 0 }
    if (endpoint.host !== '127.0.0.1' && !endpoint.token) throw new Error('gateway.bind opens the port to others; set gateway.auth.token first')
    // Plugins load before the server exists, so broadcast looks up life.gateway at each call. On
    // the first start, events sent during loading are dropped.
    life.plugins = await loadPlugins({ broadcast: (event, payload) => life.gateway?.broadcast(event, payload), handleBrowser: handleBrowserRequest, scenesOpen: Boolean(scenes) })
    // The gateway's own methods are spread last, so a plugin cannot replace one by using its name.
    const server = await openGatewayServer({ methods: { ...life.plugins.methods, ...methods }, endpoint, scenes, onError: (error) => warn(`gateway socket error: ${error.message}`) })
    // Request handlers find scheduleRestart and isBusy on this object. The cron service is built
    // anew each time, because closeDown stops the previous one.
    life.gateway = Object.assign(server, { scheduleRestart, isBusy, cron: buildGatewayCronService({ enabled: loadConfig().cron?.enabled !== false }) })
    if (scenes) scenes.gateway = life.gateway
    configureTaskRegistryMaintenance({ runtimeAuthoritative: true })
    startTaskRegistryMaintenance()
    // Comes after the port is open, so a configuration that keeps the gateway from opening it does
    // not replace the good copy.
    keepLastGoodConfig()
    const shownHost = endpoint.host === '0.0.0.0' ? '127.0.0.1' : endpoint.host
    say(`gateway listening on ${endpoint.host}:${server.port} (pid ${process.pid})`)
    say(`Dashboard URL: ${endpoint.scheme}://${shownHost}:${server.port}/`)
  }
  // Registered once, outside open, and reads life.gateway at each event. Inside open, every
  // restart would add a listener and clients would get events twice.
  onAgentEvent((event, payload) => forward(life.gateway, event, payload))
  try {
    // Runs once for each process; a restart goes through open alone and does not repeat it.
    prepareState()
    await open()
  } catch (error) {
    // Plugins may already be loaded when opening the port fails, so they are stopped before the
    // error is returned.
    await life.plugins?.stop()
    return fail(`gateway failed to start: ${error.code === 'EADDRINUSE' ? `port ${error.port} is in use by another program` : error.message}`)
  }
  return undefined
}

const methods = {
  ...gatewayRequests, ...agentRequests, ...sessionRequests, ...chatRequests, ...taskRequests, ...skillMethods, ...channelRequests, ...cronRequests, ...browserRequests,
}

/** What an earlier process left behind is brought into order before anyone connects. */
function prepareState() {
  for (const agent of listAgents()) openWorkspace(agent.workspace)
  const { changes, warnings } = runStateMigrations()
  for (const change of changes) say(`[state] ${change}`)
  for (const warning of warnings) warn(`[state] ${warning}`)
  forgetRunsOfEarlierProcesses()
  restoreTasks()
  installSubagentTools()
  installMemoryTools()
  installBrowserTool()
}

function fail(message) {
  // Writes to stderr.
  warn(message)
  // Serves as runGateway's result and as the exit code of a failed restart; a successful start
  // answers undefined instead.
  return 1
}

/** Lets what runs write its last words, then closes the port. */
async function closeDown(life, code, reason) {
  // Draining, maintenance and cron come first so that runs are ended with those already off.
  // Plugins and connections stay until the runs have ended, which lets final events still reach
  // clients. The optional calls allow for a start that failed before a gateway or plugins existed.
  setGatewayDraining(true)
  stopTaskRegistryMaintenance()
  life.gateway?.cron.stop()
  await endRuns(() => true, reason)
  await life.plugins?.stop()
  closeBrowser()
  await life.gateway?.close(code, reason)
}

/** Who hears what: sub-agents talk only to those who follow them. */
function forward(gateway, event, payload) {
  if (!gateway) return
  // Tested before the sub-agent case, so clients that follow the session list also hear of changes
  // to sub-agent sessions. The filter only narrows: broadcast itself already requires
  // operator.read.
  if (event === 'sessions.changed') gateway.broadcast(event, payload, (connection) => connection.followsSessions || connection.followed.has(payload.sessionKey))
  else if (isSubagentSessionKey(payload.sessionKey)) gateway.broadcast(event, payload, (connection) => connection.followed.has(payload.sessionKey))
  else gateway.broadcast(event, payload)
}

/** A copy to go back to when a later edit breaks the file. */
function keepLastGoodConfig() {
  const { path, exists, valid } = readConfigSnapshot()
  // A missing or broken file ends here, so a bad edit cannot overwrite the copy.
  if (!exists || !valid) return
  const [current, copy] = [fs.readFileSync(path), `${path}.last-good`]
  // Compares bytes first, so an unchanged configuration causes no write at each start.
  if (!fs.existsSync(copy) || !fs.readFileSync(copy).equals(current)) writeFileAtomic(copy, current)
}
