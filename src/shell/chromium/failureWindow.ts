import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { findBrowser } from './findBrowser.ts'

const escapeHtml = (text: string) => text.replace(/[&<>"]/g, (character) => `&#${character.charCodeAt(0)};`)

export const buildFailurePage = (reason: string): string => `<!doctype html><html lang="zh-CN"><meta charset="utf-8"><title>quelvar</title>
<style>
  body { margin: 0; min-height: 100vh; display: grid; place-content: center; gap: 12px; padding: 32px; box-sizing: border-box;
    font: 14px/1.7 system-ui, "PingFang SC", "Microsoft YaHei", "Noto Sans CJK SC", sans-serif; color: #1f2733; background: #f6f8fb }
  h1 { margin: 0; font-size: 20px } p { margin: 0; max-width: 440px; overflow-wrap: anywhere } .next { color: #66758a }
</style>
<h1>quelvar 无法启动</h1><p>${escapeHtml(reason)}</p><p class="next">处理后请重新打开 quelvar。</p></html>`

/** A disk that is full or read-only is the usual reason for such a window, so its profile may lie in memory. */
function makeProfile(env: NodeJS.ProcessEnv): string | undefined {
  for (const folder of [env['XDG_RUNTIME_DIR'], '/dev/shm', tmpdir()]) {
    try {
      if (folder) return mkdtempSync(path.join(folder, 'quelvar-failure-'))
    } catch {
      // The next one may take it.
    }
  }
  return undefined
}

/** For a client that got no window of its own: shows the reason in a plain one, until the user closes it. */
export async function showStartFailure(reason: string, env: NodeJS.ProcessEnv = process.env): Promise<void> {
  const program = findBrowser({ platform: process.platform, env })
  const hasDisplay = process.platform !== 'linux' || Boolean(env['DISPLAY'] || env['WAYLAND_DISPLAY'])
  const profile = program && hasDisplay && env['QUELVAR_HEADLESS'] !== '1' ? makeProfile(env) : undefined
  if (!program || !profile) return
  try {
    const browser = spawn(program, [
      `--user-data-dir=${profile}`, `--app=data:text/html;charset=utf-8,${encodeURIComponent(buildFailurePage(reason))}`, '--window-size=560,320',
      '--no-first-run', '--no-default-browser-check', '--disable-extensions', '--disable-sync', '--password-store=basic', '--use-mock-keychain',
      ...(process.getuid?.() === 0 ? ['--no-sandbox', '--test-type'] : []),
    ], { stdio: 'ignore' })
    await Promise.race([once(browser, 'exit'), once(browser, 'error')])
  } finally {
    rmSync(profile, { recursive: true, force: true, maxRetries: 3 })
  }
}
