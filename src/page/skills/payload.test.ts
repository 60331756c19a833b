/*
 * Checks the rules by which a skill is matched with the catalogue and made ready for the host. The
 * first test merges two records and turns the result into a request, and the second looks up
 * skills by one sign after another.
 */
import { expect, it } from 'vitest'
import { findOfficialSkill } from './identity.ts'
import { buildInstallRequest, mergeSkillInstallPayload } from './payload.ts'

// The caller's record is the first argument and the catalogue's the second.
it('lets the catalogue go before what the caller knows, and fills the gaps', () => {
  const payload = mergeSkillInstallPayload(
    {
      id: 5,
      slug: 'old',
      installableSlug: 'older',
      title: '旧名',
      intro: '介绍',
      points: ['甲', ''],
      downloadUrl: ' https://x/old.zip ',
    },
    { id: '', slug: 'new', name: '新名', summary: '摘要', points: [], typeId: 0 },
  )
  // The catalogue's empty id replaces 5, yet the key is still '5'. Its empty points do not
  // displace '甲', and a typeId of 0 is kept.
  expect(payload).toMatchObject({
    id: '',
    key: '5',
    slug: 'new',
    installableSlug: 'new',
    title: '旧名',
    description: '摘要',
    summary: '摘要',
    intro: '介绍',
    points: ['甲'],
    typeId: 0,
    packageUrl: 'https://x/old.zip',
  })
  expect(mergeSkillInstallPayload({ slug: 's' })).toMatchObject({
    title: 's',
    key: 's',
    packageUrl: '',
    iconColor: '#60a5fa',
  })
  // The agent 'x' must be gone from the request, because the scope is global.
  expect(buildInstallRequest(payload, { scope: 'global', agentId: 'x' }, 'key')).toMatchObject({
    slug: 'new',
    description: '摘要',
    force: true,
    scope: 'global',
    agentId: '',
    llmApiKey: 'key',
    marketMeta: { slug: 'new', id: '', key: '5', version: '' },
  })
})

/**
 * One more than 2 to the power of 53. A number would round it to 9007199254740992, so it has to
 * stay text.
 */
const LONG = '9007199254740993'
/**
 * Two skills share the title '纪要', which shows when a title may decide.
 */
const skills = [
  { id: LONG, slug: 'long', title: '' },
  { id: 3, slug: 'notes', title: '纪要' },
  { id: 4, slug: 'Image-Gen', title: '纪要' },
  { id: 5, slug: 'site', title: '', packageUrl: 'https://x/A.zip' },
]
// Key '4' beats the slug of skill 3. The slug ignores case, but the package address does not. A
// shared title leads to the first skill, and it is not consulted once an id or slug is known.
it.each([
  [{ key: '4', slug: 'notes' }, 4],
  [{ id: LONG }, LONG],
  [{ id: '9007199254740992' }, undefined],
  [{ installableSlug: 'image-gen', title: '纪要' }, 4],
  [{ ossUrl: 'https://x/A.zip' }, 5],
  [{ ossUrl: 'https://x/a.zip' }, undefined],
  [{ name: '纪要' }, 3],
  [{ id: 9, slug: 'other', title: '纪要' }, undefined],
  [{ title: ' ' }, undefined],
])('%j is the skill %s', (wanted, id) => expect(findOfficialSkill(skills, wanted)?.id).toBe(id))
