import fs from 'node:fs'
import path from 'node:path'
import { parseOuterJson } from '../core/looseJson.ts'
import { isPlainObject, writeJsonFileWithTrailingNewline, writeStateFile } from '../core/stateFiles.ts'
import { readAnyText, readWholeText } from '../core/textFiles.ts'
import { resolvePythonCommand } from '../runtime/python.ts'
import { createSkillCache, skillCacheRevision } from '../core/skillRevision.ts'
import { SKILL_DOCUMENT_FILE } from './skillDocument.ts'
import {
  buildSkillMarketMetaFromSource,
  findSkillMetaFile,
  hasSkillDocument,
  readQuelvarSkillMeta,
} from './skillMarketMeta.ts'

/** The folder's time; empty when it cannot be read, and then nothing about it is remembered. */
export function getDirMtimeCacheKey(folder: string): string {
  try {
    return folder === '' ? '' : String(Math.round(fs.statSync(folder).mtimeMs))
  } catch {
    return ''
  }
}

/** Names of the skill folders in a folder. Hidden ones are installs that are still under way. */
export function listManagedSkillDirs(folder: string): string[] {
  try {
    return fs
      .readdirSync(folder, { withFileTypes: true })
      .filter((entry) => entry.isDirectory() && !entry.name.startsWith('.'))
      .map((entry) => entry.name)
  } catch {
    return []
  }
}

// ── Python ─────────────────────────────────────────────────────────────────

/** Skills are written for a "python" that many machines call otherwise. A second run changes nothing. */
export function rewriteSkillForPython(text: string, command: string): string {
  const called =
    command === 'python'
      ? text
      : text.replace(/(["'])python\1/g, () => `"${command}"`).replace(/\bpython(?=\s+"\{baseDir\}\/)/g, () => command)
  const corrected = called.replace(
    /^[^\S\n]*env:[ \t]*\[[ \t]*(["']?)PYTHONIOENCODING=utf-8\1[ \t]*\][ \t\r]*(?:\n|$)/m,
    '',
  )
  return ['command-dispatch:', 'command-tool:', 'command-arg-mode:']
    .reduce((current, key) => current.replace(new RegExp(`^${key}`, 'm'), (line) => `    ${line}`), corrected)
    .replace(/(?<!-m )pip install -r/g, () => `${command} -m pip install -r`)
}

/** Asking starts a process and holds the host meanwhile, so one answer serves all skills until the caches are dropped. */
const python = { command: '', revision: -1 }
function findPythonCommand(): string {
  if (python.revision !== skillCacheRevision)
    Object.assign(python, { command: resolvePythonCommand(), revision: skillCacheRevision })
  return python.command
}

/** Only for skills that the client installed. Answers whether the document was rewritten. */
function normalizeManagedPythonSkill(skillDir: string): boolean {
  try {
    if (!hasSkillDocument(skillDir) || !readQuelvarSkillMeta(skillDir)) return false
    const file = path.join(skillDir, SKILL_DOCUMENT_FILE)
    const text = readWholeText(file).text
    // No command changes a document without any of these.
    if (!/python|pip install -r|^command-/im.test(text)) return false
    const command = findPythonCommand()
    const rewritten = command === '' ? text : rewriteSkillForPython(text, command)
    if (rewritten === text) return false
    writeStateFile(file, rewritten)
    return true
  } catch {
    return false
  }
}

// ── Metadata ───────────────────────────────────────────────────────────────

/** Brings the metadata file to its present form, under the name that it has. */
function normalizeManagedSkillMarketMeta(skillDir: string): boolean {
  try {
    const file = hasSkillDocument(skillDir) ? findSkillMetaFile(skillDir) : undefined
    if (!file) return false
    // One that cannot be read right now fails here: it still knows which skill of the catalogue this is.
    const content = parseOuterJson(readAnyText(file))
    const current = isPlainObject(content) ? content : {}
    const rebuilt = buildSkillMarketMetaFromSource({ skillDir, marketMeta: current })
    if (JSON.stringify(current) === JSON.stringify(rebuilt)) return false
    writeJsonFileWithTrailingNewline(file, rebuilt)
    return true
  } catch {
    return false
  }
}

/** Folders of skills whose files are up to date, with the time of the folder then. */
const normalizedSkillCompatRoots = createSkillCache<string>()

/** Both, for every skill in a folder, once for each change of that folder. */
export function normalizeManagedSkillCompatibility(skillsRoot: string): void {
  const key = getDirMtimeCacheKey(skillsRoot)
  if (!fs.existsSync(skillsRoot) || (key !== '' && normalizedSkillCompatRoots().get(skillsRoot) === key)) return
  for (const name of listManagedSkillDirs(skillsRoot)) {
    const skillDir = path.join(skillsRoot, name)
    normalizeManagedPythonSkill(skillDir)
    normalizeManagedSkillMarketMeta(skillDir)
  }
  if (key !== '') normalizedSkillCompatRoots().set(skillsRoot, key)
}
