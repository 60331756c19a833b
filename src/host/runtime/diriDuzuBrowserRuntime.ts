import path from 'node:path'
import { shellIfAny } from '../core/shellAccess.ts'
import { isPlainObject } from '../core/stateFiles.ts'
import { holdsPlugin, pathsOf, sectionOf } from './diriDuzuAgentPolicy.ts'
import { indentLines, readModules, writeModule } from './edits/moduleFiles.ts'

export const BROWSER_PLUGIN_ID = 'quelvar-browser'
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
  const agents = isPlainObject(config.agents) && Array.isArray(config.agents.list) ? config.agents.list.filter(isPlainObject) : []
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
    for (const id of [BROWSER_PLUGIN_ID, GATEWAY_BROWSER_PLUGIN_ID]) if (!plugins.allow.includes(id)) plugins.allow.push(id)
  }
  if (own.enabled !== false && gatewayOwn.enabled !== false) configureBrowserToolAccess(config)
  return config
}

// ── The gateway's own control of Chrome ────────────────────────────────────

const PATCH_MARKER = 'quelvar-packaged-chrome-mcp-v2'
const FIRST_PATCH_MARKER = 'quelvar-packaged-chrome-mcp-v1'
const ATTACH_PATCH_MARKER = 'quelvar-browser-single-attach-v1'
const SINGLE_ATTACH_TIMEOUT_MS = 45_000

const REAL_SESSION = 'function createRealSession('
const ATTACH_WAIT = 'function waitForChromeMcpReadyAfterAttach('
const TRANSPORT = /^([ \t]*)const transport = new StdioTransport\((\{[\s\S]*?\r?\n\1\})\);?(?=\r?\n)/gm
const ATTACH_WAIT_OPENING = /^([ \t]*)(?:export )?async function waitForChromeMcpReadyAfterAttach\(profile\) \{/gm
/** The first entry of the argument list, which lacked the folder that the server may write to. */
const FIRST_ARGUMENT = /(args: \[\s*[^,\s\]]+,)(?!\s*['"]--filesystem-root)/

/** Replaces what must be there exactly once. */
function replaceOnly(source: string, place: RegExp, edit: (found: string, ...groups: string[]) => string, failure: string): string {
  if ([...source.matchAll(place)].length !== 1) throw new Error(failure)
  return source.replace(place, edit)
}

/** The gateway starts the Chrome server that ships with the client, in the client's own executable. */
export function patchChromeMcpSource(source: string): string {
  const failure = '当前 DiriDuzu 版本无法定位浏览器组件启动入口'
  if (source.includes(PATCH_MARKER)) return source
  if (source.includes(FIRST_PATCH_MARKER)) {
    const [before = '', after = ''] = source.split(FIRST_PATCH_MARKER, 2)
    if (!FIRST_ARGUMENT.test(after)) throw new Error(failure)
    return `${before}${PATCH_MARKER}${after.replace(FIRST_ARGUMENT, "$1 '--filesystem-root', resolvePreferredTmpDir(),")}`
  }
  const scriptRuntimeSwitch = JSON.stringify({ ...shellIfAny()?.scriptRuntime.env })
  return replaceOnly(source, TRANSPORT, (_all, indent = '', stock = '') => `${indentLines(indent, `// ${PATCH_MARKER}
const quelvarMcpEntry = command === DEFAULT_CHROME_MCP_COMMAND ? process.env.QUELVAR_CHROME_MCP_ENTRY : undefined
if (quelvarMcpEntry) await (await import('node:fs/promises')).access(quelvarMcpEntry)
const transport = new StdioTransport(quelvarMcpEntry ? {
  command: process.execPath,
  args: [quelvarMcpEntry, '--filesystem-root', resolvePreferredTmpDir(), ...buildChromeMcpArgs({ ...options, command: process.execPath })],
  env: { ...process.env, ...${scriptRuntimeSwitch} },
  stderr: 'pipe',
} : `)}${stock})`, failure)
}

/** Chrome asks its user at every attempt to attach, so there is one. */
export function patchChromeMcpAvailabilitySource(source: string): string {
  if (source.includes(ATTACH_PATCH_MARKER)) return source
  return replaceOnly(source, ATTACH_WAIT_OPENING, (opening, indent = '') => `${opening}\n${indentLines(`${indent}  `, `// ${ATTACH_PATCH_MARKER}
if (profile.name === 'user' && process.env.QUELVAR_CHROME_MCP_ENTRY) {
  try {
    await chromeMcp.listChromeMcpTabs(${SINGLE_ATTACH_TIMEOUT_MS})
    return
  } catch (error) {
    throw new BrowserProfileUnavailableError(formatChromeMcpAttachFailure(error))
  }
}`)}`, '当前 DiriDuzu 版本无法定位浏览器连接等待入口')
}

/** Nothing is written before every module was edited in memory. */
export function installBrowserRuntimePatch(packageRoot: string): { changed: boolean } {
  const modules = readModules(path.join(packageRoot, 'dist'), /^(chrome-mcp|server-context)-.*\.js$/)
  if (!modules.some(({ text }) => text.includes(REAL_SESSION))) throw new Error('当前 DiriDuzu runtime 缺少 Chrome MCP 驱动')
  if (!modules.some(({ text }) => text.includes(ATTACH_WAIT))) throw new Error('当前 DiriDuzu runtime 缺少浏览器连接等待入口')
  const changed = modules.map((module) => {
    const launched = module.text.includes(REAL_SESSION) ? patchChromeMcpSource(module.text) : module.text
    return { module, text: launched.includes(ATTACH_WAIT) ? patchChromeMcpAvailabilitySource(launched) : launched }
  }).filter(({ module, text }) => text !== module.text)
  for (const { module, text } of changed) writeModule(module.path, text)
  return { changed: changed.length > 0 }
}
