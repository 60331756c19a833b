/*
 * Answers the client's requests for settings: models by type, preset avatars, feature switches,
 * reward texts and sample cases for agents. Most answers are fixed or built from content tables,
 * while the model list and the overrides in the sync answer come from `world`. File links in the
 * sample cases all go through `cloneFile`.
 */
import { CLONE_CASES, CLONE_FILES } from '../content/clone-cases.ts'
import { models } from '../models/catalogue.ts'
import { route, text, type Route } from '../core/router.ts'
import { beijingTime } from '../core/time.ts'
import type { World } from '../core/world.ts'
import { typeOf } from '../storage/types.ts'

export const CHECK_IN_REWARDS = [10, 20, 30, 50, 80, 100]

/**
 * Position matters: the third title belongs to `user-3.svg` or `agent-3.svg`. Agents use only the
 * first 20, so reordering or inserting changes which picture a title names.
 */
const AVATAR_TITLES = [
  '晨曦',
  '海湾',
  '青柠',
  '珊瑚',
  '薄荷',
  '星夜',
  '沙丘',
  '雨林',
  '初雪',
  '松风',
  '桂花',
  '远山',
  '渔火',
  '麦浪',
  '春茶',
  '石桥',
  '晚霞',
  '竹影',
  '银杏',
  '溪流',
  '山樱',
  '灯塔',
  '小满',
  '白露',
]

/**
 * In the sync answer the scripted settings are spread last and shallowly, so a scripted `features`
 * replaces the whole object, not single switches.
 */
export const clientConfigRoutes: Route[] = [
  route('GET /api/client-config/models', ({ world, query }) => {
    // Only the requested type is lowercased, so a model is found only if its own `modelType` is in
    // lower case.
    const type = (text(query.get('modelType')) || 'text').toLowerCase()
    return { list: models(world).filter((model) => model.modelType === type), updatedAt: beijingTime() }
  }),
  route(
    'GET /api/client-config/avatar-presets',
    ({ world, query }) => {
      const kind = query.get('type') === 'agent' ? 'agent' : 'user'
      return AVATAR_TITLES.slice(0, kind === 'agent' ? 20 : 24).map((title, index) => ({
        title,
        url: `${world.filesUrl}/static/avatars/${kind}-${index + 1}.svg`,
      }))
    },
    { anyone: true },
  ),
  route(
    'GET /api/client-config/sync',
    ({ world }) => ({
      configVersion: '2026.03.1',
      serverTime: beijingTime(),
      features: { checkIn: { enabled: true }, invite: { enabled: true } },
      ...world.script.clientConfig,
    }),
    { anyone: true },
  ),
  route(
    'GET /api/client-config/referral-reward',
    () => ({
      inviteRewardText: '500 积分',
      inviteeRewardEnabled: true,
      inviteeRewardText: '200 积分',
      checkInRewardOptions: CHECK_IN_REWARDS,
      registerRewardExpireDays: 30,
      checkInRewardExpireDays: 7,
    }),
    { anyone: true },
  ),
  route('GET /api/official-agent-clone-cases', ({ world, query }) => {
    const agentId = text(query.get('agentId')) || 'main'
    // An unknown agent gives an empty list. Ids come from the position and start at 1 for each
    // agent, so they are unique only together with `agentId`.
    return (CLONE_CASES[agentId] ?? []).map(({ conversation, given = [], made = [], ...shown }, index) => ({
      id: index + 1,
      agentId,
      ...shown,
      conversationLink: conversation ? cloneFile(world, conversation).url : '',
      referenceFiles: given.map((name) => cloneFile(world, name)),
      outputFiles: made.map((name) => cloneFile(world, name)),
      sortOrder: index + 1,
      status: 1,
    }))
  }),
]

function cloneFile(world: World, name: string) {
  const body = CLONE_FILES[name]
  const title = name.replace(/\.svg$/, '')
  // Without a stored body the link points to a cover named after the first six UTF-8 bytes of the
  // title: `abcdefgh.svg` gives `case-616263646566.svg`. Titles that share those bytes differ only
  // in `t`. An empty body still counts as stored, because the test is against undefined.
  const key =
    body === undefined
      ? `covers/case-${Buffer.from(title).toString('hex').slice(0, 12)}.svg?t=${encodeURIComponent(title)}`
      : `clone-cases/${encodeURIComponent(name)}`
  return {
    name,
    url: `${world.filesUrl}/static/${key}`,
    fileType: typeOf(name).split(';')[0],
    size: body === undefined ? 1024 : Buffer.byteLength(body),
  }
}
