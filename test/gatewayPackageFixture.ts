import fs from 'node:fs'
import path from 'node:path'
import type { DesktopShell } from '#shell/index.ts'

/** As much of a shell as the runners need: the Node.js of this test, and the variables that would switch the client to it. */
export function createScriptRuntimeShell(env: Record<string, string> = {}, resources = ''): DesktopShell {
  return {
    app: { isPackaged: false, paths: { resources } },
    scriptRuntime: { executable: process.execPath, env, version: process.versions.node },
  } as unknown as DesktopShell
}

/** Writes a runtime root whose gateway only tells how it was started. */
export function writeGatewayPackage(runtimeRoot: string, version = '2026.6.1'): string {
  const packageRoot = path.join(runtimeRoot, 'node_modules', 'diriduzu')
  fs.mkdirSync(path.join(packageRoot, 'dist', 'plugin-sdk'), { recursive: true })
  fs.writeFileSync(path.join(packageRoot, 'package.json'), JSON.stringify({ name: 'diriduzu', version }))
  fs.writeFileSync(path.join(packageRoot, 'dist', 'plugin-sdk', 'channel-entry-contract.js'), '')
  fs.writeFileSync(
    path.join(packageRoot, 'diriduzu.mjs'),
    `
    const args = process.argv.slice(2)
    console.log(args[0] === '--version' ? '${version}' : JSON.stringify({ args, env: process.env }))
  `,
  )
  return packageRoot
}

export function writeExecutable(file: string, script: string): string {
  fs.mkdirSync(path.dirname(file), { recursive: true })
  fs.writeFileSync(file, `#!/bin/sh\n${script}\n`, { mode: 0o755 })
  return file
}

const PROJECT = path.resolve(import.meta.dirname, '..')

/** A copy of the local gateway that runs and may be edited, with its libraries beside it. */
export function copyGatewayPackage(runtimeRoot: string): string {
  const modules = path.join(runtimeRoot, 'node_modules')
  const packageRoot = path.join(modules, 'diriduzu')
  fs.cpSync(path.join(PROJECT, 'standins/gateway/package'), packageRoot, { recursive: true })
  const { dependencies } = JSON.parse(fs.readFileSync(path.join(packageRoot, 'package.json'), 'utf8')) as {
    dependencies: object
  }
  for (const name of Object.keys(dependencies))
    fs.symlinkSync(path.join(PROJECT, 'node_modules', name), path.join(modules, name))
  return packageRoot
}
