import { readFile } from 'node:fs/promises'
import path from 'node:path'
import { renderSVG } from 'uqr'
import { applicationPage } from '../applications/routes.ts'
import { CLONE_FILES } from '../content/clone-cases.ts'
import { RECOMMENDED, recommendedPackage, SKILLS, skillPackage } from '../skills/catalogue.ts'
import { agentPackage } from '../market/packages.ts'
import type { Made } from './objects.ts'
import { picture } from './pictures.ts'
import { typeOf } from './types.ts'
import { updateFile } from '../updates/feed.ts'

/** What lies in the storage without anybody having put it there. */
export const madeObjects: Made = async (world, key, query) => {
  const drawn = picture(key, query.get('t') ?? '')
  if (drawn) return { body: Buffer.from(drawn), type: 'image/svg+xml' }

  if (key === 'static/official-account.svg')
    return { body: Buffer.from(renderSVG('quelvar-demo-official-account', { border: 0 })), type: 'image/svg+xml' }
  if (key === 'static/static_config.json') {
    const config = { recommendSkillsList: RECOMMENDED }
    return { body: Buffer.from(JSON.stringify(config, null, 2)), type: 'application/json;charset=utf-8' }
  }
  if (key === 'static/recomendSkills/recomendSkills.zip')
    return { body: await recommendedPackage(world), type: 'application/zip' }

  const [, cloneFile = ''] = /^static\/clone-cases\/([^/]+)$/.exec(key) ?? []
  if (Object.hasOwn(CLONE_FILES, cloneFile))
    return { body: Buffer.from(CLONE_FILES[cloneFile]!), type: typeOf(cloneFile) }

  const [, slug] = /^packages\/skills\/([\w-]+)\.zip$/.exec(key) ?? []
  if (slug && SKILLS.some((skill) => skill.slug === slug))
    return { body: await skillPackage(world, slug), type: 'application/zip' }

  const [, agent] = /^packages\/agents\/([\w-]+)\.zip$/.exec(key) ?? []
  const [, video] = /^static\/videos\/([a-z-]+\.webm)$/.exec(key) ?? []
  const body =
    (agent && (await agentPackage(world, agent))) ||
    (video && (await readFile(path.join(import.meta.dirname, '../content/videos', video)).catch(() => undefined))) ||
    applicationPage(key) ||
    (await updateFile(world, key))
  return body ? { body, type: typeOf(key) } : undefined
}
