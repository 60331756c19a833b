import fs from 'node:fs'
import path from 'node:path'
import { list, text } from './values.js'

const WORKSPACE_FILES = ['AGENTS.md', 'SOUL.md', 'IDENTITY.md', 'USER.md', 'TOOLS.md', 'MEMORY.md']
/** What the agent knows of its owner is not for a group. */
const PRIVATE_FILES = ['USER.md', 'MEMORY.md']
const MAX_FILE_CHARACTERS = 20_000

/** Everything that the model is told before the conversation. */
export function buildSystemPrompt({ agent, tools, skills, isForGroup, additions = [] }) {
  const files = WORKSPACE_FILES.filter((name) => !isForGroup || !PRIVATE_FILES.includes(name)).map((name) => ({ name, content: readWorkspaceFile(path.join(agent.workspace, name)) })).filter((file) => file.content)
  return [
    `You are ${agent.name}, a personal agent on the user's own machine. Answer in the user's language.`,
    `Your workspace is ${agent.workspace}. Paths are relative to it. Now: ${new Date().toString()}.`,
    'When you produce a picture or another file for the user, name it on a line of its own, by its address or its absolute path: MEDIA: /absolute/path.',
    tools.length > 0 ? 'Use your tools when the task needs them. Never claim to have done what no tool did.' : 'You have no tools in this conversation. Say so when a task would need them.',
    ...(list(skills).length > 0 ? [`# Skills\nRead a skill's file before you use it.\n${skills.map((skill) => `- ${skill.name}: ${skill.description} (${skill.filePath})`).join('\n')}`] : []),
    ...files.map((file) => `# ${file.name}\n${file.content}`),
    ...additions.map(text).filter(Boolean),
  ].join('\n\n')
}

function readWorkspaceFile(file) {
  try {
    return fs.readFileSync(file, 'utf8').trim().slice(0, MAX_FILE_CHARACTERS)
  } catch {
    return ''
  }
}

/** Stored messages as the model client takes them. */
export function toModelMessages({ summary, messages }) {
  const turns = summary ? [{ role: 'user', text: `Summary of the conversation so far:\n${summary}` }] : []
  let aborted = false
  for (const { message } of messages) {
    const content = messageText(message)
    if (message.role === 'user') {
      turns.push({ role: 'user', text: aborted ? `Note: The previous agent run was aborted by the user.\n${content}` : content })
      aborted = false
    } else if (message.role === 'toolResult') {
      turns.push({ role: 'tool', toolCallId: message.toolCallId, text: content })
    } else if (message.role === 'assistant') {
      aborted = message.stopReason === 'aborted'
      const toolCalls = list(message.content).filter((block) => block.type === 'toolCall').map((block) => ({ id: block.id, name: block.name, arguments: JSON.stringify(block.arguments ?? {}) }))
      if (content || toolCalls.length > 0) turns.push({ role: 'assistant', text: content, toolCalls })
    }
  }
  return closeToolCalls(turns)
}

/** A run that was cut off leaves calls without results, which model endpoints refuse. */
function closeToolCalls(turns) {
  const answered = new Set(turns.filter((turn) => turn.role === 'tool').map((turn) => turn.toolCallId))
  const asked = new Set()
  return turns.flatMap((turn) => {
    if (turn.role === 'tool') return asked.has(turn.toolCallId) ? [turn] : []
    const open = (turn.toolCalls ?? []).filter((call) => { asked.add(call.id); return !answered.has(call.id) })
    return [turn, ...open.map((call) => ({ role: 'tool', toolCallId: call.id, text: '[interrupted]' }))]
  })
}

export const messageText = (message) => (typeof message.content === 'string'
  ? message.content
  : list(message.content).filter((block) => block.type === 'text').map((block) => block.text).join('\n'))
