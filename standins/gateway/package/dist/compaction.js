import { ModelUnreachable, streamModel } from './model-client.js'
import { toModelMessages } from './prompt-builder.js'
import { appendRecord, readModelContext } from './transcript-store.js'

const FULL_SHARE = 0.8
const KEPT_MESSAGES = 6

/** When the conversation nearly fills the model's window, its older part is replaced by a summary. */
export async function compactWhenFull({ session, model, usage, signal, lock }) {
  if (!usage || !model || usage.input + usage.output < model.contextWindow * FULL_SHARE) return
  const context = readModelContext(session.file)
  // The kept part begins with a user turn, so that no tool result stands without its call.
  const from = context.messages.findLastIndex((record, index) => record.message.role === 'user' && index <= context.messages.length - KEPT_MESSAGES)
  const firstKept = context.messages[from]
  if (from <= 0) return
  await lock.releaseForPrompt()
  try {
    const answer = await streamModel({
      model, signal, tools: [], onText() {},
      system: 'Summarise this conversation for the assistant that will continue it: facts, decisions, open tasks, file names. Only the summary.',
      messages: [...toModelMessages({ summary: context.summary, messages: context.messages.slice(0, from) }), { role: 'user', text: 'Write the summary now.' }],
    })
    if (!answer.text.trim()) return
    await lock.writeSession(() => appendRecord(session.file, { type: 'compaction', summary: answer.text, firstKeptId: firstKept.id, tokensBefore: usage.input + usage.output }))
  } catch (error) {
    // The conversation goes on without a summary; the next turn tries again.
    if (!signal.aborted && !(error instanceof ModelUnreachable)) process.stderr.write(`compaction failed: ${error.message}\n`)
  }
}
