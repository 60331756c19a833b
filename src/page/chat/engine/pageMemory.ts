/** What only the page knows of an agent's chat, kept for the page that comes after this one. */
import { readRecord } from '#shared/values.ts'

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
      const { [agentId]: known, ...others } = read()
      if (!known && !value) return
      try {
        localStorage.setItem(key, JSON.stringify(value ? { ...others, [agentId]: value } : others))
      } catch {
        // A full storage: now only a kill could lose it.
      }
    },
    /** What the page before this one left behind; told once. */
    take(agentId: string): unknown {
      const value = left[agentId]
      delete left[agentId]
      return value
    },
  }
}
