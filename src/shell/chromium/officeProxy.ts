import { MAKER_ORIGIN } from '#shared/buildSettings.ts'
import { askProgram, type Command } from './programs.ts'

/**
 * Many offices let programs out through a proxy alone. Browsers find it by themselves, but the one that draws the client's
 * window has the road for its proxy, and Node.js programs ask the environment, on request only. So the environment gets
 * what the user or the system has set, for the road, the host, the gateway and all that they start.
 */
export type OfficeProxy = { http: string; https: string; except: string[] }
type Surroundings = {
  platform: NodeJS.Platform
  env: NodeJS.ProcessEnv
  ask?: (command: Command) => Promise<string>
}

/** What the gateway and the client say to each other on this machine is no proxy's business. */
const THIS_MACHINE = ['localhost', '127.0.0.1', '.localhost']
/** Beside a virus scanner, a morning's first programs take their time, and without the answer nothing gets out until the next start. */
const LONGEST_QUESTION_MS = 10_000

export async function useOfficeProxy({
  platform,
  env,
  ask = (command) => askProgram(command, { env, timeoutMs: LONGEST_QUESTION_MS }),
}: Surroundings): Promise<OfficeProxy | undefined> {
  const named = readEnvironment(env)
  const found = named.http || named.https ? named : await readSystem(platform, ask)
  const [forHttp, forHttps] = [findUsable(found.http), findUsable(found.https)]
  if (!forHttp && !forHttps) return undefined
  // Some libraries turn to the proxy by themselves: that request must not be sent through it, too.
  const hosts = [forHttp, forHttps].filter(Boolean).map((address) => new URL(address).hostname)
  const proxy = { http: forHttp, https: forHttps, except: [...new Set([...found.except, ...THIS_MACHINE, ...hosts])] }
  const settings = {
    http_proxy: proxy.http,
    https_proxy: proxy.https,
    no_proxy: proxy.except.flatMap(spellForPrograms).join(','),
  }
  for (const [name, value] of Object.entries(settings))
    for (const spelling of [name, name.toUpperCase()])
      if (value) env[spelling] = value
      else delete env[spelling]
  env['NODE_USE_ENV_PROXY'] = '1'
  return proxy
}

/** As other programs read these variables: the small spelling comes first. */
const readEnvironment = (env: NodeJS.ProcessEnv): OfficeProxy => ({
  http: env['http_proxy'] || env['HTTP_PROXY'] || '',
  https: env['https_proxy'] || env['HTTPS_PROXY'] || '',
  except: splitList(env['no_proxy'] || env['NO_PROXY']),
})

/** "10.*" and "169.254/16" as curl and Python read them, and as Node.js does. */
function spellForPrograms(entry: string): string[] {
  const numbers = /^(\d{1,3}(?:\.\d{1,3}){0,2})(?:(?:\.\*)+|\/(?:8|16|24))$/.exec(entry)?.[1]?.split('.')
  if (!numbers) return [entry]
  const fill = (rest: string) => [...numbers, rest, rest, rest].slice(0, 4).join('.')
  return [entry, `${fill('0')}/${numbers.length * 8}`, `${fill('0')}-${fill('255')}`]
}

const splitList = (text = '') => text.split(/[\s,;]+/).filter(Boolean)

/**
 * Proxies are often written without a scheme, and Node.js refuses to start with one that it doesn't speak. One on this
 * machine is the user's own tool: it comes and goes while the client and its gateway run, and the way is open without it.
 */
function findUsable(setting: string): string {
  const address = URL.parse(setting.includes('://') ? setting : `http://${setting}`)
  const isOffices = address?.protocol === 'http:' && !/^(?:localhost$|127\.|\[::1)/.test(address.hostname)
  return isOffices ? address.href : ''
}

async function readSystem(platform: NodeJS.Platform, ask: (command: Command) => Promise<string>): Promise<OfficeProxy> {
  const question = SYSTEM_QUESTIONS[platform]
  if (!question) return { http: '', https: '', except: [] }
  const text = await ask(question).catch(() => '')
  const found = question.read(text)
  if (platform !== 'win32' || !/^\s+AutoConfigURL\s+REG_\w+\s+\S/m.test(text)) return found
  // What the script says comes first for Windows, too. When it is not to be had, the rest counts.
  const chosen = await ask(SCRIPT_QUESTION).then(
    (answer) => answer.trim(),
    () => undefined,
  )
  return chosen === undefined ? found : { ...found, http: chosen, https: chosen }
}

/** Large offices have a script choose the proxy for each address. Windows runs it; what it says of the client's service counts for all. */
const SCRIPT_QUESTION: Command = {
  program: 'powershell.exe',
  args: [
    '-NoProfile',
    '-WindowStyle',
    'Hidden',
    '-Command',
    `$ErrorActionPreference = 'Stop'; $service = [Uri]$env:QUELVAR_SERVICE; $proxy = [Net.WebRequest]::GetSystemWebProxy()
    if (-not $proxy.IsBypassed($service)) { $proxy.GetProxy($service).AbsoluteUri }`,
  ],
  env: { QUELVAR_SERVICE: MAKER_ORIGIN },
}

const SYSTEM_QUESTIONS: Partial<Record<NodeJS.Platform, Command & { read: (text: string) => OfficeProxy }>> = {
  win32: {
    program: `${process.env['SystemRoot'] ?? 'C:\\Windows'}\\System32\\reg.exe`,
    args: ['query', 'HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Internet Settings'],
    read: readRegistry,
  },
  darwin: { program: '/usr/sbin/scutil', args: ['--proxy'], read: readMacSettings },
}

/** One proxy for everything, "office:8080", or one for each: "http=office:8080;https=office:8443". */
function readRegistry(text: string): OfficeProxy {
  const value = (name: string) => new RegExp(`^\\s+${name}\\s+REG_\\w+\\s+(.*?)\\s*$`, 'm').exec(text)?.[1] ?? ''
  const server = Number(value('ProxyEnable')) === 1 ? value('ProxyServer') : ''
  const proxyOf = (scheme: string) =>
    server.includes('=') ? (new RegExp(`(?:^|;)\\s*${scheme}=([^;]*)`).exec(server)?.[1] ?? '') : server
  return { http: proxyOf('http'), https: proxyOf('https'), except: splitList(value('ProxyOverride')) }
}

function readMacSettings(text: string): OfficeProxy {
  const value = (name: string) => new RegExp(`^\\s*${name} : (.*)$`, 'm').exec(text)?.[1] ?? ''
  const proxyOf = (scheme: string) =>
    value(`${scheme}Enable`) === '1' ? `${value(`${scheme}Proxy`)}:${value(`${scheme}Port`)}` : ''
  const list = /ExceptionsList : <array> \{([^}]*)\}/.exec(text)?.[1] ?? ''
  return {
    http: proxyOf('HTTP'),
    https: proxyOf('HTTPS'),
    except: [...list.matchAll(/\d+ : (\S+)/g)].map(([, name]) => name!),
  }
}

/** The exceptions as the browser reads them. A plain name stands for all below it, too. */
export const listBrowserExceptions = ({ except }: OfficeProxy): string[] =>
  except.flatMap((name) => {
    if (name.startsWith('.')) return [`*${name}`]
    return /^[a-z][\w.-]*$/i.test(name) ? [name, `*.${name}`] : [name]
  })
