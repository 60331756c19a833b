import fs from 'node:fs'
import path from 'node:path'
import { requireAgent } from './config-store.js'
import { parseAgentSessionKey } from './session-key-utils-keys.js'
import { readSession } from './session-store.js'
import { cancelTaskById, getTaskById, listTasks } from './task-registry-store.js'
import { readNewestRecords } from './transcript-store.js'
import { list, notFound, text, wholeNumber } from './values.js'
import { resolveWithin } from './workspace-files.js'

const MAX_ARTIFACT_BYTES = 20 * 1024 * 1024
const TYPES = { '.md': 'text/markdown', '.txt': 'text/plain', '.html': 'text/html', '.csv': 'text/csv', '.json': 'application/json', '.png': 'image/png', '.jpg': 'image/jpeg', '.pdf': 'application/pdf' }

function requireTask(taskId) {
  const task = getTaskById(taskId)
  if (!task) throw notFound(`task not found: ${text(taskId)}`)
  return task
}

/** The files that a task's agent wrote, or named for the user, and that are still there. */
function findArtifacts(task) {
  const owner = parseAgentSessionKey(task.childSessionKey)
  const agent = requireAgent(owner?.agentId)
  const session = readSession({ key: task.childSessionKey, agent })
  const blocks = session ? readNewestRecords(session.file, 1000, (record) => record.message?.role === 'assistant').flatMap((record) => list(record.message.content)) : []
  const named = blocks.flatMap((block) => (block.type === 'toolCall' && block.name === 'write' ? [text(block.arguments?.path)] : [...text(block.text).matchAll(/^MEDIA:\s*(.+)$/gm)].map((match) => match[1].trim())))
  const files = new Map()
  for (const name of named) {
    try {
      const file = resolveWithin([agent.workspace], name)
      const { size } = fs.statSync(file)
      const relative = path.relative(agent.workspace, file)
      files.set(file, {
        file, id: Buffer.from(relative).toString('base64url'), title: path.basename(file), type: 'file', sizeBytes: size,
        mimeType: TYPES[path.extname(file).toLowerCase()] ?? 'application/octet-stream', download: { mode: size <= MAX_ARTIFACT_BYTES ? 'bytes' : 'unsupported' },
      })
    } catch { /* deleted since, an address, or outside the workspace */ }
  }
  return [...files.values()]
}

const shown = ({ file: _file, ...artifact }) => artifact

export const taskRequests = {
  'tasks.list': { scope: 'operator.read', run: ({ params }) => ({ tasks: listTasks({ sessionKey: params.sessionKey, limit: wholeNumber(params.limit, 100, 1, 500) }) }) },
  'tasks.get': { scope: 'operator.read', run: ({ params }) => ({ task: requireTask(params.taskId) }) },
  'tasks.cancel': { scope: 'operator.write', run: ({ params }) => cancelTaskById(params) },
  'artifacts.list': { scope: 'operator.read', run: ({ params }) => ({ artifacts: findArtifacts(requireTask(params.taskId)).map(shown) }) },
  'artifacts.download': {
    scope: 'operator.read',
    run({ params }) {
      const artifact = findArtifacts(requireTask(params.taskId)).find((candidate) => candidate.id === text(params.artifactId))
      if (!artifact || artifact.download.mode === 'unsupported') throw notFound('artifact not found')
      return { artifact: shown(artifact), data: fs.readFileSync(artifact.file).toString('base64') }
    },
  },
}
