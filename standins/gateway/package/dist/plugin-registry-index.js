// The list of plugins, kept on disk so that a start need not look through every folder.
import path from 'node:path'
import { readJsonFile, writeJsonAtomic } from './atomic-files.js'
import { resolveStateDir } from './paths-state.js'
import { discoverPlugins, fingerprintPlugins } from './plugin-manifests.js'
import { record } from './values.js'
import { VERSION } from './version.js'

const registryPath = (env) => path.join(resolveStateDir(env), 'plugins', 'registry.json')

function readPersisted(env) {
  try {
    return record(readJsonFile(registryPath(env), {}))
  } catch {
    return {}
  }
}

const isFresh = (index, config, env) => index.version === VERSION && index.fingerprint === fingerprintPlugins(config, env)

export async function refreshPluginRegistry({ config, reason = 'manual', env = process.env }) {
  const index = { version: VERSION, refreshReason: reason, generatedAtMs: Date.now(), fingerprint: fingerprintPlugins(config, env), ...discoverPlugins(config, env) }
  writeJsonAtomic(registryPath(env), index)
  return index
}

/** The kept list while it still holds, else one made now. */
export function loadPluginRegistrySnapshotWithMetadata({ config, env = process.env }) {
  const persisted = readPersisted(env)
  if (isFresh(persisted, config, env)) return { source: 'persisted', snapshot: persisted }
  return { source: 'derived', snapshot: discoverPlugins(config, env) }
}

export async function inspectPluginRegistry({ config, env = process.env }) {
  const persisted = readPersisted(env)
  const state = persisted.version === undefined ? 'missing' : isFresh(persisted, config, env) ? 'fresh' : 'stale'
  return { state, persisted }
}
