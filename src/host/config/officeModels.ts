import { machine } from '../core/machine.ts'
import { loadDiriDuzuRuntimeConfig } from './runtimeConfig.ts'
import { readSection, recordEntriesOf, textOf } from './values.ts'

const toPattern = (entry: string) =>
  new RegExp(`^${entry.replace(/[\\^$.+?()[\]{}|]/g, String.raw`\$&`).replaceAll('*', '.*')}$`, 'i')
/** "10.*" and "<local>", which means every plain name, as Windows has them. */
const isExcepted = (host: string, entry: string) =>
  entry === '<local>' ? /^[\w-]+$/.test(host) : entry.includes('*') && toPattern(entry).test(host)

/**
 * The machines of an office that serve models of the user's own. Its settings keep them from the proxy by patterns, but
 * Node.js looks for whole names alone: the gateway would ask the proxy for them, which mostly leads only outward.
 */
export function listOfficeModelHosts(): string[] {
  const { NODE_USE_ENV_PROXY, no_proxy = '' } = machine().env
  if (!NODE_USE_ENV_PROXY) return []
  const exceptions = no_proxy.split(',')
  const hosts = recordEntriesOf(readSection(loadDiriDuzuRuntimeConfig(), 'models').providers).map(
    ([, { baseUrl }]) => URL.parse(textOf(baseUrl))?.hostname ?? '',
  )
  return [...new Set(hosts)].filter((host) => host && exceptions.some((entry) => isExcepted(host, entry))).sort()
}
