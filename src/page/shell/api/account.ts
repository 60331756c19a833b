import { request } from '../request.ts'
import { unwrapResult } from './envelope.ts'

/** The signed-in user's record, for `applyUserInfoPayload` of the user store. */
export const getCurrentUserInfo = async () => unwrapResult(await request.get('/user/info'), '获取用户信息失败')
