import fs from 'node:fs'
import path from 'node:path'
import { parseConfigText, tellUser } from '../config/runtimeConfig.ts'
import { clientPaths } from '../core/clientHome.ts'
import { ignoreFailure, runEach } from '../core/failures.ts'
import { patientlySync, pauseSync } from '../core/heldFiles.ts'
import { logLine } from '../core/launcherLog.ts'
import { keepDamagedCopy } from '../core/stateFiles.ts'
import { readAnyText } from '../core/textFiles.ts'

/**
 * What the gateway writes for itself, and cannot go on without when a power cut emptied it or cut it off. Devices, plugins and
 * sessions it notes anew; transcripts stay.
 */
const NOTED_BY_GATEWAY = ['{cron,devices,plugins}/*.json', 'agents/*/sessions/sessions.json']
const HALF_WRITTEN_PAUSE_MS = 25

/** A file that is held or forbidden is not damaged. */
function isDamaged(file: string): boolean {
  let text: string
  try {
    text = readAnyText(file)
  } catch {
    return false
  }
  try {
    const value = parseConfigText(text)
    return typeof value !== 'object' || value === null
  } catch {
    return true
  }
}

/**
 * Without their list the sessions are over, so each transcript is named as one that was reset when last written to. Else the
 * conversation of the day would stand behind all earlier ones.
 */
function archiveTranscripts(folder: string): void {
  for (const name of fs.globSync('*.jsonl', { cwd: folder, exclude: ['*.trajectory.jsonl'] }))
    ignoreFailure(() => {
      const transcript = path.join(folder, name)
      const instant = fs.statSync(transcript).mtime.toISOString().replaceAll(':', '-')
      patientlySync(() => fs.renameSync(transcript, `${transcript}.reset.${instant}`))
    })
}

function setAside(name: string): void {
  const file = path.join(clientPaths().DIRIDUZU_HOME, name)
  if (!isDamaged(file)) return
  const copy = keepDamagedCopy(file)
  if (path.basename(name) === 'sessions.json') archiveTranscripts(path.dirname(file))
  patientlySync(() => fs.rmSync(file))
  logLine(`后台服务的文件已损坏，将重新生成；原内容保留在: ${copy}`, 'stderr')
  const folder = path.dirname(name)
  // Else the client believes that the gateway knows its plugins.
  if (folder === 'plugins') fs.rmSync(clientPaths().DIRIDUZU_PLUGIN_SEED_STATE_PATH, { force: true })
  if (folder === 'cron') void tellUser('定时任务的记录已损坏，任务需要重新创建', `损坏的文件保留在：\n${copy}`)
}

/** Before the gateway starts: it begins such a file anew, and the damaged one stays beside it. */
export function setDamagedFilesAside(): void {
  const home = clientPaths().DIRIDUZU_HOME
  const suspects = fs.globSync(NOTED_BY_GATEWAY, { cwd: home }).filter((name) => isDamaged(path.join(home, name)))
  if (suspects.length > 0) pauseSync(HALF_WRITTEN_PAUSE_MS)
  runEach(...suspects.map((name) => () => setAside(name)))
}
