import { expect, it } from 'vitest'
import { isSameOfficialSkill } from './identity.ts'
import { buildInstallRequest, mergeSkillInstallPayload } from './payload.ts'

it('lets the catalogue go before what the caller knows, and fills the gaps', () => {
  const payload = mergeSkillInstallPayload(
    { id: 5, slug: 'old', installableSlug: 'older', title: '旧名', intro: '介绍', points: ['甲', ''], downloadUrl: ' https://x/old.zip ' },
    { id: '', slug: 'new', name: '新名', summary: '摘要', points: [], typeId: 0 },
  )
  expect(payload).toMatchObject({ id: '', key: '5', slug: 'new', installableSlug: 'new', title: '旧名', description: '摘要', summary: '摘要', intro: '介绍', points: ['甲'], typeId: 0, packageUrl: 'https://x/old.zip' })
  expect(mergeSkillInstallPayload({ slug: 's' })).toMatchObject({ title: 's', key: 's', packageUrl: '', iconColor: '#60a5fa' })
  expect(buildInstallRequest(payload, { scope: 'global', agentId: 'x' }, 'key')).toMatchObject({
    slug: 'new', description: '摘要', force: true, scope: 'global', agentId: '', llmApiKey: 'key', marketMeta: { slug: 'new', id: '', key: '5', version: '' },
  })
})

it.each([
  [{ id: 3, slug: 'a' }, { key: '3', slug: 'b' }, true],
  [{ id: 3, slug: 'Image-Gen' }, { id: 4, installableSlug: 'image-gen' }, true],
  [{ ossUrl: 'https://x/A.zip' }, { packageUrl: 'https://x/a.zip' }, false],
  [{ slug: 'a', title: 'T' }, { slug: 'b', name: 't' }, true],
  [{ title: ' ' }, { title: '' }, false],
])('%j and %j are the same: %s', (one, other, isSame) => expect(isSameOfficialSkill(one, other)).toBe(isSame))
