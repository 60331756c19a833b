/*
 * Turns loosely typed requests and updater data into the version keys, notes, file names and
 * channel of a macOS update, and writes the file that configures the updater. The functions keep
 * no state between calls.
 */
import fs from 'node:fs'
import path from 'node:path'
import type { UpdateInformation } from '#shell/index.ts'
import { isRecord, readFirstText, readNumber, readText } from '#shared/values.ts'
import { ensureDirSync } from '../core/clientHome.ts'
import { messageOf } from '../core/failures.ts'
import { machine } from '../core/machine.ts'
import { shell } from '../core/shellAccess.ts'

/** How updates of a macOS client are named, described and configured. */

export const resolveMacAutoUpdateExpectedVersion = (request: Record<string, unknown>) =>
  readFirstText(request.latestVersion, request.version)
/**
 * A request without a key gets one from its version and build: 1.8.0 with build 12 gives
 * "1.8.0-12". The same request thus leads to the same key when it comes again for installation.
 */
export const resolveMacAutoUpdateVersionKey = (request: Record<string, unknown>) =>
  readText(request.versionKey) || `${resolveMacAutoUpdateExpectedVersion(request)}-${readNumber(request.buildNumber)}`

export function normalizeMacAutoUpdateReleaseNotes(notes: unknown): string {
  // A list becomes one text with a blank line between entries. Version 1.8.0 with the note
  // "Faster" gives "[1.8.0]" above "Faster"; an entry with only one of the two gives just that,
  // and empty entries vanish.
  if (!Array.isArray(notes)) return readText(notes)
  return notes
    .map((item: unknown) => {
      if (!isRecord(item)) return readText(item)
      const version = readFirstText(item.version, item.versionName)
      const note = readFirstText(item.note, item.releaseNotes)
      return version && note ? `[${version}]\n${note}` : version || note
    })
    .filter((text) => text !== '')
    .join('\n\n')
    .trim()
}

export const resolveMacAutoUpdateFileName = (filePath: string, { releaseName, version }: Partial<UpdateInformation>) =>
  path.basename(filePath) || readText(releaseName) || `quelvar ${readText(version) || 'update'}`

/** "1.8.0-beta.2" follows the channel "beta". */
export const resolveUpdateChannel = (version: string): string =>
  /^v?\d+\.\d+\.\d+-([a-z0-9-]+)(?:\.[a-z0-9-]+)*$/i.exec(version.trim())?.[1]?.toLowerCase() ?? 'latest'

const MAC_AUTO_UPDATE_CACHE_DIR_NAME = 'quelvar-updater'

/** What the shell's updater reads. */
export function ensureMacAutoUpdateConfigFile(feedUrl: string, channel: string): string {
  const { data } = shell().app.paths
  const file = data
    ? path.join(data, 'mac-auto-update.yml')
    : path.join(machine().tmpDir, 'quelvar-mac-auto-update.yml')
  // The channel is named only if it differs from 'latest', and the empty last item ends the file
  // with a line break.
  const content = [
    'provider: generic',
    `url: ${feedUrl}`,
    ...(channel === 'latest' ? [] : [`channel: ${channel}`]),
    `updaterCacheDirName: ${MAC_AUTO_UPDATE_CACHE_DIR_NAME}`,
    '',
  ].join('\n')
  try {
    ensureDirSync(path.dirname(file))
    // An unchanged file is not written again, as this runs on every download and install request.
    if (!fs.existsSync(file) || fs.readFileSync(file, 'utf8') !== content) fs.writeFileSync(file, content)
    return file
  } catch (error) {
    throw new Error(`生成自动更新配置失败: ${messageOf(error, 'unknown error')}`, { cause: error })
  }
}
