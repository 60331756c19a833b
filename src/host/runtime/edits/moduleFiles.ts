import fs from 'node:fs'
import path from 'node:path'
import { patientlySync } from '../../core/heldFiles.ts'
import { replaceStateFile } from '../../core/stateFiles.ts'

export type ModuleFile = { path: string; name: string; text: string }

/** The modules of the installed gateway whose names begin so; its builds put a hash behind a name. */
export function readModules(dist: string, namePattern: RegExp): ModuleFile[] {
  return fs
    .readdirSync(dist)
    .filter((name) => namePattern.test(name))
    .map((name) => {
      const file = path.join(dist, name)
      return { path: file, name, text: patientlySync(() => fs.readFileSync(file, 'utf8')) }
    })
}

/** A gateway that starts meanwhile reads the old module or the new one, never a part of either. */
export const writeModule = (file: string, text: string): void => {
  replaceStateFile(file, text, { mode: 0o644 })
}

export const countOf = (text: string, part: string) => text.split(part).length - 1

/** Indents every line of an inserted text like the line beside it. */
export const indentLines = (indent: string, lines: string) =>
  lines
    .split('\n')
    .map((line) => (line === '' ? '' : indent + line))
    .join('\n')
