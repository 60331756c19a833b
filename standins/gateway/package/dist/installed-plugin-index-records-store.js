// Which plugins were installed from packages, and where they went.
import { writeJsonAtomic } from './atomic-files.js'
import { loadConfig } from './config-store.js'
import { installRecordsPath, readInstallRecords } from './plugin-manifests.js'
import { refreshPluginRegistry } from './plugin-registry-index.js'

export async function loadInstalledPluginIndexInstallRecords({ env = process.env } = {}) {
  return readInstallRecords(env)
}

/** Replaces the records and brings the list of plugins up to date with them. */
export async function writePersistedInstalledPluginIndexInstallRecords(records, { config = loadConfig(), env = process.env } = {}) {
  writeJsonAtomic(installRecordsPath(env), { version: 1, installRecords: records })
  await refreshPluginRegistry({ config, reason: 'install-records', env })
}
