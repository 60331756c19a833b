import { page, Refusal, route, text, tokenOf, type Route } from '../core/router.ts'
import type { World } from '../core/world.ts'
import { users } from '../account/users.ts'
import { describeSkill, SKILL_TYPES, SKILLS, type Skill } from './catalogue.ts'

const CAPABILITIES = [
  { code: 'image_generation', name: '图片生成', sortOrder: 1 },
  { code: 'video_generation', name: '视频生成', sortOrder: 2 },
  { code: 'music_generation', name: '音乐生成', sortOrder: 3 },
]

function matching(keyword: string, typeName: string): Skill[] {
  const wanted = keyword.toLowerCase()
  return SKILLS.filter((skill) => {
    const words = [skill.slug, skill.title, skill.description, skill.intro, skill.type].join(' ').toLowerCase()
    return words.includes(wanted) && (!typeName || skill.type === typeName)
  })
}

const summary = (skills: Skill[]) => ({
  allCount: skills.length,
  unclassifiedCount: skills.filter((skill) => !skill.capabilityCodes.length).length,
  items: CAPABILITIES.map((capability) => ({
    ...capability,
    clientVisible: true,
    skillCount: skills.filter((skill) => skill.capabilityCodes.includes(capability.code)).length,
  })),
})

const skillOf = (id: unknown): Skill => {
  const skill = SKILLS.find((known) => String(known.id) === text(id))
  if (!skill) throw new Refusal('技能不存在', 404)
  return skill
}

interface Download {
  id: string
  count: number
}

const downloads = (world: World) => world.store.of<Download>('skill-download')

export const skillRoutes: Route[] = [
  route('POST /api/skills', ({ world, body }) => {
    const found = matching(text(body.keyword), text(body.typeName))
    const code = text(body.capabilityCode)
    const installed = (Array.isArray(body.installedIds) ? body.installedIds : []).map(String)
    const rank = (skill: Skill) =>
      installed.includes(String(skill.id)) ? installed.indexOf(String(skill.id)) : installed.length
    const listed = found
      .filter(
        (skill) =>
          (!code || skill.capabilityCodes.includes(code)) &&
          (body.unclassified !== true || !skill.capabilityCodes.length),
      )
      .sort((one, other) => rank(one) - rank(other))
    return {
      page: page(
        listed.map((skill) => describeSkill(world, skill)),
        body,
        24,
      ),
      capabilitySummary: summary(found),
    }
  }),
  route('GET /api/skills/capabilities', ({ query }) =>
    summary(matching(text(query.get('keyword')), text(query.get('typeName')))),
  ),
  route('GET /api/skills/types', () => SKILL_TYPES),
  route('POST /api/skills/ids', ({ world, body }) => {
    const ids = (Array.isArray(body.ids) ? body.ids : []).map(String)
    return SKILLS.filter(({ id }) => ids.includes(String(id))).map((skill) => describeSkill(world, skill))
  }),
  route('GET /api/skills/:id', ({ world, params }) => describeSkill(world, skillOf(params.id))),
  route('POST /api/skills/:id/download', ({ world, params }) => {
    const id = String(skillOf(params.id).id)
    downloads(world).put({ id, count: (downloads(world).get(id)?.count ?? 0) + 1 })
  }),

  // Asked by the skill search itself, which runs for an agent and knows the account's model key.
  route(
    'GET /api/open/skills/search',
    ({ world, query, request }) => {
      const key = tokenOf(request)
      if (!key || !users(world).find(({ llmApiKey }) => llmApiKey === key))
        throw new Refusal('API_KEY 无效', 401, { status: 401 })
      return matching(text(query.get('keyword')), '').map((skill) => {
        const { id, slug, title, description, version, packageUrl } = describeSkill(world, skill)
        return { id, slug, title, description, version, packageUrl }
      })
    },
    { anyone: true },
  ),
]
