import { Refusal, route, text, wholeNumber, type Fields, type Route } from './router.ts'

export interface Fault {
  /** "POST /user/check-in", or a path alone; a trailing "*" stands for any rest. */
  on: string
  times: number
  delayMs: number
  /** Answer this envelope code in place of the route's answer. */
  code: number
  status: number
  message: string
  /** Cut the connection without an answer. */
  drop: boolean
  /** The route does its work, and then the connection is cut. */
  loses: 'answer' | ''
  /** Fields that are laid over the data of the route's own answer. */
  answer: Fields | undefined
}

export interface ModelReply {
  text: string
  toolCalls: { name: string; arguments: unknown }[]
  /** Pause between two pieces of the text. */
  pieceMs: number
  /** Words of the question that it answers; empty for any. */
  asked: string
}

export interface Seen {
  at: number
  method: string
  path: string
  query: string
  /** The JSON body, without what nobody should find in a log. */
  body?: unknown
  status: number
}

/** What a client sent through the messaging socket. */
export interface SeenFrame {
  at: number
  userId: number
  frame: Fields
}

/** How the messaging socket behaves from now on. */
export interface SocketScript {
  /** Answers every login with a refusal. */
  refuse: boolean
  /** Senders learn neither that a message was stored nor see their own copy. */
  holdAcks: boolean
}

/** The parts of the world that a test changes from outside, and what it can ask about afterwards. */
export interface Script {
  faults: Fault[]
  modelReplies: ModelReply[]
  versionCheck: Fields | undefined
  clientConfig: Fields
  /** Whether payment and bot codes are scanned by themselves after a moment. */
  phoneActs: boolean
  /** The tutorials of every account lie behind it. */
  tutorialsWatched: boolean
  /** By slug, what the catalogue tells of a skill in place of its seed: a newer version, another title. */
  skills: Record<string, Fields>
  seen: Seen[]
  frames: SeenFrame[]
  socket: SocketScript
  /** Pause between a paid order and what was bought with it. */
  bookAfterMs: number
  /** Fields that the recharge terms tell in place of their own. */
  terms: Fields
  /** What the member status tells of benefits on trial. */
  trialBenefits: Fields[]
  /** Yuan of creators that are not paid out yet. */
  pendingCash: number
}

export const newScript = (): Script => ({
  faults: [],
  modelReplies: [],
  versionCheck: undefined,
  clientConfig: {},
  phoneActs: true,
  tutorialsWatched: false,
  skills: {},
  seen: [],
  frames: [],
  socket: { refuse: false, holdAcks: false },
  bookAfterMs: 0,
  terms: {},
  trialBenefits: [],
  pendingCash: 0,
})

const SECRETS = /^(satoken|token|password|idNo)$/i

/** The same without passwords, tokens and ID numbers. */
export const withoutSecrets = (value: unknown): unknown =>
  Array.isArray(value)
    ? value.map(withoutSecrets)
    : value && typeof value === 'object'
      ? Object.fromEntries(
          Object.entries(value)
            .filter(([name]) => !SECRETS.test(name))
            .map(([name, item]) => [name, withoutSecrets(item)]),
        )
      : value

export function takeFault(script: Script, method: string, path: string): Fault | undefined {
  const index = script.faults.findIndex(({ on }) => {
    const [first = '', second] = on.split(' ')
    const wanted = second ?? first
    if (second !== undefined && first !== method) return false
    return wanted.endsWith('*') ? path.startsWith(wanted.slice(0, -1)) : wanted === path
  })
  const fault = script.faults[index]
  if (fault && --fault.times <= 0) script.faults.splice(index, 1)
  return fault
}

/** Commands of the control address. Areas add their own. */
export const scriptRoutes: Route[] = [
  route('POST /faults', ({ world, body }) => {
    const fault: Fault = {
      on: text(body.on),
      times: wholeNumber(body.times, 1, 1),
      delayMs: wholeNumber(body.delayMs, 0),
      code: wholeNumber(body.code, 0),
      status: wholeNumber(body.status, 200),
      message: text(body.message) || '测试安排的失败',
      drop: body.drop === true,
      loses: body.loses === 'answer' ? 'answer' : '',
      answer: body.answer && typeof body.answer === 'object' ? (body.answer as Fields) : undefined,
    }
    if (!fault.on) throw new Refusal('"on" names the route', 400, { status: 400 })
    world.script.faults.push(fault)
  }),
  route('POST /model-replies', ({ world, body }) => {
    world.script.modelReplies.push({
      text: String(body.text ?? ''),
      toolCalls: Array.isArray(body.toolCalls) ? (body.toolCalls as ModelReply['toolCalls']) : [],
      pieceMs: wholeNumber(body.pieceMs, 0),
      asked: text(body.asked),
    })
  }),
  route('POST /update', ({ world, body }) => {
    world.script.versionCheck = Object.keys(body).length ? { hasUpdate: true, ...body } : undefined
  }),
  route('POST /client-config', ({ world, body }) => void (world.script.clientConfig = body)),
  route('POST /tutorials', ({ world, body }) => void (world.script.tutorialsWatched = body.watched === true)),
  route('POST /skill', ({ world, body: { slug, ...fields } }) => void (world.script.skills[text(slug)] = fields)),
  route('GET /seen', ({ world }) => world.script.seen),
  route('GET /frames', ({ world }) => world.script.frames),
  route('POST /reset', ({ world }) => void Object.assign(world.script, newScript())),
]
