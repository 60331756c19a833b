/*
 * Shows waiting logins, unpaid orders, bots and text message codes as cards, and turns a press of
 * a button into the matching action. It holds no state of its own: a GET draws its page from the
 * world, while a POST hands the action to sign-in, payments or bots and then redirects, so that
 * reloading does not repeat it. Links and form targets are relative, which lets the pages work
 * under whatever prefix they are mounted, but ties each redirect to the depth of its route.
 */
import { answerScene, codesOf, scenesOf } from './account/sign-in.ts'
import { Plain, plain, readBody, Refusal, route, type Route } from './core/router.ts'
import type { World } from './core/world.ts'
import { botMessagesOf, newestBot, writeToBot } from './outside/bots.ts'
import { orders, pay } from './payments/orders.ts'

/**
 * A page that plays the phone: no real one can scan the codes of this service. Its address is secret,
 * since whoever opens it signs in as the demo user.
 */
const escape = (text: unknown) => String(text).replace(/[<>&"]/g, (sign) => `&#${sign.charCodeAt(0)};`)

/**
 * The action is escaped here but the label is inserted as it is, so it has to be fixed text.
 */
const button = (action: string, label: string) =>
  `<form method="post" action="${escape(action)}"><button>${label}</button></form>`

/**
 * The keys serve as the bot kind for newestBot and as the path segment of the chat.
 */
const BOTS: Record<string, string> = { weixin: '微信', feishu: '飞书' }

function cards(world: World): string[] {
  const now = Date.now()
  // An answered or expired scene drops out, so its button is gone at the next refresh.
  const scenes = [...scenesOf(world).values()].filter((scene) => scene.status === 'WAITING' && scene.until > now)
  const latest = scenes.at(-1)
  // The login card comes first and shows the last waiting scene alone. Unpaid orders stay for 30
  // minutes, and codes until they expire.
  return [
    ...(latest
      ? [
          `<h2>登录 Quelvar</h2><p>电脑上正在显示登录二维码</p>${button(`scan/${latest.id}/SUCCESS`, '确认登录')}${button(`scan/${latest.id}/NEED_BIND`, '作为新微信用户扫码')}`,
        ]
      : []),
    ...orders(world)
      .filter((order) => order.tradeState === 'PENDING' && order.createdAt > now - 30 * 60_000)
      .map(
        (order) =>
          `<h2>支付 ¥${order.amount.toFixed(2)}</h2><p>${order.payChannel === 'wechat' ? '微信支付' : '支付宝'} · ${escape(order.id)}</p>${button(`pay/${order.id}`, '立即支付')}`,
      ),
    ...Object.entries(BOTS)
      .filter(([kind]) => newestBot(world, kind))
      .map(([kind, name]) => `<h2>${name}</h2><p>和绑定的智能体对话</p><a href="bots/${kind}/">打开聊天</a>`),
    ...[...codesOf(world)]
      .filter(([, sent]) => sent.until > now)
      .map(([mobile, sent]) => `<h2>短信</h2><p>${escape(mobile)}：验证码 <strong>${escape(sent.code)}</strong></p>`),
  ]
}

/**
 * With the default of 0 seconds the page has no refresh tag and stays as it is, which the chat
 * page needs while someone types.
 */
const page = (body: string, refreshSeconds = 0) =>
  plain(
    'text/html;charset=utf-8',
    `<!doctype html><html lang="zh-CN"><meta name="viewport" content="width=device-width">${refreshSeconds ? `<meta http-equiv="refresh" content="${refreshSeconds}">` : ''}<title>演示手机</title><style>${STYLE}</style><main>${body}</main></html>`,
  )

/**
 * Status 303 makes the browser fetch the target with GET after a POST.
 */
const goTo = (location: string) => new Plain((response) => void response.writeHead(303, { location }).end())

const STYLE = `body{margin:0;font:16px/1.6 system-ui,sans-serif;color:#23302c;background:#e9efec}
main{max-width:24rem;margin:auto;padding:1.5rem;display:grid;gap:1rem}section{padding:1.2rem;border-radius:1.2rem;background:#fff}
h1{font-size:1.2rem;margin:0}h2{font-size:1rem;margin:0}p{margin:.2rem 0 .8rem;color:#5d6f69;overflow-wrap:anywhere}form{margin-top:.5rem}
a{color:#2f6f5e}iframe{width:100%;height:60vh;border:0}input{width:100%;box-sizing:border-box;font:inherit;padding:.6em;margin-bottom:.5rem}.mine{text-align:right}
button{width:100%;font:inherit;padding:.7em;border:0;border-radius:.8rem;color:#fff;background:#2f6f5e;cursor:pointer}`

export const phoneRoutes: Route[] = [
  route('GET /', ({ world }) => {
    const shown =
      cards(world)
        .map((card) => `<section>${card}</section>`)
        .join('') || '<section><p>现在没有需要处理的事。电脑上出现二维码后，这里会显示出来。</p></section>'
    // The two-second reload brings up a new code or order without a touch.
    return page(`<h1>演示手机</h1>${shown}`, 2)
  }),
  route(
    'POST /scan/:scene/:status',
    ({ world, params }) => {
      const scene = scenesOf(world).get(params.scene ?? '')
      if (!scene) throw new Refusal('二维码已过期', 404, { status: 404 })
      // The scene is answered before the redirect, because the page it leads to is drawn from the
      // changed state.
      answerScene(world, scene, params.status ?? '')
      // The browser asked from "scan/<scene>/<status>", two steps below the page.
      return goTo('../../')
    },
    { raw: true },
  ),
  route(
    'POST /pay/:order',
    ({ world, params }) => {
      const order = orders(world).get(params.order)
      // An unknown order is passed over in silence, and the browser still returns to the start
      // page.
      if (order) pay(world, order)
      return goTo('../')
    },
    { raw: true },
  ),
  // The messages reload by themselves, apart from what is being typed.
  route('GET /bots/:kind/', ({ params }) =>
    page(
      `<a href="../../">返回</a><h1>${BOTS[params.kind ?? ''] ?? ''}</h1><iframe src="messages"></iframe><form method="post"><input name="text" autofocus required autocomplete="off"><button>发送</button></form>`,
    ),
  ),
  route('GET /bots/:kind/messages', ({ world, params }) => {
    const bot = newestBot(world, params.kind)
    // Without a bot no message passes the first test, so bot.person is not reached. Otherwise the
    // last 20 messages from or to the person remain.
    const messages = botMessagesOf(world)
      .filter((message) => message.bot === bot?.id && [message.from, message.to].includes(bot.person))
      .slice(-20)
    // The frame reloads each second; the person's own messages stand on the right.
    return page(
      messages
        .map(({ from, text }) => `<section${from === bot?.person ? ' class="mine"' : ''}>${escape(text)}</section>`)
        .join(''),
      1,
    )
  }),
  route(
    'POST /bots/:kind/',
    async ({ world, params, request }) => {
      const message = new URLSearchParams((await readBody(request)).toString('utf8')).get('text')?.trim()
      // Text of nothing but spaces is trimmed away and not sent, though the redirect still
      // follows.
      if (message) writeToBot(world, message, params.kind)
      return goTo('./')
    },
    { raw: true },
  ),
]
