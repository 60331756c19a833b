import { plain, readBody, Refusal, route, text, type Fields, type Route } from '../core/router.ts'
import { randomInt, randomUUID } from 'node:crypto'
import type { World } from '../core/world.ts'
import { secret } from '../account/users.ts'

interface Registration {
  openedAt: number
  /** What the phone did; "wait" until it acts. */
  state: string
}

const SCANS_AFTER_MS = 6000
const LIFETIME_MS = 10 * 60_000

const all = new WeakMap<World, Map<string, Registration>>()

const registrationsOf = (world: World): Map<string, Registration> => {
  const known = all.get(world) ?? new Map<string, Registration>()
  all.set(world, known)
  return known
}

function open(world: World, kind: string): string {
  const code = `${kind}_${secret(18)}`
  registrationsOf(world).set(code, { openedAt: Date.now(), state: 'wait' })
  return code
}

function stateOf(world: World, code: string): string {
  const found = registrationsOf(world).get(code)
  if (!found || found.openedAt < Date.now() - LIFETIME_MS) return 'expired'
  if (found.state === 'wait' && world.script.phoneActs && found.openedAt < Date.now() - SCANS_AFTER_MS) return 'confirmed'
  return found.state
}

const json = (body: Fields, status = 200) => plain('application/json', JSON.stringify(body), status)

const feishu: Route['answer'] = async ({ world, request }) => {
  const form = new URLSearchParams((await readBody(request)).toString('utf8'))
  const action = form.get('action')
  if (action === 'init') return json({ supported_auth_methods: ['client_secret'] })
  if (action === 'begin') {
    const code = open(world, 'feishu')
    return json({ verification_uri_complete: `${world.apiUrl}/open-app?user_code=${code.slice(-8)}`, device_code: code, interval: 5, expire_in: 600 })
  }
  if (action !== 'poll') return json({ error: 'invalid_request', error_description: 'unknown action' }, 400)
  const state = stateOf(world, text(form.get('device_code')))
  if (state === 'wait') return json({ error: 'authorization_pending' }, 400)
  if (state === 'expired') return json({ error: 'expired_token' }, 400)
  if (state !== 'confirmed' && state !== 'lark') return json({ error: state, error_description: state }, 400)
  return json({
    client_id: `cli_${secret(12)}`, client_secret: secret(24), user_info: { tenant_brand: state === 'lark' ? 'lark' : 'feishu', open_id: `ou_${randomUUID().replaceAll('-', '')}` },
  })
}

export const botRoutes: Route[] = [
  route('POST /oauth/v1/app/registration', feishu, { anyone: true, raw: true }),
  route(
    'POST /ilink/bot/get_bot_qrcode',
    ({ world }) => {
      const qrcode = open(world, 'weixin')
      return json({ qrcode, qrcode_img_content: `quelvar-demo-bot:${qrcode}` })
    },
    { anyone: true },
  ),
  route(
    'GET /ilink/bot/get_qrcode_status',
    ({ world, query }) => {
      const qrcode = text(query.get('qrcode'))
      const status = stateOf(world, qrcode)
      if (status !== 'confirmed') return json({ status })
      const number = randomInt(1e9)
      return json({ status, bot_token: secret(), ilink_bot_id: `${number}@im.bot`, ilink_user_id: `${number}@im.wechat`, baseurl: world.apiUrl })
    },
    { anyone: true },
  ),
]

export const botScript: Route[] = [
  // Weixin: scaned, expired, confirmed …; Feishu: slow_down, access_denied, lark, confirmed …
  route('POST /bots', ({ world, body }) => {
    const [code, found] = [...registrationsOf(world)].at(-1) ?? []
    if (!found) throw new Refusal('no bot registration yet', 409, { status: 409 })
    found.state = text(body.state)
    return { code }
  }),
]
