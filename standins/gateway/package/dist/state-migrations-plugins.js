// Brings files of earlier gateways into today's form, once, when the gateway starts.
import fs from 'node:fs'
import path from 'node:path'
import { writeJsonAtomic } from './atomic-files.js'
import { resolveStateDir } from './paths-state.js'
import { installRecordsPath, readInstallRecords } from './plugin-manifests.js'
import { record } from './values.js'

/** Puts the legacy list of installed plugins aside once its content was taken over. */
function archiveLegacyInstalledPluginIndex(legacyPath, changes, warnings) {
  const archivePath = `${legacyPath}.migrated`
  if (fs.existsSync(archivePath)) {
    warnings.push(`Left plugin install index legacy source in place because archive already exists: ${archivePath}`)
    return
  }
  fs.renameSync(legacyPath, archivePath)
  changes.push(`Archived plugin install index legacy source: ${archivePath}`)
}

export function runStateMigrations() {
  const changes = []
  const warnings = []
  const legacyPath = path.join(resolveStateDir(), 'plugins', 'installs.json')
  if (fs.existsSync(legacyPath)) {
    try {
      const legacy = record(record(JSON.parse(fs.readFileSync(legacyPath, 'utf8'))).installRecords)
      const known = readInstallRecords()
      const added = Object.keys(legacy).filter((id) => !(id in known))
      if (added.length > 0) writeJsonAtomic(installRecordsPath(), { version: 1, installRecords: { ...legacy, ...known } })
      archiveLegacyInstalledPluginIndex(legacyPath, changes, warnings)
    } catch (error) {
      warnings.push(`Left plugin install index legacy source in place: ${error.message}`)
    }
  }
  return { changes, warnings }
}
