import { spawn } from 'node:child_process'
import { ROOT } from './prepare.mjs'

export type Job = { name: string; command: string; args: string[] }

/** Runs jobs side by side; prints a line for each, and the output of those that failed. */
export async function runJobs(jobs: Job[]): Promise<boolean> {
  const results = await Promise.all(jobs.map(runJob))
  return results.every(Boolean)
}

function runJob({ name, command, args }: Job): Promise<boolean> {
  const started = Date.now()
  return new Promise((resolve) => {
    const child = spawn(command, args, { cwd: ROOT, stdio: ['ignore', 'pipe', 'pipe'] })
    let output = ''
    child.stdout.on('data', (chunk) => (output += chunk))
    child.stderr.on('data', (chunk) => (output += chunk))
    const settle = (passed: boolean) => {
      process.stdout.write(
        `${passed ? '✓' : '✗'} ${name} (${((Date.now() - started) / 1000).toFixed(1)} s)\n${passed ? '' : `${output}\n`}`,
      )
      resolve(passed)
    }
    child.on('error', (error) => {
      output += error.message
      settle(false)
    })
    child.on('close', (code) => settle(code === 0))
  })
}

/** A tool from node_modules, run on this same Node.js. */
export const tool = (name: string, script: string, ...args: string[]): Job => ({
  name,
  command: process.execPath,
  args: [`node_modules/${script}`, ...args],
})
