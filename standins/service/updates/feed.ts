import { createHash } from 'node:crypto'
import { archive } from '../content/archive.ts'
import { text, type Fields } from '../core/router.ts'
import type { World } from '../core/world.ts'

const INSTALLER_SIZE = 3 * 1024 * 1024

const NOTE = 'This is a demonstration file of the local service, not an installer.\n'

/** What a test announced, with an address of this service where it named none. */
export function versionCheck(world: World, platform: string): Fields {
  const announced = world.script.versionCheck
  if (!announced) return { hasUpdate: false, forceUpdate: false }
  const latestVersion = text(announced.latestVersion) || '9.0.0'
  const file = platform === 'windows' ? `Quelvar-Setup-${latestVersion}.exe` : `Quelvar-${latestVersion}.dmg`
  return {
    forceUpdate: false,
    buildNumber: 1,
    releaseNotes: '体验更顺畅，修复了若干问题。',
    updateMode: 'manual',
    downloadUrl: `${world.filesUrl}/updates/${file}`,
    ...announced,
    latestVersion,
  }
}

/** Installers at "updates/…" and the feed of macOS at "updates/mac/<arm64 or x64>/latest-mac.yml". */
export async function updateFile(world: World, key: string): Promise<Buffer | undefined> {
  if (/^updates\/Quelvar-[\w.-]+\.(exe|dmg)$/.test(key)) return Buffer.alloc(INSTALLER_SIZE, NOTE)
  const [, file] = /^updates\/mac\/(?:arm64|x64)\/([\w.-]+)$/.exec(key) ?? []
  if (!file) return undefined
  const version = text(world.script.versionCheck?.latestVersion) || '1.7.8'
  const bundle = await archive({ 'Quelvar.app/Contents/README.txt': NOTE })
  const name = `Quelvar-${version}-mac.zip`
  if (file === name) return bundle
  if (!file.endsWith('-mac.yml')) return undefined
  const sha512 = createHash('sha512').update(bundle).digest('base64')
  return Buffer.from(
    `version: ${version}\nfiles:\n  - url: ${name}\n    sha512: ${sha512}\n    size: ${bundle.length}\npath: ${name}\nsha512: ${sha512}\n` +
      `releaseName: Quelvar ${version}\nreleaseNotes: 体验更顺畅，修复了若干问题。\nreleaseDate: '2026-03-01T00:00:00.000Z'\n`,
  )
}
