import fs from 'node:fs'
import path from 'node:path'
import { expandHome, isInside } from './paths-state.js'
import { text } from './values.js'

const STARTER_FILES = {
  'AGENTS.md': '# AGENTS.md\n\nThis folder is your workspace.\n',
  'SOUL.md': '# SOUL.md\n\n## Vibe\n\nHelpful, direct, calm.\n',
  'TOOLS.md': '# TOOLS.md\n\nNotes about the tools and devices of this machine.\n',
  'IDENTITY.md': '# IDENTITY.md\n\n- **Name:**\n- **Creature:**\n- **Vibe:**\n- **Emoji:**\n',
  'USER.md': '# USER.md\n\n- **Name:**\n- **What to call them:**\n- **Notes:**\n\n## Context\n',
}

/** Gives a new workspace its first files; what is there already stays. */
export function seedWorkspace(workspace) {
  fs.mkdirSync(workspace, { recursive: true })
  for (const [name, content] of Object.entries(STARTER_FILES)) {
    try {
      fs.writeFileSync(path.join(workspace, name), content, { flag: 'wx' })
    } catch (error) {
      if (error.code !== 'EEXIST') throw error
    }
  }
}

/** A workspace that nobody looked after yet gets its first files; in any other a missing file was removed on purpose. */
export function openWorkspace(workspace) {
  if (!Object.keys(STARTER_FILES).some((name) => fs.existsSync(path.join(workspace, name)))) seedWorkspace(workspace)
}

/** The real place of a path, also when its last parts do not exist yet. */
function resolveReal(file) {
  try {
    return fs.realpathSync(file)
  } catch (error) {
    // A link to what does not exist yet leads where it says, and writing would create it there.
    if (error.code !== 'ENOENT' || fs.lstatSync(file, { throwIfNoEntry: false })) throw error
    const parent = path.dirname(file)
    return parent === file ? file : path.join(resolveReal(parent), path.basename(file))
  }
}

/** A path that an agent named, refused unless it lies, links followed, in one of the folders. */
export function resolveWithin(folders, given) {
  const named = text(given)
  if (!named) throw new Error('path is missing')
  const file = resolveReal(path.resolve(folders[0], expandHome(named)))
  if (!folders.some((folder) => isInside(resolveReal(folder), file))) throw new Error(`${named} lies outside the workspace`)
  return file
}
