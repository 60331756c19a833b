import { channels, type Launcher, type BuildValues } from './index.ts'
import { channelOf, type Entry } from './table.ts'

export type Transport = {
  invoke(channel: string, args: unknown[]): Promise<unknown>
  send(channel: string, payload: unknown[]): void
  on(channel: string, listener: (...payload: unknown[]) => void): () => void
  pathOfFile(file: unknown): string
}

/** Builds the page's `launcher` on the shell's transport. A method sends exactly the arguments that it declares. */
export function buildLauncher(transport: Transport, buildValues: BuildValues): Launcher {
  const member = (name: string, entry: Entry) => {
    const channel = channelOf(name, entry)
    if (entry.kind === 'event') return (listener: (...payload: unknown[]) => void) => transport.on(channel, listener)
    const { arity, send } = entry as { arity: number; send?: (...args: unknown[]) => unknown[] }
    const shape = (args: unknown[]) => (send ? send(...args) : Array.from({ length: arity }, (_, at) => args[at]))
    return entry.kind === 'message'
      ? (...args: unknown[]) => transport.send(channel, shape(args))
      : (...args: unknown[]) => transport.invoke(channel, shape(args))
  }
  const members = Object.entries(channels).map(([name, entry]) => [name, member(name, entry as unknown as Entry)])
  return Object.freeze({
    ...Object.fromEntries(members),
    getPathForFile: (file: unknown) => transport.pathOfFile(file),
    buildValues: Object.freeze({ ...buildValues }),
  }) as Launcher
}
