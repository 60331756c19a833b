/** What only the page knows of an agent's chat, kept for the page that comes after this one. */
import { readRecord } from '#shared/values.ts'
import { launcher } from '../../launcher/launcher.ts'

/** Of these the newest text could not be written down everywhere: the next time tries again, whatever has changed. */
const behind = new Set<string>()

/** The browser writes its storage down seconds later, and a killed client would lose what was said last: the host has it at once. */
function store(key: string, text: string): void {
  behind.delete(key)
  void launcher().pageMemoryKeep?.({ name: key, text })
    .then(({ success, error }) => { if (!success) throw new Error(error) })
    .catch((error: unknown) => {
      behind.add(key)
      console.warn('[quelvar] the host could not keep what the chat remembers:', error)
    })
  try {
    localStorage.setItem(key, text)
  } catch {
    // A full storage: then only the host has it.
    behind.add(key)
  }
}

/** Before anybody reads it: what the host has is never older. */
export async function recallPageMemory(): Promise<void> {
  try {
    for (const [key, text] of Object.entries(await launcher().pageMemoryLoad?.() ?? {})) localStorage.setItem(key, text)
  } catch (error) {
    console.warn('[quelvar] what the host keeps for the chat could not be read:', error)
  }
}

export function createPageMemory(key: string) {
  const read = () => {
    try {
      return readRecord(JSON.parse(localStorage.getItem(key) ?? ''))
    } catch {
      return {}
    }
  }
  const left = read()

  return {
    keep(agentId: string, value: object | undefined): void {
      const known = read()
      const text = JSON.stringify({ ...known, [agentId]: value })
      // Each history asks for it, and most change nothing.
      if (text !== JSON.stringify(known) || behind.has(key)) store(key, text)
    },
    /** What the page before this one left behind; told once. */
    take(agentId: string): unknown {
      const value = left[agentId]
      delete left[agentId]
      return value
    },
  }
}
