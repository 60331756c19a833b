import { once } from 'node:events'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { isOnPath } from './chooser.ts'
import { findBrowser } from './findBrowser.mjs'
import { startProgram, type Command } from './programs.ts'

const TITLE = 'quelvar 无法启动'

const escapeHtml = (text: string) => text.replace(/[&<>"]/g, (character) => `&#${character.charCodeAt(0)};`)

const buildFailurePage = (
  reason: string,
): string => `<!doctype html><html lang="zh-CN"><meta charset="utf-8"><title>quelvar</title>
<style>
  body { margin: 0; min-height: 100vh; display: grid; place-content: center; gap: 12px; padding: 32px; box-sizing: border-box;
    font: 14px/1.7 system-ui, "PingFang SC", "Microsoft YaHei", "Noto Sans CJK SC", sans-serif; color: #1f2733; background: #f6f8fb }
  h1 { margin: 0; font-size: 20px } p { margin: 0; max-width: 440px; overflow-wrap: anywhere } .next { color: #66758a }
</style>
<h1>${TITLE}</h1><p>${escapeHtml(reason)}</p><p class="next">处理后请重新打开 quelvar。</p></html>`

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

/** The desktop's own program that shows a text. The text is an argument or a variable, never part of a script. */
function findMessenger(reason: string, env: NodeJS.ProcessEnv, platform = process.platform): Command | undefined {
  if (platform === 'darwin')
    return {
      program: '/usr/bin/osascript',
      args: [
        '-e',
        'on run argv',
        '-e',
        'display alert (item 1 of argv) message (item 2 of argv)',
        '-e',
        'end run',
        TITLE,
        reason,
      ],
    }
  if (platform === 'win32') {
    const script =
      'Add-Type -AssemblyName System.Windows.Forms; [Windows.Forms.MessageBox]::Show($env:QUELVAR_REASON, $env:QUELVAR_TITLE)'
    return {
      program: 'powershell.exe',
      args: ['-NoProfile', '-WindowStyle', 'Hidden', '-Command', script],
      env: { QUELVAR_REASON: reason, QUELVAR_TITLE: TITLE },
    }
  }
  return [
    { program: 'zenity', args: ['--error', '--no-markup', `--title=${TITLE}`, `--text=${reason}`] },
    { program: 'kdialog', args: ['--title', TITLE, '--error', reason] },
    { program: 'notify-send', args: ['--urgency=critical', TITLE, reason] },
  ].find(({ program }) => isOnPath(program, env))
}

/** For a client that got no window of its own: shows the reason in a plain one, until the user closes it. */
export async function showStartFailure(reason: string, env: NodeJS.ProcessEnv = process.env): Promise<void> {
  const hasDisplay = process.platform !== 'linux' || Boolean(env['DISPLAY'] || env['WAYLAND_DISPLAY'])
  if (!hasDisplay || env['QUELVAR_HEADLESS'] === '1' || (await showInBrowser(reason, env))) return
  const messenger = findMessenger(reason, env)
  if (messenger) await once(startProgram(messenger, env, 'ignore'), 'exit')
}

/** False when there is no browser, or when it is the browser that fails. */
async function showInBrowser(reason: string, env: NodeJS.ProcessEnv): Promise<boolean> {
  const program = findBrowser({ platform: process.platform, env })
  const profile = program ? makeProfile(env) : undefined
  if (!program || !profile) return false
  try {
    const browser = startProgram(
      {
        program,
        args: [
          `--user-data-dir=${profile}`,
          `--app=data:text/html;charset=utf-8,${encodeURIComponent(buildFailurePage(reason))}`,
          '--window-size=560,320',
          '--no-first-run',
          '--no-default-browser-check',
          '--disable-extensions',
          '--disable-sync',
          '--password-store=basic',
          '--use-mock-keychain',
          ...(process.getuid?.() === 0 ? ['--no-sandbox', '--test-type'] : []),
        ],
      },
      env,
      'ignore',
    )
    const [code] = (await once(browser, 'exit')) as [number | null]
    return code === 0
  } catch {
    return false
  } finally {
    rmSync(profile, { recursive: true, force: true, maxRetries: 3 })
  }
}
