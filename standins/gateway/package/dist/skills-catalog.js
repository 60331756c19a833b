import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { loadConfig, requireAgent } from './config-store.js'
import { expandHome, resolveStateDir } from './paths-state.js'
import { isRecord, list, record, text } from './values.js'

/** Where skills lie; of two with the same name the one in the earlier folder counts. */
export function skillFolders(agent, config = loadConfig()) {
  return [
    { path: path.join(agent.workspace, 'skills'), source: 'diriduzu-workspace' },
    { path: path.join(agent.workspace, '.agents', 'skills'), source: 'agents-skills-project' },
    { path: path.join(resolveStateDir(), 'skills'), source: 'diriduzu-managed' },
    { path: path.join(os.homedir(), '.agents', 'skills'), source: 'agents-skills-personal' },
    ...list(config.skills?.load?.extraDirs).map(text).filter(Boolean).map((folder) => ({ path: path.resolve(expandHome(folder)), source: 'diriduzu-extra' })),
  ]
}

function listSkills(agent, config = loadConfig()) {
  const found = new Map()
  for (const { path: folder, source } of skillFolders(agent, config)) {
    for (const name of readFolder(folder)) {
      const skill = readSkill(path.join(folder, name), source, config)
      if (skill && !found.has(skill.name)) found.set(skill.name, skill)
    }
  }
  return [...found.values()]
}

function readFolder(folder) {
  try {
    return fs.readdirSync(folder).sort()
  } catch {
    return []
  }
}

function readSkill(baseDir, source, config) {
  let head
  try {
    head = readFrontMatter(fs.readFileSync(path.join(baseDir, 'SKILL.md'), 'utf8'))
  } catch {
    return null
  }
  const slug = path.basename(baseDir)
  const name = text(head.name) || slug
  const about = record(head.metadata?.diriduzu ?? head.metadata)
  const settings = record(config.skills?.entries?.[text(about.skillKey) || name])
  const missing = findMissing(record(about.requires), list(about.os), settings, config)
  const disabled = settings.enabled === false
  return {
    name, slug, key: text(about.skillKey) || name, skillKey: text(about.skillKey) || name,
    description: text(head.description), version: text(head.version) || undefined,
    emoji: text(about.emoji) || undefined, homepage: text(about.homepage ?? head.homepage) || undefined,
    primaryEnv: text(about.primaryEnv) || undefined,
    source, bundled: false, baseDir, filePath: path.join(baseDir, 'SKILL.md'),
    disabled, blockedByAllowlist: false, missing,
    eligible: !disabled && Object.values(missing).every((names) => names.length === 0),
  }
}

function findMissing(requires, systems, settings, config) {
  const environment = { ...process.env, ...record(settings.env) }
  const anyBins = list(requires.anyBins).map(text)
  return {
    bins: list(requires.bins).map(text).filter((name) => !isOnPath(name)),
    anyBins: anyBins.some(isOnPath) ? [] : anyBins,
    env: list(requires.env).map(text).filter((name) => !environment[name]),
    config: list(requires.config).map(text).filter((name) => !name.split('.').reduce((value, part) => value?.[part], config)),
    os: systems.length === 0 || systems.includes(process.platform) ? [] : systems,
  }
}

function isOnPath(name) {
  const endings = process.platform === 'win32' ? ['.exe', '.cmd', '.bat', ''] : ['']
  return (process.env.PATH ?? '').split(path.delimiter).some((folder) => folder && endings.some((ending) => fs.existsSync(path.join(folder, name + ending))))
}

/** The plain part of the head of a SKILL.md: "key: value" lines, folded texts, and JSON values. */
function readFrontMatter(source) {
  const block = /^\uFEFF?---\r?\n([\s\S]*?)\r?\n---/.exec(source)?.[1] ?? ''
  const head = {}
  for (const match of block.matchAll(/^([\w-]+):[ \t]*(.*(?:\r?\n(?:[ \t]+.*|[ \t]*))*)/gm)) {
    const value = match[2].trim().replace(/^[|>][+-]?\s*/, '')
    head[match[1]] = readValue(value)
  }
  return head
}

function readValue(value) {
  if (/^[{["]/.test(value)) {
    try {
      // People leave a comma at the end of a list.
      return JSON.parse(value.replaceAll(/,(\s*[}\]])/g, '$1'))
    } catch { /* a text that only begins like one */ }
  }
  return value.replace(/^'([\s\S]*)'$/, '$1').replaceAll(/\s*\r?\n\s*/g, ' ')
}

export const skillMethods = {
  'skills.status': {
    scope: 'operator.read',
    run({ params }) {
      const agent = requireAgent(params.agentId)
      return { workspaceDir: agent.workspace, managedSkillsDir: path.join(resolveStateDir(), 'skills'), skills: listSkills(agent) }
    },
  },
}

/** What a session remembers of the skills it was told about. */
export const snapshotSkills = (agent) => ({
  skills: listSkills(agent).filter((skill) => skill.eligible).map(({ name, description, filePath }) => ({ name, description, filePath })),
})

export const isSkillSnapshot = (value) => isRecord(value) && Array.isArray(value.skills)
