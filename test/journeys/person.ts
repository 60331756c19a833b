import type { UserMachine } from './client.ts'

type Frame = { command?: number; code?: number; data?: { msgType?: string; content?: unknown } }

/** Somebody else, who signs in to the same service from elsewhere and becomes the user's friend. */
export async function meetPerson({ clientEnv, signIn, tellService, askService }: UserMachine, mobile = '13911112222') {
  let token = ''
  async function ask(method: string, path: string, body?: object): Promise<any> {
    const answer = await fetch(`${clientEnv.VITE_API_BASE_URL}${path}`, {
      method, body: body ? JSON.stringify(body) : null, headers: { 'content-type': 'application/json', ...(token && { authorization: `Bearer ${token}` }) },
    })
    const { code, data, message } = await answer.json() as { code: number; data: unknown; message?: string }
    if (code !== 200) throw new Error(`${method} ${path}: ${message}`)
    return data
  }
  await ask('POST', '/auth/send-sms', { mobile })
  const me = await ask('POST', '/auth/sms-login', { mobile, code: await askService(`/sms/${mobile}`) })
  token = me.token
  await ask('POST', '/im/friend/add-by-phone', { phone: signIn.mobile })
  const [user] = await ask('GET', '/im/friend/list') as { friendUserId: number }[]

  const socket = new WebSocket(`${clientEnv.IM_WS_ENDPOINT}?username=${me.userId}&password=${clientEnv.IM_WS_PASSWORD}&token=${token}`)
  const frames: Frame[] = []
  socket.addEventListener('message', ({ data }) => void frames.push(JSON.parse(String(data)) as Frame))
  await new Promise((resolve) => { socket.addEventListener('message', resolve, { once: true }) })

  let sentAt = Date.now()
  const send = (msgType: string, content: object) => socket.send(JSON.stringify({
    from: String(me.userId), to: String(user!.friendUserId), cmd: 11, createTime: sentAt = Math.max(Date.now(), sentAt + 1), chatType: '2', msgType, content: JSON.stringify(content),
  }))
  return {
    id: me.userId as number, userId: user!.friendUserId, name: `用户${mobile.slice(-4)}`, ask, send, tellService,
    say: (text: string) => send('0', { text, mentions: [], mentionAll: false }),
    /** What the user has said or taken back since then, as this person's client hears it. */
    heard: () => frames.filter(({ command, data }) => command === 11 && data).map(({ data }) => data!),
    leave: () => socket.close(),
  }
}
