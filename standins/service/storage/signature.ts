import { createHmac, randomBytes, timingSafeEqual } from 'node:crypto'
import { Refusal, route, text, type Route } from '../core/router.ts'
import { beijingDate } from '../core/time.ts'
import type { World } from '../core/world.ts'

const POLICY_LIFETIME_MS = 60 * 60_000
export const LARGEST_OBJECT = 1024 * 1024 * 1024

interface Policy {
  expiration: string
  conditions: [string, string | number, string | number][]
}

interface Keys {
  id: string
  accessId: string
  secret: string
}

function keysOf(world: World): Keys {
  const kept = world.store.of<Keys>('storage-keys')
  return (
    kept.get('upload') ??
    kept.put({
      id: 'upload',
      accessId: `LTAI${randomBytes(10).toString('hex')}`,
      secret: randomBytes(24).toString('hex'),
    })
  )
}

const signatureOf = (policy: string, secret: string): string =>
  createHmac('sha1', secret).update(policy).digest('base64')

/** Why a form may not store its object; nothing when it may. */
export function refusalOfForm(world: World, form: Record<string, string>): string | undefined {
  const { accessId, secret } = keysOf(world)
  const policy = form.policy ?? ''
  const given = Buffer.from(form.signature ?? '')
  const wanted = Buffer.from(signatureOf(policy, secret))
  if (form.OSSAccessKeyId !== accessId) return 'InvalidAccessKeyId'
  if (given.length !== wanted.length || !timingSafeEqual(given, wanted)) return 'SignatureDoesNotMatch'
  const { expiration, conditions } = JSON.parse(Buffer.from(policy, 'base64').toString('utf8')) as Policy
  if (Date.parse(expiration) < Date.now()) return 'AccessDenied: Invalid according to Policy: Policy expired.'
  const folder = String(conditions.find(([rule, name]) => rule === 'starts-with' && name === '$key')?.[2] ?? '')
  const key = form.key ?? ''
  if (!key.startsWith(folder) || key.length <= folder.length)
    return 'AccessDenied: Invalid according to Policy: Policy Condition failed: key'
  return undefined
}

const SCENES: Record<string, string> = { MATERIAL: 'material', CONVERSATION_SHARE: 'share', MARKET_CASE: 'case' }

export const uploadRoutes: Route[] = [
  route('GET /api/sys-file/post-signature/public', ({ world, query, user }) => {
    const scene = text(query.get('scene'))
    const folder = scene ? SCENES[scene] : 'public'
    if (!folder) throw new Refusal(`未知的上传场景：${scene}`, 400)
    const random = query.get('addRandomDir') === 'true' ? `${randomBytes(8).toString('hex')}/` : ''
    const dir = `${folder}/${user.id}/${beijingDate().replaceAll('-', '')}/${random}`
    const policy: Policy = {
      expiration: new Date(Date.now() + POLICY_LIFETIME_MS).toISOString(),
      conditions: [
        ['content-length-range', 0, LARGEST_OBJECT],
        ['starts-with', '$key', dir],
      ],
    }
    const encoded = Buffer.from(JSON.stringify(policy)).toString('base64')
    const { accessId, secret } = keysOf(world)
    return { host: world.filesUrl, accessId, policy: encoded, signature: signatureOf(encoded, secret), dir }
  }),
]
