// What an agent can do besides talking. Every tool answers text, and may add details for the client.
import fs from 'node:fs'
import path from 'node:path'
import { writeFileAtomic } from './atomic-files.js'
import { runShellCommand } from './bash-tools.exec-runtime-shell.js'
import { loadConfig } from './config-store.js'
import { skillFolders } from './skills-catalog.js'
import { isToolAllowed } from './tool-policy.js'
import { text, wholeNumber } from './values.js'
import { resolveWithin } from './workspace-files.js'

const MAX_READ_CHARACTERS = 100_000
const object = (properties, required = Object.keys(properties)) => ({ type: 'object', properties, required })
const string = (description) => ({ type: 'string', description })
const integer = (description) => ({ type: 'integer', description })

/** @typedef {{ agent: any, run: any, signal: AbortSignal }} ToolContext */

const fileTools = {
  read: {
    description: 'Read a text file of the workspace or of a skill.',
    parameters: object({ path: string('File path'), offset: integer('First line, from 1'), limit: integer('Number of lines') }, ['path']),
    title: (args) => text(args.path),
    run(args, { agent }) {
      const file = resolveWithin([agent.workspace, ...skillFolders(agent).map((folder) => folder.path)], args.path)
      const lines = fs.readFileSync(file, 'utf8').split('\n')
      const first = wholeNumber(args.offset, 1, 1) - 1
      const shown = lines.slice(first, first + wholeNumber(args.limit, 2000, 1)).join('\n')
      return { text: shown.length > MAX_READ_CHARACTERS ? `${shown.slice(0, MAX_READ_CHARACTERS)}\n[cut: read on with offset]` : shown }
    },
  },
  write: {
    description: 'Write a text file in the workspace. Missing folders are created; an existing file is replaced.',
    parameters: object({ path: string('File path'), content: string('The whole new text') }),
    title: (args) => text(args.path),
    run(args, { agent }) {
      const file = resolveWithin([agent.workspace], args.path)
      writeFileAtomic(file, String(args.content ?? ''), { mode: 0o644 })
      return { text: `Wrote ${path.relative(agent.workspace, file)}` }
    },
  },
  edit: {
    description: 'Replace one passage of a text file in the workspace. The passage must occur exactly once.',
    parameters: object({ path: string('File path'), oldText: string('The passage as it stands'), newText: string('Its replacement') }),
    title: (args) => text(args.path),
    run(args, { agent }) {
      const file = resolveWithin([agent.workspace], args.path)
      const pieces = fs.readFileSync(file, 'utf8').split(String(args.oldText || '\0'))
      if (pieces.length !== 2) throw new Error(`the passage occurs ${pieces.length - 1} times`)
      writeFileAtomic(file, pieces.join(String(args.newText ?? '')), { mode: fs.statSync(file).mode & 0o777 })
      return { text: `Edited ${path.relative(agent.workspace, file)}` }
    },
  },
  ls: {
    description: 'List a folder of the workspace.',
    parameters: object({ path: string('Folder path; the workspace itself when left out') }, []),
    title: (args) => text(args.path) || '.',
    run(args, { agent }) {
      const entries = fs.readdirSync(resolveWithin([agent.workspace], text(args.path) || '.'), { withFileTypes: true })
      return { text: entries.map((entry) => (entry.isDirectory() ? `${entry.name}/` : entry.name)).sort().slice(0, 1000).join('\n') || '(empty)' }
    },
  },
  exec: {
    description: 'Run a shell command in the workspace and read its output.',
    parameters: object({ command: string('The command line'), timeout: integer('Seconds until it is ended') }, ['command']),
    title: (args) => text(args.command),
    async run(args, { agent, signal }) {
      const limit = wholeNumber(loadConfig().tools?.exec?.timeoutSec, 1800, 1)
      const result = await runShellCommand({ command: String(args.command ?? ''), cwd: agent.workspace, timeoutMs: wholeNumber(args.timeout, limit, 1, limit) * 1000, signal })
      const ending = result.timedOut ? '\n[ended: time is up]' : result.code === 0 ? '' : `\n[exit code ${result.code}]`
      return { text: `${result.output}${ending}`.trim() || '(no output)', isError: result.timedOut || result.code !== 0, details: { status: result.code === 0 ? 'completed' : 'failed', exitCode: result.code, pid: result.pid } }
    },
  },
}

const tools = new Map(Object.entries(fileTools))

/** Adds tools of other modules and of plugins. */
export function registerTools(more) {
  for (const [name, tool] of Object.entries(more)) tools.set(name, tool)
}

export function removePluginTools() {
  for (const [name, tool] of tools) if (tool.plugin) tools.delete(name)
}

export const listTools = (agent, providerId) => [...tools].filter(([name]) => isToolAllowed(name, agent, providerId)).map(([name, tool]) => ({ name, ...tool }))
