/*
 * Holds the requests about the gateway itself: health, configuration and restart. Entries that
 * need a permission name it in scope; the server checks it before calling run, so the handlers do
 * not. Changing the configuration takes two steps: config.get hands out a hash, and config.apply
 * wants it back as baseHash, which refuses edits made on older content. Restarts are only
 * scheduled here, through the gateway object, which also knows whether work is running.
 */
import { isDeepStrictEqual } from 'node:util'
import { listAgentRuns } from './agent-events-runs.js'
import { findConfigFault, listAgents, parseConfigText, readConfigSnapshot, requireAgent, writeConfig } from './config-store.js'
import { resolveModel } from './model-client.js'
import { invalid, text, wholeNumber } from './values.js'
import { VERSION } from './version.js'

/** What is read only when the gateway starts. Everything else holds from the next request on. */
const RESTART_SECTIONS = ['gateway', 'plugins', 'channels', 'hooks']
const APPLY_RESTART_DELAY_MS = 2000
/** Time for the answer to arrive. */
const REQUESTED_RESTART_DELAY_MS = 100

export const gatewayRequests = {
  // The only request that a connection without scopes may make.
  health: {
    run: ({ gateway }) => {
      const model = resolveModel(requireAgent(''))
      return { ok: true, version: VERSION, pid: process.pid, uptimeMs: Date.now() - gateway.startedAt, agents: listAgents().length, activeRuns: listAgentRuns().length, model: model?.modelId ?? '' }
    },
  },
  'config.get': {
    scope: 'operator.read',
    run: () => {
      const { path, exists, valid, hash, error } = readConfigSnapshot()
      return { path, exists, valid, hash, ...(error && { error, issues: [{ path: '', message: error }] }) }
    },
  },
  'config.apply': {
    scope: 'operator.admin',
    run: ({ params, gateway }) => {
      // Taken before the write, because both the hash check and the search for changed sections
      // need the old state.
      const before = readConfigSnapshot()
      if (!text(params.baseHash)) throw invalid('config base hash required; re-run config.get and retry')
      if (text(params.baseHash) !== before.hash) throw invalid('config changed since last load; re-run config.get and retry')
      let config
      try {
        config = parseConfigText(String(params.raw ?? ''))
      } catch (error) {
        throw invalid(`invalid config: ${error.message}`)
      }
      // Parsing and checking both come before writeConfig, so refused text leaves the file as it
      // was.
      const fault = findConfigFault(config)
      if (fault) throw invalid(`invalid config: ${fault}`)
      writeConfig(config)
      // Compares values, not text: reordered keys or new formatting cause no restart, and a
      // section absent on both sides counts as equal.
      const mustRestart = RESTART_SECTIONS.some((section) => !isDeepStrictEqual(before.config[section], config[section]))
      const restart = mustRestart ? gateway.scheduleRestart(text(params.note) || 'config.apply', wholeNumber(params.restartDelayMs, APPLY_RESTART_DELAY_MS, 0, 60_000)) : null
      // The hash is read again after the write, so the client can use it as the next baseHash
      // without another config.get.
      return { ok: true, path: before.path, hash: readConfigSnapshot().hash, restart }
    },
  },
  'gateway.restart.preflight': { scope: 'operator.admin', run: ({ gateway }) => preflight(gateway) },
  'gateway.restart.request': {
    scope: 'operator.admin',
    run: ({ params, gateway }) => {
      // The restart is scheduled in either case; "deferred" means that it waits until the gateway
      // is idle.
      const state = preflight(gateway)
      const restart = gateway.scheduleRestart(text(params.reason) || 'requested', REQUESTED_RESTART_DELAY_MS)
      return { ok: true, status: state.safe ? 'scheduled' : 'deferred', preflight: state, restart }
    },
  },
}

function preflight(gateway) {
  const safe = !gateway.isBusy()
  // The gateway can be busy without a listed run, because isBusy has a second cause. The minimum
  // of 1 keeps the summary from speaking of 0 tasks.
  const activeRuns = safe ? 0 : Math.max(1, listAgentRuns().length)
  return { safe, activeRuns, summary: safe ? '网关空闲，可以重启' : `有 ${activeRuns} 个任务正在运行，网关将在任务结束后重启` }
}

