import fs from 'node:fs'
import path from 'node:path'
import { pathToFileURL } from 'node:url'
import { resolveBundledResourcePath } from '../core/clientHome.ts'
import { machine } from '../core/machine.ts'

export type ChromeDetection = { installed: boolean; supported: boolean; version: string; executable: string }
type Machine = { platform: NodeJS.Platform; env: NodeJS.ProcessEnv; home: string }
type Detector = { detectChrome(machine: Machine): Promise<ChromeDetection> }

let detector: Promise<Detector> | undefined

/**
 * The gateway's plugin looks for Chrome with the same script, so that both judge alike. It stays a plain file: a packaged
 * client may carry a copy beside this module.
 */
function loadDetector(): Promise<Detector> {
  const beside = path.join(import.meta.dirname, 'chrome-detection.js')
  const script = fs.existsSync(beside) ? beside : resolveBundledResourcePath('browser', 'plugin', 'chrome-detection.js')
  return import(pathToFileURL(script).href) as Promise<Detector>
}

export async function detectChrome(): Promise<ChromeDetection> {
  const { platform, env, homeDir: home } = machine()
  return (await (detector ??= loadDetector())).detectChrome({ platform, env, home })
}
