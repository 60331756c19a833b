import type { UserMachine } from './client.ts'

type Frame = { command?: number; code?: number; data?: { msgType?: string; content?: unknown } }

/** Asks the service as whoever has this number, from elsewhere. Ids are longer than numbers: as text they stay what they are. */
export async function enterService({ clientEnv, signIn, askService }: UserMachine, mobile: string) {
  let token = ''
  async function ask<Data>(method: string, path: string, body?: object): Promise<Data> {
    const answer = await fetch(`${clientEnv.VITE_API_BASE_URL}${path}`, {
      method, body: body ? JSON.stringify(body) : null, headers: { 'content-type': 'application/json', ...(token && { authorization: `Bearer ${token}` }) },
    })
    const { code, data, message } = JSON.parse((await answer.text()).replace(/:(\d{16,})/g, ':"$1"')) as { code: number; data: Data; message?: string }
    if (code !== 200) throw new Error(`${method} ${path}: ${message}`)
    return data
  }
  await ask('POST', '/auth/send-sms', { mobile })
  const code = mobile === signIn.mobile ? signIn.code : await askService(`/sms/${mobile}`)
  const me = await ask<{ userId: number; token: string }>('POST', '/auth/sms-login', { mobile, code })
  token = me.token
  return { ...me, ask }
}

/** Somebody else, who becomes the user's friend and writes to them. */
export async function meetPerson(machine: UserMachine, mobile = '13911112222') {
  const { clientEnv } = machine
  const { ask, ...me } = await enterService(machine, mobile)
  await ask('POST', '/im/friend/add-by-phone', { phone: machine.signIn.mobile })
  const [user] = await ask<{ friendUserId: number; avatar: string }[]>('GET', '/im/friend/list')

  const frames: Frame[] = []
  let socket: WebSocket | undefined
  /** The line may have been cut since. */
  async function connect(): Promise<WebSocket> {
    if (socket?.readyState === WebSocket.OPEN) return socket
    const line = socket = new WebSocket(`${clientEnv.IM_WS_ENDPOINT}?username=${me.userId}&password=${clientEnv.IM_WS_PASSWORD}&token=${me.token}`)
    line.addEventListener('message', ({ data }) => void frames.push(JSON.parse(String(data)) as Frame))
    await new Promise((resolve) => { line.addEventListener('message', resolve, { once: true }) })
    return line
  }
  await connect()

  let sentAt = Date.now()
  async function send(msgType: string, content: object): Promise<void> {
    const createTime = sentAt = Math.max(Date.now(), sentAt + 1)
    const line = await connect()
    line.send(JSON.stringify({ from: String(me.userId), to: String(user!.friendUserId), cmd: 11, createTime, chatType: '2', msgType, content: JSON.stringify(content) }))
  }
  return {
    userId: user!.friendUserId, /** A picture that everybody can see. */ avatar: user!.avatar, ask, send,
    say: (text: string) => send('0', { text, mentions: [], mentionAll: false }),
    /** What the user has said or taken back since then, as this person's client hears it. */
    heard: () => frames.filter(({ command, data }) => command === 11 && data).map(({ data }) => data!),
    leave: () => socket?.close(),
  }
}
