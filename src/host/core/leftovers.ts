import fs from 'node:fs'
import net from 'node:net'
import os from 'node:os'
import path from 'node:path'
import { clientPaths } from './clientHome.ts'
import { finishBrokenInstalls, removeLeftover } from './installTransaction.ts'
import { machine } from './machine.ts'
import { isPartialName } from './stateFiles.ts'

/** From the client home down to the settings of an agent's skill: "workspaces/<agent>/skills/<skill>/env.json". */
const DEEPEST_FOLDER = 4
/** Large, and replaced as a whole when they are damaged. */
const SKIPPED_FOLDERS = new Set(['node_modules', 'node-runtime', 'npm', 'npm-cache', '.git'])
/** Those of the browser that draws the window, too. */
const TEMPORARY_NAME =
  /^(?:\.?org\.chromium\.Chromium\.|(?:quelvar-(agent|published-agent|preset-agent|skill|recommend-skills|elevated|node)|diriduzu-plugin-install|brimlet-share)-)/
const DAY_MS = 86_400_000

async function tidyFolder(folder: string, depth: number): Promise<void> {
  if (path.basename(folder) === 'skills') await finishBrokenInstalls(folder)
  for (const entry of await fs.promises.readdir(folder, { withFileTypes: true }).catch(() => [])) {
    const place = path.join(folder, entry.name)
    if (entry.isDirectory()) {
      if (depth < DEEPEST_FOLDER && !SKIPPED_FOLDERS.has(entry.name)) await tidyFolder(place, depth + 1)
    } else if (isPartialName(entry.name) && !entry.name.includes(`.part-${process.pid}-`)) await removeLeftover(place)
  }
}

/** Removes what a client that was killed left half written. Some of it holds the account's token. */
export async function removeLeftovers(dataFolder: string): Promise<void> {
  await tidyFolder(clientPaths().DIRIDUZU_HOME, 0)
  await tidyFolder(dataFolder, DEEPEST_FOLDER)
  // The browser keeps to the folder that all users share.
  for (const folder of new Set([machine().tmpDir, os.tmpdir()])) await tidyTemporaryFolder(folder)
}

/** The user's own browser may run for days, and is found by a socket in such a folder. */
function isBrowserAlive(folder: string): Promise<boolean> {
  const { promise, resolve } = Promise.withResolvers<boolean>()
  const socket = net.connect(path.join(folder, 'SingletonSocket'))
  socket.once('connect', () => resolve(true)).once('error', () => resolve(false))
  return promise.finally(() => socket.destroy())
}

async function tidyTemporaryFolder(folder: string): Promise<void> {
  for (const name of await fs.promises.readdir(folder).catch(() => [])) {
    if (!TEMPORARY_NAME.test(name)) continue
    const about = await fs.promises.lstat(path.join(folder, name)).catch(() => undefined)
    // Another user's client may be at work there.
    if (!about || machine().now() - about.mtimeMs <= DAY_MS || about.uid !== (process.getuid?.() ?? about.uid)) continue
    if (!(await isBrowserAlive(path.join(folder, name)))) await removeLeftover(path.join(folder, name))
  }
}
