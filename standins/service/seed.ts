import { DEMO_PHONE } from './account/sign-in.ts'
import { changePoints, createUser, users } from './account/users.ts'
import type { World } from './core/world.ts'

/** The little world of a first start. */
export function seed(world: World): void {
  if (users(world).find((user) => user.phone === DEMO_PHONE)) return
  world.store.together(() => {
    const demo = createUser(world, DEMO_PHONE, { nickname: '林小满', username: 'linxiaoman', isCreator: true, needProfileConfig: false })
    changePoints(world, demo.id, 10_000, { bizType: 'RECHARGE', bizTypeText: '积分充值', remark: '演示账户的初始积分' })
  })
}
