// Which plugins there are, from the folders in which they can lie.
import { createHash } from 'node:crypto'
import fs from 'node:fs'
import path from 'node:path'
import { fileURLToPath } from 'node:url'
import { readJsonFile } from './atomic-files.js'
import { expandHome, resolveStateDir } from './paths-state.js'
import { list, record, text } from './values.js'

const MANIFEST = 'diriduzu.plugin.json'
const BUNDLED = fileURLToPath(new URL('../extensions', import.meta.url))

const subfolders = (folder) => {
  try {
    return fs.readdirSync(folder, { withFileTypes: true }).filter((entry) => !entry.isFile()).map((entry) => path.join(folder, entry.name)).sort()
  } catch {
    return []
  }
}

export const installRecordsPath = (env) => path.join(resolveStateDir(env), 'plugins', 'install-records.json')
export const readInstallRecords = (env) => record(record(readJsonFile(installRecordsPath(env), {})).installRecords)

/** Where a plugin may lie, the most explicit place first. */
const candidates = (config, env) => [
  ...list(config.plugins?.load?.paths).map(text).filter(Boolean).map((folder) => ({ folder: path.resolve(expandHome(folder)), origin: 'config' })),
  ...Object.values(readInstallRecords(env)).map((install) => text(install?.installPath)).filter(Boolean).map((folder) => ({ folder, origin: 'install' })),
  ...subfolders(path.join(resolveStateDir(env), 'extensions')).map((folder) => ({ folder, origin: 'global' })),
  ...subfolders(BUNDLED).map((folder) => ({ folder, origin: 'bundled' })),
]

/** @returns {{ plugins: any[], diagnostics: { level: string, message: string, pluginId?: string }[] }} */
export function discoverPlugins(config, env = process.env) {
  const plugins = new Map()
  const diagnostics = []
  const seen = new Set()
  for (const { folder, origin } of candidates(config, env)) {
    const manifestPath = path.join(folder, MANIFEST)
    if (seen.has(folder)) continue
    seen.add(folder)
    if (!fs.existsSync(manifestPath)) {
      if (origin === 'config') diagnostics.push({ level: 'warn', message: `plugin path not found: ${folder}` })
      continue
    }
    let manifest
    let about
    try {
      manifest = record(readJsonFile(manifestPath))
      about = record(readJsonFile(path.join(folder, 'package.json'), {}))
    } catch (error) {
      diagnostics.push({ level: 'error', message: error.message })
      continue
    }
    const id = text(manifest.id)
    if (!id) diagnostics.push({ level: 'error', message: `${manifestPath} names no id` })
    else if (plugins.has(id)) diagnostics.push({ level: 'warn', pluginId: id, message: `duplicate plugin id detected; ${folder} is not used` })
    else plugins.set(id, { pluginId: id, id, name: text(manifest.name) || id, version: text(manifest.version) || text(about.version), origin, rootDir: folder, manifestPath, entry: findEntry(folder, about), channels: list(manifest.channels), enabled: isEnabled(id, origin, manifest, config) })
  }
  for (const plugin of plugins.values()) {
    if (!plugin.entry) diagnostics.push({ level: 'error', pluginId: plugin.id, message: `plugin ${plugin.id} has no entry module` })
  }
  return { plugins: [...plugins.values()], diagnostics }
}

function findEntry(folder, about) {
  const named = [...list(about.diriduzu?.runtimeExtensions), ...list(about.diriduzu?.extensions), about.main, 'index.js', 'index.mjs'].map(text).filter(Boolean)
  return named.map((name) => path.resolve(folder, name)).find((file) => /\.[cm]?js$/.test(file) && fs.existsSync(file)) ?? ''
}

/** The user's word first; else what was put there on purpose runs, and bundled channels run when they are set up. */
function isEnabled(id, origin, manifest, config) {
  const settings = record(config.plugins)
  if (settings.enabled === false || list(settings.deny).includes(id)) return false
  if (Array.isArray(settings.allow) && !settings.allow.includes(id)) return false
  const chosen = settings.entries?.[id]?.enabled
  if (typeof chosen === 'boolean') return chosen
  return origin !== 'bundled' || list(manifest.channels).some((channel) => config.channels?.[channel] && config.channels[channel].enabled !== false)
}

/** Changes whenever a registry made from these inputs would be another one. */
export function fingerprintPlugins(config, env = process.env) {
  const stamps = candidates(config, env).map(({ folder }) => {
    try {
      const { mtimeMs, size } = fs.statSync(path.join(folder, MANIFEST))
      return `${folder}:${mtimeMs}:${size}`
    } catch {
      return `${folder}:absent`
    }
  })
  return createHash('sha256').update(JSON.stringify([stamps, config.plugins ?? {}, Object.keys(record(config.channels))])).digest('hex')
}
