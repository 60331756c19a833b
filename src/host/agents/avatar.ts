import fs from 'node:fs'
import path from 'node:path'
import { pathToFileURL } from 'node:url'
import { textOf } from '../config/values.ts'
import { ensureDirSync } from '../core/clientHome.ts'
import { machine } from '../core/machine.ts'

const isAddress = (avatar: string) => /^https?:\/\//i.test(avatar) || avatar.startsWith('data:')

/** What the page can show of a stored avatar; empty when its picture is gone. */
export function resolveAvatarPreviewUrl(avatar: unknown, workspace: unknown): string {
  const value = textOf(avatar)
  if (value === '' || isAddress(value)) return value
  const folder = textOf(workspace)
  // The value may come from a package, and a look at another computer's share tells that one who the user is.
  if (/^[\\/]{2}/.test(value) || (!path.isAbsolute(value) && folder === '')) return ''
  const file = path.resolve(folder, value)
  return fs.existsSync(file) ? pathToFileURL(file).href : ''
}

/** What to store as an agent's avatar. A local picture is copied into the workspace: its own place may be a download folder. */
export function normalizeAvatarForIdentity(avatar: unknown, workspace: unknown, agentId: unknown): string {
  const value = textOf(avatar)
  const folder = textOf(workspace)
  if (value === '' || isAddress(value) || folder === '') return value
  if (!path.isAbsolute(value)) return value.replace(/^\.\//, '')
  if (!fs.existsSync(value)) return value
  const safeId = (textOf(agentId) || 'agent').replace(/[^A-Za-z0-9_-]/g, '-')
  const fileName = `${safeId}-${machine().now()}${path.extname(value) || '.png'}`
  ensureDirSync(path.join(folder, 'avatars'))
  fs.copyFileSync(value, path.join(folder, 'avatars', fileName))
  return `avatars/${fileName}`
}
