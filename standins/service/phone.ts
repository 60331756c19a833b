import { answerScene, codesOf, scenesOf } from './account/sign-in.ts'
import { Plain, plain, Refusal, route, type Route } from './core/router.ts'
import type { World } from './core/world.ts'
import { orders, pay } from './payments/orders.ts'

/**
 * A page that plays the phone: no real one can scan the codes of this service. Its address is secret,
 * since whoever opens it signs in as the demo user.
 */
const escape = (text: unknown) => String(text).replace(/[<>&"]/g, (sign) => `&#${sign.charCodeAt(0)};`)

const button = (action: string, label: string) => `<form method="post" action="${escape(action)}"><button>${label}</button></form>`

function cards(world: World): string[] {
  const now = Date.now()
  const scenes = [...scenesOf(world).values()].filter((scene) => scene.status === 'WAITING' && scene.until > now)
  const latest = scenes.at(-1)
  return [
    ...(latest
      ? [`<h2>登录 Quelvar</h2><p>电脑上正在显示登录二维码</p>${button(`scan/${latest.id}/SUCCESS`, '确认登录')}${button(`scan/${latest.id}/NEED_BIND`, '作为新微信用户扫码')}`]
      : []),
    ...orders(world)
      .filter((order) => order.tradeState === 'PENDING' && order.createdAt > now - 30 * 60_000)
      .map((order) => `<h2>支付 ¥${order.amount.toFixed(2)}</h2><p>${order.payChannel === 'wechat' ? '微信支付' : '支付宝'} · ${escape(order.id)}</p>${button(`pay/${order.id}`, '立即支付')}`),
    ...[...codesOf(world)]
      .filter(([, sent]) => sent.until > now)
      .map(([mobile, sent]) => `<h2>短信</h2><p>${escape(mobile)}：验证码 <strong>${escape(sent.code)}</strong></p>`),
  ]
}

const STYLE = `body{margin:0;font:16px/1.6 system-ui,sans-serif;color:#23302c;background:#e9efec}
main{max-width:24rem;margin:auto;padding:1.5rem;display:grid;gap:1rem}section{padding:1.2rem;border-radius:1.2rem;background:#fff}
h1{font-size:1.2rem;margin:0}h2{font-size:1rem;margin:0}p{margin:.2rem 0 .8rem;color:#5d6f69;overflow-wrap:anywhere}form{margin-top:.5rem}
button{width:100%;font:inherit;padding:.7em;border:0;border-radius:.8rem;color:#fff;background:#2f6f5e;cursor:pointer}`

export const phoneRoutes: Route[] = [
  route('GET /', ({ world }) => {
    const shown = cards(world).map((card) => `<section>${card}</section>`).join('') || '<section><p>现在没有需要处理的事。电脑上出现二维码后，这里会显示出来。</p></section>'
    return plain(
      'text/html;charset=utf-8',
      `<!doctype html><html lang="zh-CN"><meta name="viewport" content="width=device-width"><meta http-equiv="refresh" content="2"><title>演示手机</title><style>${STYLE}</style><main><h1>演示手机</h1>${shown}</main></html>`,
    )
  }),
  route('POST /scan/:scene/:status', ({ world, params }) => {
    const scene = scenesOf(world).get(params.scene ?? '')
    if (!scene) throw new Refusal('二维码已过期', 404, { status: 404 })
    answerScene(world, scene, params.status ?? '')
    // The browser asked from "scan/<scene>/<status>", two steps below the page.
    return new Plain((response) => void response.writeHead(303, { location: '../../' }).end())
  }, { raw: true }),
  route('POST /pay/:order', ({ world, params }) => {
    const order = orders(world).get(params.order)
    if (order) pay(world, order)
    return new Plain((response) => void response.writeHead(303, { location: '../' }).end())
  }, { raw: true }),
]
