/*
 * Fills an empty store with a demo account, creators and sample content for every area. It runs
 * once per store, and later steps build on the users and agents made by earlier ones.
 */
import { DEMO_PHONE } from './account/sign-in.ts'
import { changePoints, createUser, users } from './account/users.ts'
import { CREATORS } from './content/agents.ts'
import { seedCases } from './cases/routes.ts'
import { DAY_MS } from './core/time.ts'
import type { World } from './core/world.ts'
import { seedDemands } from './demands/routes.ts'
import { seedMaterials } from './materials/routes.ts'
import { seedChats } from './messaging/chat.ts'
import { seedNotices } from './messaging/notices.ts'
import { agents, seedAgents } from './market/agents.ts'
import { seedEvaluations } from './market/evaluations.ts'

/** The little world of a first start. */
export function seed(world: World): void {
  // The demo account marks a store that is already filled; without this check each start would add
  // everything again.
  if (users(world).find((user) => user.phone === DEMO_PHONE)) return
  world.store.together(() => {
    const demo = createUser(world, DEMO_PHONE, { nickname: '林小满', username: 'linxiaoman', needProfileConfig: false })
    changePoints(world, demo.id, 10_000, { bizType: 'RECHARGE', bizTypeText: '积分充值', remark: '演示账户的初始积分' })
    // Joining dates are spread out: the first creator joined 200 days ago, the second 290.
    const creators = CREATORS.map(({ nickname, username, phone }, index) =>
      createUser(world, phone, {
        nickname,
        username,
        isCreator: true,
        needProfileConfig: false,
        resident: true,
        createdAt: Date.now() - (200 + index * 90) * DAY_MS,
      }),
    )
    seedAgents(world, creators)
    // Evaluations are given the stored agents, so seedAgents has to run first.
    seedEvaluations(world, agents(world).all(), creators)
    seedCases(world, creators, demo)
    seedDemands(world, demo, creators)
    seedChats(world, demo, creators)
    seedNotices(world, demo)
    seedMaterials(world, demo)
  })
}
