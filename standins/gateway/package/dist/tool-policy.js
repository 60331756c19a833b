import { loadConfig } from './config-store.js'
import { isRecord, list, record, text } from './values.js'

const GROUPS = {
  'group:fs': ['read', 'write', 'edit', 'ls'],
  'group:runtime': ['exec'],
  'group:sessions': ['agents_list', 'sessions_spawn', 'sessions_send', 'sessions_list'],
  'group:memory': ['memory_search'],
  'group:ui': ['browser'],
}
const PROFILES = {
  minimal: [],
  coding: ['group:fs', 'group:runtime', 'group:sessions', 'group:memory'],
  messaging: ['group:sessions'],
  full: ['*'],
  // Nobody chose: files and memory, but no commands.
  '': ['group:fs', 'group:sessions', 'group:memory'],
}

const expand = (names) => new Set(list(names).map((name) => text(name).toLowerCase()).flatMap((name) => GROUPS[name] ?? [name]))
const holds = (names, name) => names.has('*') || names.has('group:diriduzu') || names.has(name)

/** Whether an agent may use a tool: each layer's deny wins, an allow list is final, alsoAllow adds to the profile. */
export function isToolAllowed(name, agent, providerId = '', config = loadConfig()) {
  const global = record(config.tools)
  const own = record(agent.entry?.tools)
  const layers = [global, own, global.byProvider?.[providerId], own.byProvider?.[providerId]].filter(isRecord)
  if (layers.some((layer) => holds(expand(layer.deny), name))) return false
  if (layers.some((layer) => Array.isArray(layer.allow) && !holds(expand(layer.allow), name))) return false
  if (layers.some((layer) => Array.isArray(layer.allow))) return true
  const profile = text(own.profile) || text(global.profile)
  const added = Array.isArray(own.alsoAllow) ? own.alsoAllow : global.alsoAllow
  return holds(expand(PROFILES[profile] ?? PROFILES['']), name) || holds(expand(added), name)
}
