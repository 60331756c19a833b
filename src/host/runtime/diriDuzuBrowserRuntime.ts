import path from 'node:path'
import { shellIfAny } from '../core/shellAccess.ts'
import { indentLines, readModules, writeModule } from './edits/moduleFiles.ts'

/** The gateway's own control of Chrome, edited so that it works with what ships with the client. */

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
function replaceOnly(
  source: string,
  place: RegExp,
  edit: (found: string, ...groups: string[]) => string,
  failure: string,
): string {
  if ([...source.matchAll(place)].length !== 1) throw new Error(failure)
  return source.replace(place, edit)
}

/** The gateway starts the Chrome server that ships with the client, in the client's own executable. */
export function patchChromeMcpSource(source: string): string {
  const failure = '当前 DiriDuzu 版本无法定位浏览器组件启动入口'
  if (source.includes(PATCH_MARKER)) return source
  if (source.includes(FIRST_PATCH_MARKER)) {
    const [before = '', ...after] = source.split(FIRST_PATCH_MARKER)
    const edited = after.join(PATCH_MARKER)
    if (!FIRST_ARGUMENT.test(edited)) throw new Error(failure)
    return `${before}${PATCH_MARKER}${edited.replace(FIRST_ARGUMENT, "$1 '--filesystem-root', resolvePreferredTmpDir(),")}`
  }
  const scriptRuntimeSwitch = JSON.stringify({ ...shellIfAny()?.scriptRuntime.env })
  return replaceOnly(
    source,
    TRANSPORT,
    (_all, indent = '', stock = '') =>
      `${indentLines(
        indent,
        `// ${PATCH_MARKER}
const quelvarMcpEntry = command === DEFAULT_CHROME_MCP_COMMAND ? process.env.QUELVAR_CHROME_MCP_ENTRY : undefined
if (quelvarMcpEntry) await (await import('node:fs/promises')).access(quelvarMcpEntry)
const transport = new StdioTransport(quelvarMcpEntry ? {
  command: process.execPath,
  args: [quelvarMcpEntry, '--filesystem-root', resolvePreferredTmpDir(), ...buildChromeMcpArgs({ ...options, command: process.execPath })],
  env: { ...process.env, ...${scriptRuntimeSwitch} },
  stderr: 'pipe',
} : `,
      )}${stock})`,
    failure,
  )
}

/** Chrome asks its user at every attempt to attach, so there is one. */
export function patchChromeMcpAvailabilitySource(source: string): string {
  if (source.includes(ATTACH_PATCH_MARKER)) return source
  return replaceOnly(
    source,
    ATTACH_WAIT_OPENING,
    (opening, indent = '') =>
      `${opening}\n${indentLines(
        `${indent}  `,
        `// ${ATTACH_PATCH_MARKER}
if (profile.name === 'user' && process.env.QUELVAR_CHROME_MCP_ENTRY) {
  try {
    await chromeMcp.listChromeMcpTabs(${SINGLE_ATTACH_TIMEOUT_MS})
    return
  } catch (error) {
    throw new BrowserProfileUnavailableError(formatChromeMcpAttachFailure(error))
  }
}`,
      )}`,
    '当前 DiriDuzu 版本无法定位浏览器连接等待入口',
  )
}

/** Nothing is written before every module was edited in memory. */
export function installBrowserRuntimePatch(packageRoot: string): { changed: boolean } {
  const modules = readModules(path.join(packageRoot, 'dist'), /^(chrome-mcp|server-context)-.*\.js$/)
  if (!modules.some(({ text }) => text.includes(REAL_SESSION)))
    throw new Error('当前 DiriDuzu runtime 缺少 Chrome MCP 驱动')
  if (!modules.some(({ text }) => text.includes(ATTACH_WAIT)))
    throw new Error('当前 DiriDuzu runtime 缺少浏览器连接等待入口')
  const changed = modules
    .map((module) => {
      const launched = module.text.includes(REAL_SESSION) ? patchChromeMcpSource(module.text) : module.text
      return { module, text: launched.includes(ATTACH_WAIT) ? patchChromeMcpAvailabilitySource(launched) : launched }
    })
    .filter(({ module, text }) => text !== module.text)
  for (const { module, text } of changed) writeModule(module.path, text)
  return { changed: changed.length > 0 }
}
