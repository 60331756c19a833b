import { randomInt } from 'node:crypto'
import { renderSVG } from 'uqr'
import { models } from '../models/catalogue.ts'
import { plain, Refusal, required, route, text, type Fields, type Route } from '../core/router.ts'
import type { World } from '../core/world.ts'
import {
  createUser,
  endAllSessions,
  expiringPoints,
  openSession,
  secret,
  sessionOf,
  users,
  type User,
} from './users.ts'

/** Signs in without an SMS, so that whoever tries the client needs no phone. The README names both. */
export const DEMO_PHONE = '13800138000'
export const DEMO_CODE = '246810'

const CODE_LIFETIME_MS = 5 * 60_000
const SCENE_LIFETIME_MS = 5 * 60_000
const TRIES = 5

interface SentCode {
  code: string
  until: number
  tries: number
}

export interface Scene {
  id: string
  status: string
  until: number
  openid: string
  unionid: string
  /** Who confirmed on the phone. */
  userId?: number
}

// Codes and scenes live for minutes: they end with the run.
const sentCodes = new WeakMap<World, Map<string, SentCode>>()
const openScenes = new WeakMap<World, Map<string, Scene>>()

const of = <V>(all: WeakMap<World, Map<string, V>>, world: World): Map<string, V> => {
  const found = all.get(world) ?? new Map<string, V>()
  all.set(world, found)
  return found
}

export const codesOf = (world: World) => of(sentCodes, world)
export const scenesOf = (world: World) => of(openScenes, world)

function checkPhone(value: unknown): string {
  const mobile = text(value)
  if (!/^1\d{10}$/.test(mobile)) throw new Refusal('手机号格式不正确', 400)
  return mobile
}

function sendCode(world: World, mobile: string): void {
  const code = mobile === DEMO_PHONE ? DEMO_CODE : String(randomInt(100_000, 1_000_000))
  codesOf(world).set(mobile, { code, until: Date.now() + CODE_LIFETIME_MS, tries: 0 })
  world.log(`SMS to ${mobile}: code ${code}, valid for 5 minutes`)
}

function checkCode(world: World, mobile: string, code: string): void {
  const sent = codesOf(world).get(mobile)
  if (!sent) {
    if (mobile === DEMO_PHONE && code === DEMO_CODE) return
    throw new Refusal('请先获取验证码', 400)
  }
  if (sent.until < Date.now()) throw new Refusal('验证码已过期，请重新获取', 400)
  if (++sent.tries > TRIES) throw new Refusal('验证码错误次数过多，请重新获取', 400)
  if (sent.code !== code) throw new Refusal('验证码错误', 400)
  codesOf(world).delete(mobile)
}

/** What both sign-in and the profile tell about a user. */
function describeUser(world: World, user: User): Fields {
  const model = models(world)[0]
  return {
    userId: user.id,
    username: user.username,
    nickname: user.nickname,
    avatar: user.avatar,
    phone: user.phone,
    isCreator: user.isCreator,
    needProfileConfig: user.needProfileConfig,
    inviteCode: user.inviteCode,
    availablePoints: user.points,
    expiringPoints7Days: expiringPoints(world, user),
    llmApiKey: user.llmApiKey,
    llmApiKeyPrefix: user.llmApiKey.slice(0, 12),
    modelName: model?.modelName,
    modelInput: model?.modelInput,
    contextWindow: model?.contextWindow,
    maxTokens: model?.maxTokens,
  }
}

function signIn(world: World, user: User, newUser: boolean): Fields {
  return { token: openSession(world, user, newUser), ...describeUser(world, user), guidePages: [] }
}

function signInByPhone(world: World, { mobile, code }: Fields): Fields {
  const phone = checkPhone(mobile)
  checkCode(world, phone, required(code, '请输入验证码'))
  const known = users(world).find((user) => user.phone === phone)
  return signIn(world, known ?? createUser(world, phone), !known)
}

/** The phone's answer to a code on the screen. */
export function answerScene(world: World, scene: Scene, status: string): void {
  scene.status = status
  if (status === 'SUCCESS') scene.userId = users(world).find((user) => user.phone === DEMO_PHONE)?.id
}

export const signInRoutes: Route[] = [
  route('POST /auth/send-sms', ({ world, body }) => sendCode(world, checkPhone(body.mobile)), { anyone: true }),
  route('POST /auth/sms-login', ({ world, body }) => signInByPhone(world, body), { anyone: true }),

  route(
    'GET /auth/wechat/oa/qrcode',
    ({ world }) => {
      const scenes = scenesOf(world)
      for (const [id, old] of scenes) if (old.until < Date.now() - SCENE_LIFETIME_MS) scenes.delete(id)
      const scene: Scene = {
        id: `login_${secret(18)}`,
        status: 'WAITING',
        until: Date.now() + SCENE_LIFETIME_MS,
        openid: `oa_${secret(15)}`,
        unionid: `un_${secret(15)}`,
      }
      scenes.set(scene.id, scene)
      return { sceneStr: scene.id, qrcodeUrl: `${world.apiUrl}/auth/wechat/oa/qrcode/${scene.id}` }
    },
    { anyone: true },
  ),
  route(
    'GET /auth/wechat/oa/qrcode/:scene',
    ({ world, params }) => {
      const scene = scenesOf(world).get(params.scene ?? '')
      if (!scene) throw new Refusal('二维码不存在', 404, { status: 404 })
      return plain('image/svg+xml', renderSVG(`quelvar-demo-sign-in:${scene.id}`, { border: 2 }))
    },
    { anyone: true },
  ),
  route(
    'GET /auth/wechat/oa/check-status',
    ({ world, query }) => {
      const scene = scenesOf(world).get(query.get('sceneStr') ?? '')
      if (!scene || scene.until < Date.now()) return { status: 'EXPIRED' }
      if (scene.status === 'NEED_BIND') return { status: 'NEED_BIND', openid: scene.openid, unionid: scene.unionid }
      if (scene.status !== 'SUCCESS') return { status: scene.status }
      const user = users(world).get(scene.userId)
      if (!user) return { status: 'EXPIRED' }
      scenesOf(world).delete(scene.id)
      return { status: 'SUCCESS', loginData: signIn(world, user, false) }
    },
    { anyone: true },
  ),
  route(
    'POST /auth/wechat/oa/bind-phone',
    ({ world, body }) => {
      const scene = scenesOf(world).get(text(body.sceneStr))
      if (scene?.status !== 'NEED_BIND' || scene.openid !== text(body.openid) || scene.until < Date.now()) {
        throw new Refusal('扫码会话已失效，请重新扫码', 400)
      }
      const payload = signInByPhone(world, body)
      scenesOf(world).delete(scene.id)
      return payload
    },
    { anyone: true },
  ),

  route('GET /user/info', ({ world, user, token }) => ({
    ...describeUser(world, user),
    isNewUser: sessionOf(world, token)?.newUser === true,
  })),
]

/** Plays the phone, and what goes wrong with tokens and codes. */
export const signInScript: Route[] = [
  route('POST /qr', ({ world, body }) => {
    const scene = scenesOf(world).get(text(body.sceneStr)) ?? [...scenesOf(world).values()].at(-1)
    if (!scene) throw new Refusal('no sign-in code has been asked for yet', 409, { status: 409 })
    answerScene(world, scene, text(body.status).toUpperCase())
    return { sceneStr: scene.id }
  }),
  route('POST /sms/expire', ({ world }) => {
    for (const sent of codesOf(world).values()) sent.until = 0
  }),
  route('GET /sms/:mobile', ({ world, params }) => codesOf(world).get(params.mobile ?? '')?.code ?? null),
  route('POST /sign-out', ({ world }) => endAllSessions(world)),
]
