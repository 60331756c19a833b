import fs from 'node:fs'
import path from 'node:path'
import type { ContentChange } from '#bridge/agents.ts'
import type { AskingPage } from '#bridge/table.ts'
import { announceTo } from '../core/announce.ts'
import { isClutterName } from '../core/copyTree.ts'
import { ignoreFailure } from '../core/failures.ts'
import { machine } from '../core/machine.ts'
import { normalizeAgentContentRelativePath, resolveAgentContentRoot } from './contentBrowser.ts'

const CHANGE_PAUSE_MS = 240

type ContentWatcher = {
  page: AskingPage
  agentId: string
  rootPath: string
  /** Which folder it is, since another can have taken its name. */
  folder: string
  watcher: fs.FSWatcher
  timer: NodeJS.Timeout | undefined
  paths: Set<string>
}

/** One for each page, by its id. */
export const agentContentWatchers = new Map<number, ContentWatcher>()
/** The latest wish of each page: a start that had to wait meanwhile may be out of date. */
const latestStarts = new Map<number, symbol>()

/** Only some systems tell of changes in subfolders. */
function watchFolder(folder: string, listener: fs.WatchListener<string>): fs.FSWatcher {
  try {
    return fs.watch(folder, { recursive: true }, listener)
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'ERR_FEATURE_UNAVAILABLE_ON_PLATFORM') throw error
    return fs.watch(folder, listener)
  }
}

function notePath(paths: Set<string>, fileName: string | null): void {
  const changed = fileName ?? ''
  if (changed === '' || isClutterName(path.basename(changed))) return
  ignoreFailure(() => paths.add(normalizeAgentContentRelativePath(changed)))
}

function identifyFolder(rootPath: string): string {
  const stats = fs.statSync(rootPath, { throwIfNoEntry: false })
  return stats ? `${stats.ino} ${stats.birthtimeMs}` : ''
}

function watchForPage(page: AskingPage, agentId: string, rootPath: string): void {
  const send = (change: Pick<ContentChange, 'paths' | 'watchError'>) =>
    announceTo(page, 'onAgentContentChanged', { agentId, ...change, changedAt: machine().now() })
  const tell = () => {
    if (page.isGone()) {
      closeAgentContentWatcher(page.id)
      return
    }
    const paths = [...state.paths]
    state.paths.clear()
    send({ paths })
  }
  const watcher = watchFolder(rootPath, (_event, fileName) => {
    notePath(state.paths, fileName)
    clearTimeout(state.timer)
    state.timer = setTimeout(tell, CHANGE_PAUSE_MS)
  })
  const state: ContentWatcher = {
    page,
    agentId,
    rootPath,
    folder: identifyFolder(rootPath),
    watcher,
    timer: undefined,
    paths: new Set(),
  }
  agentContentWatchers.set(page.id, state)
  watcher.on('error', () => {
    if (!page.isGone()) send({ paths: [], watchError: true })
  })
}

/** Tells a page of changes in an agent's folder until it stops, asks for another agent, or is gone. */
export async function startAgentContentWatcher(page: AskingPage, agentId: unknown) {
  if (page.isGone()) throw new Error('当前窗口不可用')
  if (!latestStarts.has(page.id))
    page.onGone(() => {
      closeAgentContentWatcher(page.id)
      latestStarts.delete(page.id)
    })
  closeAgentContentWatcher(page.id)
  const start = Symbol('start')
  latestStarts.set(page.id, start)
  const root = await resolveAgentContentRoot(agentId)
  const watching = root.exists && latestStarts.get(page.id) === start
  if (watching) watchForPage(page, root.agentId, root.rootPath)
  return { agentId: root.agentId, watching, exists: root.exists }
}

export function closeAgentContentWatcher(pageId: number): void {
  if (latestStarts.has(pageId)) latestStarts.set(pageId, Symbol('stopped'))
  const state = agentContentWatchers.get(pageId)
  if (!state) return
  agentContentWatchers.delete(pageId)
  clearTimeout(state.timer)
  ignoreFailure(() => state.watcher.close())
}

/**
 * Lets go of an agent's folder, which is about to be exchanged or removed: Windows would refuse that.
 * The answer goes on for the pages that still want it, with what is there by then.
 */
export function releaseAgentContentFolder(agentId: string): () => void {
  const released = [...agentContentWatchers].filter(([, state]) => state.agentId === agentId)
  for (const [, { watcher, timer }] of released) {
    clearTimeout(timer)
    ignoreFailure(() => watcher.close())
  }
  return () => {
    for (const [pageId, state] of released) {
      if (agentContentWatchers.get(pageId) !== state) continue
      const { page, rootPath } = state
      if (page.isGone() || !fs.existsSync(rootPath)) closeAgentContentWatcher(pageId)
      else watchForPage(page, agentId, rootPath)
      if (!page.isGone()) announceTo(page, 'onAgentContentChanged', { agentId, paths: [], changedAt: machine().now() })
    }
  }
}

/** Whoever removes the folder and makes it anew leaves its watchers with the old one. */
export function followExchangedContentFolder(agentId: string): void {
  const isExchanged = [...agentContentWatchers.values()].some(
    (state) => state.agentId === agentId && identifyFolder(state.rootPath) !== state.folder,
  )
  if (isExchanged) releaseAgentContentFolder(agentId)()
}

export function closeAllAgentContentWatchers(): void {
  for (const pageId of agentContentWatchers.keys()) closeAgentContentWatcher(pageId)
}
