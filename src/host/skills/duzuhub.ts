import fs from 'node:fs'
import path from 'node:path'
import { DUZUHUB_SITE, NPM_REGISTRY } from '#shared/buildSettings.ts'
import { firstTextOf, listOf, readSection, textOf } from '../config/values.ts'
import { clientPaths, ensureDirSync } from '../core/clientHome.ts'
import { fetchJson } from '../core/httpClient.ts'
import { isWindows, machine } from '../core/machine.ts'
import { stripTrailingSlashes } from '../core/makerService.ts'
import { readSetting } from '../core/release.ts'
import { shellIfAny } from '../core/shellAccess.ts'
import { decodeChildProcessBuffer, runCommandSilent, type RunResult, type SilentOptions } from '../runtime/commands.ts'
import { buildEnv, type Variables } from '../runtime/environment.ts'
import { getEmbeddedNodeRuntimeInfoSync } from '../runtime/packagedRuntime.ts'
import { resolveWindowsNpmDirectSpawn } from '../runtime/windowsCommands.ts'
import { getWindowsSystemExecutablePath } from '../runtime/windowsSystem.ts'

/** The public skill registry and its command-line tool. */
const DUZUHUB_NPM_SPEC = 'duzuhub@0.7.0'
const LOOK_UP_TIMEOUT_MS = 5000
const LARGEST_SHIM_BYTES = 64 * 1024

/** A run of the client can name another site. */
const siteAddress = () => stripTrailingSlashes(readSetting('DUZUHUB_SITE')) || DUZUHUB_SITE

let _duzuhubRegistry = ''

/** Where the registry answers. Asked once; without an answer it is the site itself. */
export async function discoverDuzuHubRegistry(): Promise<string> {
  if (_duzuhubRegistry !== '') return _duzuhubRegistry
  const site = siteAddress()
  const named = await fetchJson(`${site}/.well-known/duzuhub.json`).catch(() => undefined)
  const { apiBase, registry } = readSection(named)
  return (_duzuhubRegistry = firstTextOf(apiBase, registry, site))
}

// ── Its tool ───────────────────────────────────────────────────────────────

type DuzuHubRunner = { command: string; prefix: string[]; mode: 'global' | 'npm-exec'; env?: Variables }

let _duzuhubRunner: DuzuHubRunner | undefined

/** The script that a Windows command file starts; empty for any other file. */
function readScriptOfShim(shimPath: string): string {
  try {
    if (!/\.cmd$/i.test(shimPath) || fs.statSync(shimPath).size > LARGEST_SHIM_BYTES) return ''
    const named =
      [...fs.readFileSync(shimPath, 'utf8').matchAll(/"([^"\r\n]+\.(?:js|mjs|cjs|ts))"/gi)].at(-1)?.[1] ?? ''
    const script = named.replace(/^%(?:~dp0|dp0%)[\\/]*/i, '').replaceAll('\\', path.sep)
    return script === '' ? '' : path.resolve(path.dirname(shimPath), script)
  } catch {
    return ''
  }
}

/** On Windows the tool is a command file, and a shell would read its arguments anew: its script is run directly. */
function resolveInstalledTool(places: string[]): DuzuHubRunner | undefined {
  if (!isWindows()) return { command: 'duzuhub', prefix: [], mode: 'global' }
  const program = places.find((place) => /\.exe$/i.test(place))
  if (program) return { command: program, prefix: [], mode: 'global' }
  const script = places.map(readScriptOfShim).find((file) => file !== '' && fs.existsSync(file))
  const node = getEmbeddedNodeRuntimeInfoSync()
  return script && node
    ? { command: node.command, prefix: [script], mode: 'global', env: { ...shellIfAny()?.scriptRuntime.env } }
    : undefined
}

/** The tool on the PATH, else the package manager's run of the pinned one. Decided once. */
export function resolveDuzuHubRunner(): DuzuHubRunner {
  if (_duzuhubRunner) return _duzuhubRunner
  const { BRIMLET_NPM_CACHE } = clientPaths()
  ensureDirSync(BRIMLET_NPM_CACHE)
  const { status, stdout } = machine().spawnSync(
    isWindows() ? getWindowsSystemExecutablePath('where.exe') : 'which',
    ['duzuhub'],
    {
      env: buildEnv(),
      windowsHide: true,
      timeout: LOOK_UP_TIMEOUT_MS,
    },
  )
  const places = decodeChildProcessBuffer(Buffer.from(stdout ?? ''))
    .split(/\r?\n/)
    .map((line) => line.trim())
    .filter((line) => line !== '')
  const installed = status === 0 && places.length > 0 ? resolveInstalledTool(places) : undefined
  return (_duzuhubRunner = installed ?? {
    command: 'npm',
    prefix: ['exec', '--yes', '--cache', BRIMLET_NPM_CACHE, '--registry', NPM_REGISTRY, DUZUHUB_NPM_SPEC, '--'],
    mode: 'npm-exec',
  })
}

const NO_PACKAGE_MANAGER = '未找到可用的 npm，暂时无法使用公共技能库。请安装 Node.js 后重试'

export async function runDuzuHub(args: string[], options: SilentOptions = {}): Promise<RunResult> {
  const runner = resolveDuzuHubRunner()
  // The command interpreter would read the names of skills as commands.
  if (isWindows() && runner.mode === 'npm-exec' && !resolveWindowsNpmDirectSpawn(runner.command, [])) {
    throw new Error(NO_PACKAGE_MANAGER)
  }
  const { BRIMLET_NPM_CACHE, DIRIDUZU_HOME } = clientPaths()
  return runCommandSilent(runner.command, [...runner.prefix, ...args], {
    ...options,
    env: {
      ...options.env,
      ...runner.env,
      npm_config_cache: BRIMLET_NPM_CACHE,
      npm_config_registry: NPM_REGISTRY,
      DUZUHUB_SITE: siteAddress(),
      DUZUHUB_REGISTRY: await discoverDuzuHubRegistry(),
      DUZUHUB_WORKDIR: DIRIDUZU_HOME,
    },
  }).catch((error: NodeJS.ErrnoException) => {
    throw runner.mode === 'npm-exec' && error.code === 'ENOENT'
      ? new Error(NO_PACKAGE_MANAGER, { cause: error })
      : error
  })
}

/** For tests: the registry and the way to run the tool are otherwise found once in a run of the client. */
export function forgetDuzuHub(): void {
  _duzuhubRegistry = ''
  _duzuhubRunner = undefined
}

// ── What it offers ─────────────────────────────────────────────────────────

const SORT_KEYS: Readonly<Record<string, string>> = {
  downloads: 'downloads',
  download: 'downloads',
  rating: 'stars',
  stars: 'stars',
  star: 'stars',
  installs: 'installsCurrent',
  install: 'installsCurrent',
  current: 'installsCurrent',
  installsalltime: 'installsAllTime',
  alltime: 'installsAllTime',
  trending: 'trending',
}

export function mapMarketSort(sort?: unknown): string {
  const word = textOf(sort).toLowerCase()
  return Object.hasOwn(SORT_KEYS, word) ? SORT_KEYS[word]! : 'updated'
}

async function askRegistry(pathname: string, query: Record<string, string>) {
  const registry = await discoverDuzuHubRegistry()
  const address = new URL(pathname, registry)
  address.search = new URLSearchParams(query).toString()
  return { registry, answer: readSection(await fetchJson(address.href)) }
}

export async function searchDuzuHub(query: unknown): Promise<{ registry: string; items: unknown[] }> {
  const { registry, answer } = await askRegistry('/api/v1/search', { q: textOf(query) || 'skill', limit: '24' })
  return { registry, items: listOf(answer.results) }
}

type MarketListing = { registry: string; mode: 'search' | 'explore'; items: unknown[]; nextCursor: unknown }

export async function listDuzuHubSkills(
  options: { query?: unknown; limit?: unknown; sort?: unknown } = {},
): Promise<MarketListing> {
  const limit = String(Math.min(60, Math.max(1, Math.floor(Number(options.limit)) || 24)))
  const q = textOf(options.query)
  const isSearch = q !== ''
  const { registry, answer } = isSearch
    ? await askRegistry('/api/v1/search', { q, limit })
    : await askRegistry('/api/v1/skills', { sort: mapMarketSort(options.sort), limit })
  return {
    registry,
    mode: isSearch ? 'search' : 'explore',
    items: listOf(isSearch ? answer.results : answer.items),
    nextCursor: answer.nextCursor ?? null,
  }
}
