// Loads plugins into the running gateway. What a plugin may do follows from its entry in the configuration.
import { pathToFileURL } from 'node:url'
import { registerTools, removePluginTools } from './agent-tools.js'
import { clearChannels, receiveChannelMessage, registerChannel } from './channels-runtime.js'
import { loadConfig } from './config-store.js'
import { resolveStateDir } from './paths-state.js'
import { addPluginHook, clearPluginHooks } from './plugin-hooks.js'
import { loadPluginRegistrySnapshotWithMetadata } from './plugin-registry-index.js'
import { isRecord, record, text } from './values.js'

/** Hooks that see or change conversations need the user's leave. */
const HOOK_PERMISSIONS = { before_prompt_build: 'allowPromptInjection', agent_end: 'allowConversationAccess' }

/**
 * @param {{ broadcast: (event: string, payload: unknown) => void, handleBrowser: Function, scenesOpen: boolean }} services
 * @returns the methods that plugins offer, and the functions that end them
 */
export async function loadPlugins(services) {
  clearChannels()
  clearPluginHooks()
  removePluginTools()
  const config = loadConfig()
  const methods = {}
  const stops = []
  const loaded = []
  for (const plugin of loadPluginRegistrySnapshotWithMetadata({ config }).snapshot.plugins) {
    if (!plugin.enabled || !plugin.entry) continue
    try {
      await registerPlugin(plugin, createPluginApi({ plugin, config, methods, stops, services }))
      loaded.push(plugin.id)
    } catch (error) {
      process.stderr.write(`[plugins] ${plugin.id} failed to load: ${error.message}\n`)
    }
  }
  return {
    methods, loaded,
    async stop() {
      for (const stop of stops.splice(0)) {
        try {
          await stop()
        } catch (error) {
          process.stderr.write(`[plugins] a plugin failed to stop: ${error.message}\n`)
        }
      }
    },
  }
}

async function registerPlugin(plugin, api) {
  const module = await import(pathToFileURL(plugin.entry).href)
  const entry = module.default ?? module
  const register = typeof entry === 'function' ? entry : entry.register
  if (typeof register !== 'function') throw new Error('its entry module registers nothing')
  await register.call(entry, api)
}

/** For a program beside the running gateway: it sends through a channel, and leaves what people write to the gateway. */
export async function loadChannelToSend(channelId) {
  const config = loadConfig()
  const plugin = loadPluginRegistrySnapshotWithMetadata({ config }).snapshot.plugins.find(({ enabled, entry, channels }) => enabled && entry && channels.includes(channelId))
  if (plugin) await registerPlugin(plugin, Object.assign(createPluginApi({ plugin, config, methods: {}, stops: [], services: {} }), { sendOnly: true }))
}

function createPluginApi({ plugin, config, methods, stops, services }) {
  const settings = record(config.plugins?.entries?.[plugin.id])
  const log = (level) => (line) => void process[level === 'info' ? 'stdout' : 'stderr'].write(`[${plugin.id}] ${line}\n`)
  return {
    id: plugin.id, rootDir: plugin.rootDir, stateDir: resolveStateDir(), pluginConfig: record(settings.config),
    /** As it stands now: others write it while the plugin runs. */
    get config() { return loadConfig() },
    logger: { info: log('info'), warn: log('warn'), error: log('error') },
    /** A method of the gateway's socket; `run` gets the parameters and answers the payload. */
    registerGatewayMethod(name, run, { scope = 'operator.write' } = {}) {
      if (!text(name) || name in methods) throw new Error(`the method "${text(name)}" is taken`)
      methods[name] = { scope, run: ({ params, connection }) => run(params, { client: connection.client }) }
    },
    /** A tool for agents: { name, description, parameters, run(args, context) } that answers text or { text, isError, details }. */
    registerTool(tool) {
      registerTools({ [tool.name]: { ...tool, plugin: plugin.id, run: async (args, context) => {
        const answer = await tool.run(args, context)
        return isRecord(answer) ? answer : { text: String(answer ?? '') }
      } } })
    },
    registerChannel,
    receiveChannelMessage,
    on(hook, run) {
      const permission = HOOK_PERMISSIONS[hook]
      if (permission && settings.hooks?.[permission] !== true) {
        log('warn')(`${hook} needs plugins.entries.${plugin.id}.hooks.${permission}`)
        return
      }
      addPluginHook(hook, { pluginId: plugin.id, run })
    },
    /** Sends an event to every connected client. */
    broadcast: services.broadcast,
    /** The gateway's own browser control: the routes of "browser.request". */
    requestBrowser: services.handleBrowser,
    scenesOpen: services.scenesOpen,
    /** Whether this process only sends: no line for incoming messages is opened then. */
    sendOnly: false,
    onStop: (stop) => void stops.push(stop),
  }
}
