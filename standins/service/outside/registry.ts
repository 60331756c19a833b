import { plain, Refusal, route, text, wholeNumber, type Route } from '../core/router.ts'
import { SKILLS, skillPackage, type Skill } from '../skills/catalogue.ts'
import type { World } from '../core/world.ts'

/** Skills of the public registry carry the same packages as the catalogue's. */
const describe = (world: World, skill: Skill) => ({
  slug: skill.slug,
  displayName: skill.title,
  summary: skill.description,
  version: skill.version,
  latestVersion: { version: skill.version },
  stats: { downloads: 1000 - skill.id, stars: 1000 - 7 * (skill.id % 9) },
  updatedAt: Date.UTC(2026, 2, 1),
  url: `${world.apiUrl}/registry/${skill.slug}`,
})

const json = (body: unknown) => plain('application/json', JSON.stringify(body))

const found = (slug: unknown): Skill => {
  const skill = SKILLS.find((known) => known.slug === text(slug))
  if (!skill) throw new Refusal(`Skill not found: ${text(slug)}`, 404, { status: 404 })
  return skill
}

export const registryRoutes: Route[] = [
  route('GET /.well-known/duzuhub.json', ({ world }) => json({ apiBase: world.apiUrl, registry: world.apiUrl }), {
    anyone: true,
  }),
  route(
    'GET /api/v1/search',
    ({ world, query }) => {
      const words = text(query.get('q')).toLowerCase()
      const matches = SKILLS.filter(
        (skill) =>
          words === 'skill' || [skill.slug, skill.title, skill.description].join(' ').toLowerCase().includes(words),
      )
      return json({
        results: matches.slice(0, wholeNumber(query.get('limit'), 24, 1, 100)).map((skill) => describe(world, skill)),
        nextCursor: null,
      })
    },
    { anyone: true },
  ),
  route(
    'GET /api/v1/skills',
    ({ world, query }) =>
      json({
        items: SKILLS.slice(0, wholeNumber(query.get('limit'), 24, 1, 100)).map((skill) => describe(world, skill)),
        nextCursor: null,
      }),
    { anyone: true },
  ),
  route('GET /api/v1/skills/:slug', ({ world, params }) => json({ skill: describe(world, found(params.slug)) }), {
    anyone: true,
  }),
  route(
    'GET /api/v1/skills/:slug/download',
    async ({ world, params }) => plain('application/zip', await skillPackage(world, found(params.slug).slug)),
    { anyone: true },
  ),
]
