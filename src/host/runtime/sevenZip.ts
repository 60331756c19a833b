import fs from 'node:fs'
import { PACKED_FORMATS } from '../core/archive.ts'
import { machine } from '../core/machine.ts'
import { decodeChildProcessBuffer } from './outputText.ts'

/** Answers the failure's text; empty when 7-Zip ended well. One that was killed did not. */
export function run7Zip(program: string, args: string[], cwd: string): Promise<string> {
  return new Promise((resolve) => {
    const child = machine().spawn(program, args, {
      cwd,
      env: machine().env,
      stdio: ['ignore', 'pipe', 'pipe'],
      windowsHide: true,
    })
    const output = { stdout: [] as Buffer[], stderr: [] as Buffer[] }
    const textOf = (chunks: Buffer[]) => decodeChildProcessBuffer(Buffer.concat(chunks)).trim()
    child.stdout.on('data', (chunk: Buffer) => output.stdout.push(chunk))
    child.stderr.on('data', (chunk: Buffer) => output.stderr.push(chunk))
    child.on('error', (error) => resolve(error.message))
    child.on('close', (code, signal) =>
      resolve(code === 0 ? '' : textOf(output.stderr) || textOf(output.stdout) || `exit ${code ?? signal}`),
    )
  })
}

/**
 * Packs all files of a folder into a zip, on all cores of the machine; empty folders stay out. Answers the failure's text.
 * File names go by wildcards alone: a list would split or trim some of them.
 */
export async function zipWith7Zip(program: string, folder: string, file: string): Promise<string> {
  // It tells its progress to a pipe, so it ends soon after a host that was killed.
  const add = ['a', '-tzip', '-mcu=on', '-bsp1', file]
  // Where the case of names counts, telling 7-Zip to ignore it would make one file of "a" and "A".
  const packed = [...PACKED_FORMATS].flatMap((ending) => [`*${ending}`, `*${ending.toUpperCase()}`])
  await fs.promises.rm(file, { force: true })
  // "m" means files only: without it a folder called "pictures.zip" would stay out with all that it holds.
  return (
    (await run7Zip(program, [...add, '-irm!*', ...packed.map((names) => `-xrm!${names}`)], folder)) ||
    run7Zip(program, [...add, '-mx0', ...packed.map((names) => `-irm!${names}`)], folder)
  )
}
