import { registerTools } from './agent-tools.js'
import { getMemoryIndexManager } from './manager-memory-index.js'
import { isSubagentSessionKey } from './session-key-utils-keys.js'
import { text, wholeNumber } from './values.js'

const formatError = (error) => (error instanceof Error ? error.message : String(error))

function buildPausedIndexResult(reason, debug) {
  return { text: `Memory search is paused: ${reason}. Read MEMORY.md and the files under memory/ instead.`, isError: true, details: { status: 'paused', reason, debug } }
}

/** Notes about the user stay with the agent that took them. */
const filterHitsBySessionVisibility = (hits, sessionKey) => (isSubagentSessionKey(sessionKey) ? hits.filter((hit) => hit.path !== 'MEMORY.md') : hits)

export const memorySearchTool = {
  name: 'memory_search',
  description: 'Search your memory: MEMORY.md and the notes under memory/.',
  parameters: { type: 'object', properties: { query: { type: 'string' }, maxResults: { type: 'integer' }, minScore: { type: 'number' } }, required: ['query'] },
  title: (args) => text(args.query),
  async run(args, { agent, run, manager = getMemoryIndexManager(agent) }) {
    const query = text(args.query)
    const runtimeDebug = []
    let hits = []
    let pauseReason = ''
    const searchOptions = {
      maxResults: wholeNumber(args.maxResults, 8, 1, 50),
      minScore: args.minScore,
    }
    try {
      hits = await manager.search(query, searchOptions)
      pauseReason = manager.status().pausedReason
      if (pauseReason) return buildPausedIndexResult(pauseReason, runtimeDebug)
      if (manager.status().outdated) {
        await manager.sync({ reason: 'search' })
        hits = await manager.search(query, searchOptions)
        pauseReason = manager.status().pausedReason
        if (pauseReason) return buildPausedIndexResult(pauseReason, runtimeDebug)
      }
      const visible = filterHitsBySessionVisibility(hits, run.sessionKey)
      const shown = visible.map((hit) => `${hit.path}:${hit.firstLine}-${hit.lastLine} (${hit.score.toFixed(2)})\n${hit.text}`)
      return { text: shown.join('\n\n') || 'Nothing found.', details: { status: 'completed', hits: visible.length, debug: runtimeDebug } }
    } catch (error) {
      return { text: `Memory search failed: ${formatError(error)}`, isError: true, details: { status: 'failed', debug: runtimeDebug } }
    }
  },
}

export const installMemoryTools = () => registerTools({ memory_search: memorySearchTool })
