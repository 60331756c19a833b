import fs from 'node:fs'
import path from 'node:path'
import { isPlainObject } from '../core/stateFiles.ts'

const AGENT_POLICY_PLUGIN_ID = 'quelvar-agent-policy'

type JsonRecord = Record<string, unknown>

/** A folder is a plugin of the gateway when it holds this manifest. */
export const holdsPlugin = (folder: string) => fs.existsSync(path.join(folder, 'diriduzu.plugin.json'))

/** The record under a key; anything else there is replaced. */
export function sectionOf(record: JsonRecord, key: string, initial: () => JsonRecord = () => ({})): JsonRecord {
  if (!isPlainObject(record[key])) record[key] = initial()
  return record[key] as JsonRecord
}

export const pathsOf = (load: JsonRecord): unknown[] => (Array.isArray(load.paths) ? load.paths : [])

/** The same plugin in the folder of another installation. */
const OTHER_INSTALL = /[\\/]agent-policy[\\/]plugin[\\/]?$/i

/**
 * Registers the plugin that carries the client's agent rules into the agents' prompts, in place.
 * A user cannot switch it off: every save enables it again.
 */
export function configureAgentPolicyPlugin<Config extends JsonRecord>(config: Config, pluginPath: string): Config {
  if (!holdsPlugin(pluginPath)) throw new Error('客户端缺少智能体升级规则插件，请重新安装 quelvar。')
  const plugins = sectionOf(config, 'plugins')
  const entries = sectionOf(plugins, 'entries')
  const load = sectionOf(plugins, 'load')
  load.paths = [
    ...pathsOf(load).filter((entry) => entry !== pluginPath && !OTHER_INSTALL.test(String(entry))),
    pluginPath,
  ]
  const entry = sectionOf(entries, AGENT_POLICY_PLUGIN_ID)
  entry.enabled = true
  sectionOf(entry, 'hooks').allowPromptInjection = true
  if (Array.isArray(plugins.allow) && !plugins.allow.includes(AGENT_POLICY_PLUGIN_ID))
    plugins.allow.push(AGENT_POLICY_PLUGIN_ID)
  return config
}
