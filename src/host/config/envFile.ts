import { clientPaths, ensureDiriDuzuHome } from '../core/clientHome.ts'
import { rememberSecret } from '../core/redact.ts'
import { writeStateFile } from '../core/stateFiles.ts'
import { readAnyText } from '../core/textFiles.ts'

const PAIR = /^([^#=]+)=(.*)$/s
const NAMES_A_SECRET = /key|token|secret|password/i

function noteSecret(key: string, value: string): string {
  if (NAMES_A_SECRET.test(key)) rememberSecret(value)
  return value
}

/** The gateway's environment file. Without a readable one there are no variables. */
export function readEnvKeyMap(): Map<string, string> {
  const pairs = new Map<string, string>()
  for (const line of readLines(clientPaths().ENV_PATH, '')) {
    const [, key = '', value = ''] = PAIR.exec(line) ?? []
    if (key.trim() !== '') pairs.set(key.trim(), noteSecret(key, value.trim()))
  }
  return pairs
}

function readLines(filePath: string, whenUnreadable?: string): string[] {
  try {
    return readAnyText(filePath).split(/\r?\n/)
  } catch (error) {
    if (whenUnreadable === undefined && (error as NodeJS.ErrnoException).code !== 'ENOENT') throw error
    return ['']
  }
}

/** A line break inside a value would give the gateway variables that nobody set. */
function refuseLineBreaks(key: string, value: string): void {
  // oxlint-disable-next-line no-control-regex -- the very characters that must not get in
  if (/[\r\n\0]/.test(key) || /[\r\n\0]/.test(value))
    throw new Error(`环境变量 ${JSON.stringify(key)} 含有换行或空字符，未写入`)
}

/** Sets variables where they stand, or at the end. Every other line stays as it is. */
export function upsertEnvKeys(filePath: string, values: Record<string, unknown>): void {
  const wanted = new Map(
    Object.entries(values)
      .map(([key, value]) => [key.trim(), String(value ?? '').trim()] as const)
      .filter(([key]) => key !== ''),
  )
  for (const [key, value] of wanted) refuseLineBreaks(key, noteSecret(key, value))
  ensureDiriDuzuHome()
  const lines = readLines(filePath).map((line) => {
    const key = PAIR.exec(line)?.[1]?.trim() ?? ''
    return wanted.has(key) ? `${key}=${wanted.get(key)}` : line
  })
  if (lines.at(-1) === '') lines.pop()
  for (const [key, value] of wanted)
    if (!lines.some((line) => line.startsWith(`${key}=`))) lines.push(`${key}=${value}`)
  writeStateFile(filePath, `${lines.join('\n')}\n`)
}

/** What the gateway needs of the signed-in account. */
export const writeAccountEnvironment = (apiKey: unknown) =>
  upsertEnvKeys(clientPaths().ENV_PATH, { CUSTOM_API_KEY: apiKey, OPENAI_API_KEY: apiKey, PYTHONIOENCODING: 'utf-8' })

/** After a sign-out the gateway must not go on with the key of an account that has left. */
export function clearAccountEnvironment(): void {
  const names = ['CUSTOM_API_KEY', 'OPENAI_API_KEY'].filter((name) => readEnvKeyMap().get(name))
  if (names.length > 0) upsertEnvKeys(clientPaths().ENV_PATH, Object.fromEntries(names.map((name) => [name, ''])))
}
