import { spawn, spawnSync } from 'node:child_process'
import os from 'node:os'
import path from 'node:path'

/** What the host knows of the machine it runs on. Rules take what they need of it as arguments. */
export type Machine = {
  platform: NodeJS.Platform
  arch: string
  env: NodeJS.ProcessEnv
  homeDir: string
  tmpDir: string
  workDir: string
  /** Milliseconds since the epoch. */
  now: () => number
  /** Milliseconds on a clock that nobody sets. What lasts, is awaited or is kept for a while within one run goes by it. */
  steadyNow: () => number
  spawn: typeof spawn
  spawnSync: typeof spawnSync
}

let current: Machine | undefined

export function machine(): Machine {
  return (current ??= {
    platform: process.platform,
    arch: process.arch,
    env: process.env,
    homeDir: os.homedir(),
    tmpDir: os.tmpdir(),
    workDir: process.cwd(),
    now: Date.now,
    steadyNow: () => Math.round(performance.now()),
    spawn,
    spawnSync,
  })
}

/** Runs the host's rules on another machine: another platform, a home of its own, a clock that both times go by. Answers how to go back. */
export function useMachine(changes: Partial<Machine>): () => void {
  const before = machine()
  current = { ...before, ...(changes.now && { steadyNow: changes.now }), ...changes }
  return () => {
    current = before
  }
}

/** Path rules of a platform, whatever platform this process runs on. */
export const pathRulesOf = (platform: NodeJS.Platform) => (platform === 'win32' ? path.win32 : path.posix)

export const isWindows = () => machine().platform === 'win32'
export const isMac = () => machine().platform === 'darwin'
