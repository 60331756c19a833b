import { isPlainObject } from '../core/stateFiles.ts'
import { holdsPlugin, pathsOf, sectionOf } from './diriDuzuAgentPolicy.ts'

const BROWSER_PLUGIN_ID = 'quelvar-browser'
/** The gateway's own plugin, which the client's works with; its tool has the same name. */
const GATEWAY_BROWSER_PLUGIN_ID = 'browser'
const BROWSER_TOOL = 'browser'
const NAMES_THAT_DENY_BROWSER = new Set([BROWSER_TOOL, 'group:ui', '*', 'group:diriduzu'])

type JsonRecord = Record<string, unknown>

/** The same plugin in the folder of another installation. */
const OTHER_INSTALL = /[\\/]browser[\\/]plugin[\\/]?$/

const recordsIn = (value: unknown) => Object.values(isPlainObject(value) ? value : {}).filter(isPlainObject)

/** An explicit list of allowed tools, or a denial, is the user's word and stays. */
function grantBrowser(policy: JsonRecord): void {
  if (Array.isArray(policy.allow)) return
  const denied = Array.isArray(policy.deny) ? policy.deny : []
  if (denied.some((name) => NAMES_THAT_DENY_BROWSER.has(String(name).toLowerCase()))) return
  policy.alsoAllow = [...new Set([...(Array.isArray(policy.alsoAllow) ? policy.alsoAllow : []), BROWSER_TOOL])]
}

/** Adds the browser tool to the chosen tool profile, for all agents and for those that carry a list of their own. */
export function configureBrowserToolAccess<Config extends JsonRecord>(config: Config): Config {
  const tools = sectionOf(config, 'tools')
  for (const policy of [tools, ...recordsIn(tools.byProvider)]) grantBrowser(policy)
  const agents =
    isPlainObject(config.agents) && Array.isArray(config.agents.list) ? config.agents.list.filter(isPlainObject) : []
  for (const { tools: own } of agents) {
    if (!isPlainObject(own)) continue
    if (Array.isArray(own.alsoAllow)) grantBrowser(own)
    for (const policy of recordsIn(own.byProvider)) grantBrowser(policy)
  }
  return config
}

/** Registers the gateway's end of the connection to the user's Chrome, in place. What the user switched off stays off. */
export function configureBrowserPlugin<Config extends JsonRecord>(config: Config, pluginPath: string): Config {
  if (!holdsPlugin(pluginPath)) return config
  const plugins = sectionOf(config, 'plugins')
  const entries = sectionOf(plugins, 'entries')
  const load = sectionOf(plugins, 'load')
  const kept = pathsOf(load).filter((entry) => entry === pluginPath || !OTHER_INSTALL.test(String(entry)))
  load.paths = kept.includes(pluginPath) ? kept : [...kept, pluginPath]
  const own = sectionOf(entries, BROWSER_PLUGIN_ID, () => ({ enabled: true }))
  const hooks = sectionOf(own, 'hooks')
  hooks.allowConversationAccess ??= true
  const gatewayOwn = sectionOf(entries, GATEWAY_BROWSER_PLUGIN_ID, () => ({ enabled: true }))
  if (Array.isArray(plugins.allow)) {
    for (const id of [BROWSER_PLUGIN_ID, GATEWAY_BROWSER_PLUGIN_ID])
      if (!plugins.allow.includes(id)) plugins.allow.push(id)
  }
  if (own.enabled !== false && gatewayOwn.enabled !== false) configureBrowserToolAccess(config)
  return config
}
