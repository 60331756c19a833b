import fs from 'node:fs'
import path from 'node:path'
import { textOf, textsOf, type JsonRecord } from '../config/values.ts'
import { readRuntimeAuthPayload, resolveRuntimeApiKey, writeRuntimeAuthPayload } from '../core/homeAuth.ts'
import { ignoreFailure } from '../core/failures.ts'
import { patiently } from '../core/heldFiles.ts'
import { rememberSecret } from '../core/redact.ts'
import { isPlainObject, writeJsonFileWithTrailingNewline, writeStateFile } from '../core/stateFiles.ts'
import { readAnyText } from '../core/textFiles.ts'

/** A skill's settings. Skills and the gateway read it, so the account's key stands in it as plain text. */
const SKILL_ENV_FILE = 'env.json'
const KEY_NAME = 'API_KEY'

type SkillEnvPatch = {
  exists: boolean
  /** The skill asks for the account's model key. */
  hasApiKey: boolean
  updated: boolean
  path: string
}

type Slot = { record: JsonRecord; field: string }

/**
 * Every place of a parsed env.json that holds the key: a field of that name, or the value beside an entry's name.
 * An entry goes by the first name that it has; where a key is taken out, any of them will do.
 */
function findApiKeySlots(node: unknown, isTakenOut: boolean): Slot[] {
  if (Array.isArray(node)) return node.flatMap((item) => findApiKeySlots(item, isTakenOut))
  if (!isPlainObject(node)) return []
  const names = [node.key, node.name, node.envKey].filter((name) => name != null).map(textOf)
  return [
    ...(Object.hasOwn(node, KEY_NAME) ? [{ record: node, field: KEY_NAME }] : []),
    ...(names[0] === KEY_NAME || (isTakenOut && names.includes(KEY_NAME)) ? [{ record: node, field: 'value' }] : []),
    ...Object.values(node).flatMap((item) => findApiKeySlots(item, isTakenOut)),
  ]
}

/** The one walk for putting a key in and for taking it out. `choose` answers what takes the place of a held value; the same one leaves it. */
export function patchEnvFile(
  filePath: string,
  choose: (held: unknown) => unknown,
  { isTakenOut = false } = {},
): SkillEnvPatch {
  if (!fs.existsSync(filePath)) return { exists: false, hasApiKey: false, updated: false, path: filePath }
  const content: unknown = JSON.parse(readAnyText(filePath))
  const slots = findApiKeySlots(content, isTakenOut)
  const stale = slots.filter(({ record, field }) => record[field] !== choose(record[field]))
  for (const { record, field } of stale) record[field] = choose(record[field])
  if (stale.length > 0) writeJsonFileWithTrailingNewline(filePath, content)
  return { exists: true, hasApiKey: slots.length > 0, updated: stale.length > 0, path: filePath }
}

/** Gives a skill the account's key, if it asks for one. Fails when its settings are no JSON. */
export function injectSkillEnvApiKey(skillDir: string, apiKey: unknown): SkillEnvPatch {
  const folder = skillDir.trim()
  const key = textOf(apiKey)
  if (folder === '') return { exists: false, hasApiKey: false, updated: false, path: '' }
  rememberSecret(key)
  return patchEnvFile(path.join(folder, SKILL_ENV_FILE), (held) => (key === '' ? held : key))
}

/** An agent's folder may hold tens of thousands of files, so the search never holds up the host. */
export async function* findFiles(folder: string, isWanted: (name: string) => boolean): AsyncGenerator<string> {
  for (const entry of await fs.promises.readdir(folder, { withFileTypes: true })) {
    const place = path.join(folder, entry.name)
    if (entry.isDirectory()) yield* findFiles(place, isWanted)
    else if (isWanted(entry.name)) yield place
  }
}

export const isSkillEnvFile = (name: string) => name === SKILL_ENV_FILE

/** The same settings as lines, which many tools read. */
function blankEnvLines(filePath: string): void {
  const text = readAnyText(filePath)
  const blank = text.replace(/^(\s*(?:export\s+)?API_KEY\s*=).*$/gm, '$1')
  if (blank !== text) writeStateFile(filePath, blank)
}

/**
 * Takes every key out of a copy that leaves this machine. A file that nobody can read could still hold one:
 * it is deleted from the copy. Answers those files.
 */
export async function blankEnvApiKeys(copyDir: string): Promise<string[]> {
  const deleted: string[] = []
  for await (const file of findFiles(copyDir, (name) => ['.env', SKILL_ENV_FILE].includes(name.toLowerCase()))) {
    try {
      if (path.basename(file).startsWith('.')) blankEnvLines(file)
      else patchEnvFile(file, () => '', { isTakenOut: true })
    } catch {
      fs.rmSync(file, { force: true })
      deleted.push(file)
    }
  }
  return deleted
}

/** Gives every skill of a workspace the key of the account that it now belongs to. Answers how many took it. */
export async function injectWorkspaceEnvApiKeys(workspace: string, apiKey: unknown): Promise<number> {
  const key = textOf(apiKey)
  rememberSecret(key)
  if (key === '' || !fs.existsSync(workspace)) return 0
  let count = 0
  for await (const file of findFiles(workspace, isSkillEnvFile)) {
    try {
      if ((await patiently(() => patchEnvFile(file, () => key))).hasApiKey) count++
    } catch {
      // Settings that are no JSON cannot ask for a key.
    }
  }
  return count
}

/** For an agent that came while nobody was signed in, such as after a long download: its skills get the key of whoever comes next. */
export async function awaitAccountKey(workspace: string): Promise<void> {
  if (resolveRuntimeApiKey() !== '') return
  const waiting = new Set(textsOf(readRuntimeAuthPayload().keylessSkills))
  const known = waiting.size
  for await (const file of findFiles(workspace, isSkillEnvFile)) {
    const place = await fs.promises.realpath(file)
    ignoreFailure(() =>
      patchEnvFile(file, (held) => {
        if (held === '') waiting.add(place)
        return held
      }),
    )
  }
  if (waiting.size > known) writeRuntimeAuthPayload({ keylessSkills: [...waiting] })
}
