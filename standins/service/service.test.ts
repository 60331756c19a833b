/*
 * Starts the service as a child process and checks it from outside, over HTTP, TLS, WebSockets and
 * its command line tool. The start function reads the addresses from the first line of output into
 * ready; ask and files send requests to them, and control plays what the outside world would do,
 * such as a payment, a review or a fault. The tests share one process, one state folder and one
 * signed-in demo user, so their order matters, and what one leaves behind is seen by the next. The
 * last test restarts the service and has to leave it running for afterAll.
 */
import { execFile, spawn, type ChildProcess } from 'node:child_process'
import { once } from 'node:events'
import { mkdtemp, readdir, readFile, rm } from 'node:fs/promises'
import { request as secureRequest } from 'node:https'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { connect } from 'node:tls'
import { createInterface } from 'node:readline'
import { afterAll, beforeAll, describe, expect, it, vi } from 'vitest'

/**
 * The service prints this as one line of JSON. The cast in start checks nothing, so a field that
 * is not sent shows up as undefined in the test that uses it.
 */
interface Ready {
  service: string
  storage: string
  staticConfig: string
  recommendedSkills: string
  certificateAuthority: string
  messaging: string
  messagingPassword: string
  speech: string
  updateFeed: string
  toolFolder: string
  /**
   * The base address and the keys of the workflows lie side by side in this one record.
   */
  workflows: Record<string, string>
  modelEndpoint: string
  phone: string
  code: string
  control: string
  /**
   * It has to end with a slash, since tests append relative paths such as the form actions of the
   * page.
   */
  demoPhone: string
}

/**
 * The code is separate from the HTTP status: a stale token is answered with status 200 and code
 * 401.
 */
interface Envelope {
  code: number
  message: string
  // The tests look into answers of every shape.
  // oxlint-disable-next-line typescript/no-explicit-any
  data: any
}

let folder: string
let child: ChildProcess
let ready: Ready
/**
 * Set by signIn and read by ask at the moment of each call, as the default header. Tests that act
 * as somebody else pass their own headers instead of changing it.
 */
let token = ''

async function start(): Promise<void> {
  const main = path.join(import.meta.dirname, 'main.ts')
  // The state folder is the same at each start, which lets the last test find its session again
  // after a restart.
  const env = {
    ...process.env,
    QUELVAR_SERVICE_STATE: folder,
    QUELVAR_SERVICE_CONTROL: '1',
    QUELVAR_SERVICE_PORT: '',
    QUELVAR_MODEL_BASE_URL: '',
  }
  child = spawn(process.execPath, [main], { env, stdio: ['ignore', 'pipe', 'pipe'] })
  let errors = ''
  // Listening from the beginning keeps the words of an early crash, and also drains the pipe so
  // that the child cannot block on it.
  child.stderr!.on('data', (chunk) => (errors += chunk))
  // Whichever comes first decides: the ready line, or the exit of the child, which fails at once
  // with its error output instead of waiting for a line that will not come.
  const [line] = (await Promise.race([
    once(createInterface(child.stdout!), 'line'),
    once(child, 'exit').then(() => Promise.reject(new Error(errors))),
  ])) as [string]
  ready = JSON.parse(line) as Ready
}

async function stop(): Promise<number | null> {
  // The listener is in place before the signal is sent, so a quick exit is not missed.
  const ended = once(child, 'exit')
  child.kill('SIGTERM')
  // The code is null when the signal itself ended the process, and a number when the service shut
  // down by its own handler.
  return ((await ended) as [number | null])[0]
}

/**
 * Takes a method and an address in one string, parted by a space. Bodies are sent as JSON, and the
 * default headers carry the session of the demo user.
 */
async function ask(
  line: string,
  body?: unknown,
  headers: Record<string, string> = { satoken: token },
): Promise<Envelope & { status: number; text: string }> {
  const [method, address = ''] = line.split(' ')
  // Full addresses, such as those of the demo phone or the model endpoint, are used as they stand;
  // others are paths on the service.
  const response = await fetch(address.startsWith('http') ? address : ready.service + address, {
    method,
    headers: { ...headers, ...(body === undefined ? {} : { 'content-type': 'application/json' }) },
    ...(body === undefined ? {} : { body: JSON.stringify(body) }),
  })
  const text = await response.text()
  // An answer that does not open with a brace, such as a page, a picture or an event stream, gets
  // code 0 and no data. The raw text is kept as well, since parsing would round the long ids.
  return {
    ...(text.startsWith('{') ? (JSON.parse(text) as Envelope) : { code: 0, message: '', data: undefined }),
    status: response.status,
    text,
  }
}

/**
 * The command has the form of the line given to ask, but its path is appended to the control
 * address.
 */
const control = (command: string, body?: unknown) => {
  const [method, name] = command.split(' ')
  return ask(`${method} ${ready.control}${name}`, body)
}

/** Asks the object storage, trusting only the authority that the service named. */
async function files(method: string, address: string, body?: FormData, headers: Record<string, string> = {}) {
  const ca = await readFile(ready.certificateAuthority, 'utf8')
  // Response serves as the encoder of the form here. Bytes and content type must come from the
  // same object, because the type names the boundary between the parts.
  const form = body && new Response(body)
  const content = form && Buffer.from(await form.arrayBuffer())
  return new Promise<{ status: number; type: string; body: Buffer }>((resolve, reject) => {
    const url = new URL(address)
    // The connection goes to this machine without a name lookup, while servername and the host
    // header carry the name from the address, so the certificate is still checked against that
    // name.
    const request = secureRequest(
      {
        method,
        ca,
        host: '127.0.0.1',
        servername: url.hostname,
        port: url.port,
        path: url.pathname + url.search,
        headers: {
          host: url.host,
          ...headers,
          ...(content ? { 'content-type': form.headers.get('content-type')!, 'content-length': content.length } : {}),
        },
      },
      (response) => {
        // Chunks are joined as bytes and decoded later, as a character may be split between two of
        // them.
        const chunks: Buffer[] = []
        response.on('data', (chunk: Buffer) => chunks.push(chunk))
        response.on('end', () =>
          resolve({
            status: response.statusCode!,
            type: response.headers['content-type'] ?? '',
            body: Buffer.concat(chunks),
          }),
        )
      },
    )
    // A connection that the service drops arrives here, and the test of dropped uploads waits for
    // exactly this rejection.
    request.on('error', reject)
    request.end(content)
  })
}

/**
 * Signs in with the phone and code that the service announced, and makes the new session the
 * default for later requests.
 */
const signIn = async () => {
  const { data } = await ask('POST /auth/sms-login', { mobile: ready.phone, code: ready.code, version: '1.7.8' })
  token = data.token
  return data
}

beforeAll(async () => {
  // A new folder means an empty store, so the service begins with its seeded data. It must exist
  // before start passes it on.
  folder = await mkdtemp(path.join(tmpdir(), 'service-'))
  await start()
  await signIn()
})

afterAll(async () => {
  // The service stops first, so that it does not write into a folder that is being removed.
  await stop()
  await rm(folder, { recursive: true, force: true })
})

describe('signing in', () => {
  it('creates an account for a new number with the code of its message', async () => {
    const mobile = '13911112222'
    // No message was asked for yet, so any code is refused, and with other words than a wrong one.
    expect(await ask('POST /auth/sms-login', { mobile, code: '111111' })).toMatchObject({
      code: 400,
      message: '请先获取验证码',
    })
    await ask('POST /auth/send-sms', { mobile })
    const { data: code } = await control(`GET /sms/${mobile}`)
    // The wrong attempt must not use up the code: the same message still signs in right after it.
    expect(await ask('POST /auth/sms-login', { mobile, code: '000000' })).toMatchObject({
      code: 400,
      message: '验证码错误',
    })
    const { data: payload } = await ask('POST /auth/sms-login', { mobile, code })
    // A new account starts with 2000 points; later tests calculate with this sum.
    expect(payload).toMatchObject({
      phone: mobile,
      needProfileConfig: true,
      availablePoints: 2000,
      modelName: 'demo-standard',
    })
    // The session is also accepted as a bearer token in place of the satoken header.
    const info = await ask('GET /user/info', undefined, { authorization: `Bearer ${payload.token}` })
    expect(info.data).toMatchObject({ isNewUser: true, llmApiKey: payload.llmApiKey })
  })

  it('refuses an expired code', async () => {
    await ask('POST /auth/send-sms', { mobile: '13911113333' })
    const { data: code } = await control('GET /sms/13911113333')
    // The control command ages the code, so the test need not wait for its real lifetime.
    await control('POST /sms/expire')
    expect(await ask('POST /auth/sms-login', { mobile: '13911113333', code })).toMatchObject({
      code: 400,
      message: '验证码已过期，请重新获取',
    })
  })

  it('follows a scanned code to a session, once', async () => {
    // The empty headers show that asking for a code and following it needs no session.
    const { data: scene } = await ask('GET /auth/wechat/oa/qrcode', undefined, {})
    expect((await ask(`GET ${scene.qrcodeUrl}`)).text).toContain('<svg')
    const status = () => ask(`GET /auth/wechat/oa/check-status?sceneStr=${scene.sceneStr}`, undefined, {})
    expect((await status()).data).toEqual({ status: 'WAITING' })
    await control('POST /qr', { status: 'SUCCESS' })
    // The first poll after the scan hands out the session and uses the scene up, which is why the
    // next poll finds it expired.
    expect((await status()).data).toMatchObject({
      status: 'SUCCESS',
      loginData: { phone: ready.phone, token: expect.any(String) },
    })
    expect((await status()).data).toEqual({ status: 'EXPIRED' })
  })

  it('can be confirmed on the page that plays the phone', async () => {
    const { data: scene } = await ask('GET /auth/wechat/oa/qrcode')
    // The page shows the latest waiting scene, so the action found here belongs to the code just
    // asked for. The pattern picks the confirming button and not the one for an unknown user.
    const [, action] = /action="(scan[^"]+SUCCESS)"/.exec((await ask(`GET ${ready.demoPhone}`)).text)!
    // Fetch follows the redirect after the POST, so the text is that of the start page again.
    expect((await ask(`POST ${ready.demoPhone}${action}`)).text).toContain('演示手机')
    expect((await ask(`GET /auth/wechat/oa/check-status?sceneStr=${scene.sceneStr}`)).data.status).toBe('SUCCESS')
  })

  it('binds a phone to an unknown scan, for that scan alone', async () => {
    const { data: scene } = await ask('GET /auth/wechat/oa/qrcode')
    await control('POST /qr', { status: 'NEED_BIND' })
    const { data } = await ask(`GET /auth/wechat/oa/check-status?sceneStr=${scene.sceneStr}`)
    const bind = { sceneStr: scene.sceneStr, openid: data.openid, mobile: ready.phone, code: ready.code }
    // A foreign openid is refused without spoiling the scan, as the correct one succeeds next.
    expect(await ask('POST /auth/wechat/oa/bind-phone', { ...bind, openid: 'other' })).toMatchObject({ code: 400 })
    expect((await ask('POST /auth/wechat/oa/bind-phone', bind)).data.token).toBeTruthy()
    // The binding is used up by its success, so the same request fails when it is sent again.
    expect(await ask('POST /auth/wechat/oa/bind-phone', bind)).toMatchObject({ code: 400 })
  })

  it('answers code 401 to a stale token and lets anyone read open routes', async () => {
    expect(await ask('GET /user/info', undefined, { satoken: 'stale' })).toMatchObject({ status: 200, code: 401 })
    // An empty header set stands for a visitor without any session.
    expect((await ask('GET /api/client-config/sync', undefined, {})).code).toBe(200)
  })
})

describe('the account', () => {
  it('gives the daily reward once and writes it down', async () => {
    const { data: before } = await ask('GET /user/token/overview')
    const { data: first } = await ask('POST /user/check-in')
    // The balance is compared with the one before, so the size of the reward may change without
    // breaking the test.
    expect(first).toMatchObject({ rewardGranted: true, availablePoints: before.availablePoints + first.points })
    expect((await ask('POST /user/check-in')).data).toMatchObject({ checkedInToday: true, rewardGranted: false })
    const { data: page } = await ask('POST /user/token/detail/page', { pageNum: 1, pageSize: 1 })
    // The total covers the whole ledger although the page holds one record, the newest. An earlier
    // test that books points for the demo user would change the 3.
    expect(page).toMatchObject({
      total: 3,
      records: [{ bizType: 'CHECK_IN', pointFlow: 'IN', balanceAfterPoints: first.availablePoints }],
    })
    expect(page.records[0].createTime).toMatch(/^\d{4}-\d\d-\d\d \d\d:\d\d:\d\d$/)
  })

  it('sends ids beyond the exact range as plain integers', async () => {
    // Such an id has 19 digits, beyond the 16 of the largest exact integer in JavaScript. The raw
    // text is checked, because a parsed value would already be rounded and would hide quotation
    // marks.
    expect((await ask('POST /user/token/detail/page', {})).text).toMatch(/"id":\d{19}[,}]/)
  })

  it('keeps a new name and picture', async () => {
    const avatar = 'https://files.example/new.png'
    expect((await ask('PUT /user/avatar', { avatar, nickname: '小满' })).code).toBe(200)
    // No update is expected here, so this has to run before the test that announces version 2.0.0.
    expect((await ask('GET /user/poll?version=1.7.8')).data).toMatchObject({
      avatar,
      nickname: '小满',
      versionCheck: { hasUpdate: false },
    })
  })
})

describe('the object storage', () => {
  // Each call asks for a new signature with a random folder, which keeps equal file names apart.
  const signature = async () =>
    (await ask('GET /api/sys-file/post-signature/public?scene=MATERIAL&addRandomDir=true')).data
  // Builds an upload form from a signature. The changes are spread last and replace signed values,
  // so a test can spoil a single field.
  const formOf = (
    signed: Record<string, string>,
    name: string,
    content: string,
    changes: Record<string, string> = {},
  ) => {
    const form = new FormData()
    const fields = {
      key: signed.dir + name,
      OSSAccessKeyId: signed.accessId,
      policy: signed.policy,
      signature: signed.signature,
      success_action_status: '200',
      ...changes,
    }
    for (const [field, value] of Object.entries(fields)) form.append(field, value!)
    // The file follows the other fields, as form uploads to object storage expect: what stands
    // before it decides whether it is accepted.
    form.append('file', new Blob([content]), name)
    return form
  }

  it('keeps two files of one name apart and serves the bytes of each', async () => {
    const addresses: string[] = []
    for (const content of ['第一份', '第二份']) {
      const signed = await signature()
      expect((await files('POST', signed.host, formOf(signed, '报告.txt', content))).status).toBe(200)
      addresses.push(`${signed.host}/${signed.dir}${encodeURIComponent('报告.txt')}`)
    }
    // Both files have the same name, so two different addresses prove that the folders differ.
    expect(new Set(addresses).size).toBe(2)
    const served = await Promise.all(addresses.map((address) => files('GET', address)))
    expect(served.map(({ body }) => body.toString())).toEqual(['第一份', '第二份'])
    expect(served[0]!.type).toBe('text/plain;charset=utf-8')
    // Each of these characters takes three bytes in UTF-8, so bytes 3 to 5, both ends included,
    // are exactly the second character.
    const part = await files('GET', addresses[0]!, undefined, { range: 'bytes=3-5' })
    expect({ status: part.status, text: part.body.toString() }).toEqual({ status: 206, text: '一' })
  })

  it.each([
    ['a changed policy', { policy: 'eyJ9' }, 'SignatureDoesNotMatch'],
    ['a key outside its folder', { key: 'share/other.txt' }, 'AccessDenied'],
    ['an unknown access key', { OSSAccessKeyId: 'other' }, 'InvalidAccessKeyId'],
  ])('refuses %s', async (_name, changes, code) => {
    const signed = await signature()
    // Each case spoils one field of an otherwise valid form, so the error code names the check
    // that caught it.
    const { status, body } = await files('POST', signed.host, formOf(signed, 'a.txt', 'text', changes))
    expect({ status, text: body.toString() }).toEqual({
      status: 403,
      text: expect.stringContaining(`<Code>${code}</Code>`),
    })
  })

  it('drops an upload when a test asks for it', async () => {
    // The fault waits for an upload, so the request for the signature in between passes untouched.
    await control('POST /faults', { on: 'POST /upload', drop: true })
    const signed = await signature()
    await expect(files('POST', signed.host, formOf(signed, 'a.txt', 'text'))).rejects.toThrow()
    // The file must be missing afterwards: a dropped upload may not leave anything stored.
    expect((await files('GET', `${signed.host}/${signed.dir}a.txt`)).status).toBe(404)
  })

  it('holds the static configuration with a bundle of every skill that it names', async () => {
    const { recommendSkillsList } = JSON.parse((await files('GET', `${ready.staticConfig}?t=1`)).body.toString())
    const bundle = (await files('GET', `${ready.recommendedSkills}?t=1`)).body
    // Naming one expected skill also keeps the loop below from passing on an empty list.
    expect(recommendSkillsList).toContain('skills-search')
    // Entry names stand uncompressed in the archive, so the path can be searched in its bytes
    // without unpacking.
    for (const slug of recommendSkillsList) expect(bundle.includes(`recomendSkills/${slug}/SKILL.md`)).toBe(true)
  })
})

describe('the skill catalogue', () => {
  it('puts installed skills first, filters, and has a package for each', async () => {
    const { data } = await ask('POST /api/skills', { pageNum: 1, pageSize: 2, installedIds: [104, 103] })
    // The installed skills keep the order in which they were sent, 104 before 103, and 60 skills
    // at 2 a page make 30 pages.
    expect(data.page).toMatchObject({ records: [{ id: 104 }, { id: 103 }], total: 60, totalPages: 30 })
    const { data: music } = await ask('POST /api/skills', { installedIds: [], capabilityCode: 'music_generation' })
    expect(music.page.total).toBe(1)
    // The page size exceeds the 60 skills of the catalogue, so one page holds them all. Those
    // without a package are skipped below.
    const { data: all } = await ask('POST /api/skills', { pageSize: 100, installedIds: [] })
    for (const skill of all.page.records.filter((known: { packageUrl: string }) => known.packageUrl)) {
      const { type, body } = await files('GET', skill.packageUrl)
      expect(type).toBe('application/zip')
      expect(body.includes(`${skill.slug}/SKILL.md`)).toBe(true)
    }
  })
})

describe('the agent market', () => {
  // Gives the first agent that matches, or undefined when there is none, which the publishing test
  // uses to show that an agent is not listed.
  const find = async (keyword: string) =>
    (await ask(`GET /agent-market/list?keyword=${encodeURIComponent(keyword)}`)).data.records[0]

  it('sells an agent for points, once, and gives them back', async () => {
    const item = await find('周报')
    expect(item).toMatchObject({
      isBuy: false,
      latestVersion: { version: '1.0.0' },
      evaluationStats: { reviewCount: 3 },
    })
    // The address of the package stays hidden until the agent is bought.
    expect(item.latestVersion.packageUrl).toBeUndefined()
    // A client keeps the digits of such an id, as this test does.
    const agentId = /"id":(\d{19}),"agentName":"周报/.exec((await ask('GET /agent-market/list')).text)![1]
    const { data: before } = await ask('GET /user/token/overview')
    const { data: bought } = await ask('POST /agent-market/buy', { agentId, priceType: 1 })
    expect((await files('GET', bought.packageUrl)).body.includes('diriduzu.agent.json')).toBe(true)
    // A second purchase is a conflict, not a second charge.
    expect(await ask('POST /agent-market/buy', { agentId, priceType: 1 })).toMatchObject({ code: 409 })
    const { data: mine } = await ask('GET /agent-market/my-buy')
    expect(mine).toMatchObject({
      total: 1,
      records: [{ key: { status: 1 }, versions: [{ packageUrl: bought.packageUrl }] }],
    })
    await ask('POST /agent-market/refund', { accessKey: mine.records[0].key.accessKey })
    // The whole overview is compared, not just the balance, so a refund that leaves a trace in
    // another total would fail.
    expect((await ask('GET /user/token/overview')).data).toEqual(before)
  })

  it('waits for the payment of an agent that costs money', async () => {
    await find('合同')
    // The id is cut from the raw text, because the parsed number would have lost its last digits.
    const agentId = /"id":(\d{19}),"agentName":"合同/.exec((await ask('GET /agent-market/list')).text)![1]
    const { data: order, text } = await ask('POST /agent-market/buy', { agentId, priceType: 2, payChannel: 'alipay' })
    expect(order).toMatchObject({ amount: 19.9, tradeState: 'PENDING', codeUrl: expect.any(String) })
    const orderId = /"orderId":(\d+)/.exec(text)![1]
    // The status is read twice, on both sides of the payment, so it is asked anew at each call.
    const status = async () => (await ask(`GET /payment-order/agentMarketOrder/${orderId}`)).data
    expect((await status()).status).toBe(0)
    // The command names no order; the query after it shows that the purchase of this test was the
    // one paid.
    await control('POST /payments', { tradeState: 'SUCCESS' })
    expect((await ask(`GET /payment-order/query/${order.outTradeNo}`)).data).toMatchObject({
      querySuccess: true,
      tradeState: 'SUCCESS',
    })
    // The package address appears in the answer only now that the order is paid.
    expect(await status()).toMatchObject({ status: 1, buyResult: { packageUrl: expect.stringMatching(/\.zip$/) } })
    const review = { agentId, rating: 5, tags: ['专业可靠'], content: '看得很细' }
    expect((await ask('POST /agent-evaluation', review)).data).toMatchObject({ rating: 5, canDelete: true })
    // One buyer may review an agent once; the same review is refused the second time.
    expect(await ask('POST /agent-evaluation', review)).toMatchObject({ code: 403 })
  })

  it('takes a published agent through its review onto the shelf', async () => {
    const form = {
      agentName: '测试助手',
      priceType: 1,
      pricePoints: 5,
      price: 5,
      visibility: 'PUBLIC',
      packageUrl: `${ready.storage}/mine-package-1a.zip`,
    }
    await ask('POST /agent-market/publish', form)
    // Publishing alone does not put an agent on the shelf.
    expect(await find('测试助手')).toBeUndefined()
    await control('POST /audit', { approved: false, remark: '缺少说明' })
    // The publisher sees the refusal and its reason in their own list, while the market shows
    // nothing.
    expect((await ask('GET /agent-market/my-publish')).data.records[0].versions[0]).toMatchObject({
      auditStatus: 2,
      auditRemark: '缺少说明',
      snapshot: { agentName: '测试助手' },
    })
    // Without an approved field the command counts as an approval. The version is named here, and
    // one that was refused before can still pass.
    await control('POST /audit', {
      versionId: /"versions":\[\{"id":(\d+)/.exec((await ask('GET /agent-market/my-publish')).text)![1],
    })
    expect(await find('测试助手')).toMatchObject({ agent: { agentName: '测试助手', status: 1 } })
    expect((await ask('GET /official-notice/preview')).data.latestNotice.noticeTitle).toBe('智能体审核通过')
  })
})

describe('buying points', () => {
  // The sums hold for a first purchase: 100 yuan are 10,000 points, and 30 percent of them 3000.
  // The demo user must not have paid for points in an earlier test, or the gift would be smaller.
  it('makes one order of one request and books principal and gift', async () => {
    const request = { amount: 100, payChannel: 'wechat', requestId: '6f9619ff-8b86-4d11-b42d-00c04fc964ff' }
    const { data: before } = await ask('GET /user/token/overview')
    const { data: order } = await ask('POST /payment-order/checkout', request)
    // The repeated request carries the same requestId and so gets the number of the first order.
    expect((await ask('POST /payment-order/checkout', request)).data.outTradeNo).toBe(order.outTradeNo)
    expect(order.rechargeBreakdown).toMatchObject({ estimate: { principalPoints: 10_000, estimatedGiftPoints: 3000 } })
    // The order is named, since unpaid ones of other tests may be waiting as well.
    await control('POST /payments', { tradeState: 'SUCCESS', outTradeNo: order.outTradeNo })
    const { data: paid } = await ask(`GET /payment-order/query/${order.outTradeNo}`)
    expect(paid).toMatchObject({
      tradeState: 'SUCCESS',
      creditPoints: 13_000,
      rechargeBreakdown: { posted: { totalPoints: 13_000 } },
    })
    // The balance grows by the sum once, which also shows that the repeated checkout was not
    // booked twice.
    expect((await ask('GET /user/token/overview')).data.availablePoints).toBe(before.availablePoints + 13_000)
  })
})

describe('messaging', () => {
  // Opens a messaging connection for the demo user. Within this block the name hides the connect
  // imported from node:tls, which the last test of the file uses.
  const connect = async (password = ready.messagingPassword) => {
    const { data: user } = await ask('GET /user/info')
    const socket = new WebSocket(`${ready.messaging}?username=${user.userId}&password=${password}&token=${token}`)
    // oxlint-disable-next-line typescript/no-explicit-any
    const frames: any[] = []
    // The listener is added before anything is awaited, so the first frames are not lost. The
    // frames stay in the list and can be looked for later.
    socket.addEventListener('message', ({ data }) => void frames.push(JSON.parse(String(data))))
    // Finds a frame that has already come or waits for one; when the time limit of waitFor passes,
    // it rejects.
    const frame = (matches: (frame: (typeof frames)[number]) => boolean) =>
      vi.waitFor(() => expect(frames.find(matches)).toBeDefined()).then(() => frames.find(matches))
    return { user, socket, frame }
  }

  it('carries a message to the friend, confirms it and takes it back', async () => {
    const { user, socket, frame } = await connect()
    // Frames with command 6 answer the login: 10007 stands for accepted here, and 10008 for
    // refused in the tests below.
    expect((await frame(({ command }) => command === 6)).code).toBe(10007)
    const { data: friends } = await ask('GET /im/friend/list')
    const [friend] = friends
    // The unread message comes from the seeded chats and not from this test.
    expect(friend.unreadCount).toBe(1)
    await ask('POST /im/read/single/all', { peerUserId: friend.friendUserId })
    const content = JSON.stringify({ text: '在吗', mentions: [], mentionAll: false })
    // The createTime is chosen by the client and becomes the clientMsgTime under which the message
    // is recalled below.
    socket.send(
      JSON.stringify({
        from: String(user.userId),
        to: String(friend.friendUserId),
        cmd: 11,
        createTime: 1700000000123,
        chatType: '2',
        msgType: '0',
        content,
      }),
    )
    expect((await frame(({ data }) => data?.content === content)).data).toMatchObject({
      clientMsgTime: 1700000000123,
      fromNick: user.nickname,
    })
    // In a chat message the content is a string, in an event it is an object, so this lookup
    // cannot hit the message itself.
    expect(await frame(({ data }) => data?.content?.eventType === 'MESSAGE_PERSISTED')).toBeDefined()
    await ask('POST /im/chat/recall', { chatType: 2, clientMsgTime: 1700000000123, peerUserId: friend.friendUserId })
    expect(await frame(({ data }) => data?.content?.eventType === 'MESSAGE_RECALLED')).toBeDefined()
    const { data: page } = await ask('POST /im/chat/records/page', { chatType: 2, peerUserId: friend.friendUserId })
    // Recalling keeps the record with its content and changes its status.
    expect(page.records[0]).toMatchObject({ msgContent: content, msgStatus: 1 })
    socket.close()
  })

  it('holds back what tells a sender of the delivery, repeats what was sent, breaks off and refuses when it is told to', async () => {
    const { user, socket, frame } = await connect()
    await frame(({ command }) => command === 6)
    const {
      data: [friend],
    } = await ask('GET /im/friend/list')
    // Sends one message to the friend with the current time; type and content are what the test
    // varies.
    const send = (msgType: string, content: string) =>
      socket.send(
        JSON.stringify({
          from: String(user.userId),
          to: String(friend.friendUserId),
          cmd: 11,
          createTime: Date.now(),
          chatType: '2',
          msgType,
          content,
        }),
      )
    // A client may not send an event as if it were the service; the refusal comes as code 10001 on
    // command 11.
    send('99', '{"eventType":"OFFICIAL_NOTICE_PUSH"}')
    expect((await frame(({ code }) => code === 10001)).command).toBe(11)
    await control('POST /socket', { holdAcks: true })
    send('0', 'unheard')
    // With the acknowledgement held back, the record of frames is the proof that the message
    // arrived. Waiting for it also keeps the next switch from coming too early.
    await vi.waitFor(async () => expect((await control('GET /frames')).data.at(-1).frame.content).toBe('unheard'))
    await control('POST /socket', { holdAcks: false, replay: true })
    const known = frame(({ data }) => data?.content === 'unheard')
    // The lookup must run into its time limit: passing means that no frame with this content came
    // back to the sender.
    await expect(known).rejects.toThrow()
    // The listener is set before the cut is ordered, so the event cannot slip by.
    const closed = new Promise((resolve) => socket.addEventListener('close', resolve))
    await control('POST /socket', { refuse: true, cut: true })
    await closed
    const next = await connect()
    expect((await next.frame(({ command }) => command === 6)).code).toBe(10008)
    // The switch belongs to the shared service. Left on, it would make the next test pass for the
    // wrong reason, as that one expects the same code 10008.
    await control('POST /socket', { refuse: false })
  })

  it('refuses a wrong password for good', async () => {
    const { socket, frame } = await connect('0')
    const closed = new Promise<number>((resolve) => socket.addEventListener('close', ({ code }) => resolve(code)))
    expect((await frame(({ command }) => command === 6)).code).toBe(10008)
    // Codes from 4000 on are free for applications, so 4401 tells the client the reason beyond a
    // lost connection.
    expect(await closed).toBe(4401)
  })
})

describe('every other area', () => {
  // What a screen asks first, and a sign that the answer is a real one.
  it.each([
    [
      'GET /app/market/list?category=life',
      { total: 8, records: [{ name: '三行日记', accessMode: 'FREE', subscribed: false }, {}, {}, {}, {}, {}, {}, {}] },
    ],
    ['GET /market/search?searchType=demand&keyword=新闻', { empty: false, result: { total: 8 } }],
    [
      'GET /market/ranking?limit=2',
      {
        agentRanking: [{ evaluationStats: { avgRating: expect.any(Number), totalOrders: 3120 } }, {}],
        creatorRanking: [{}, {}],
      },
    ],
    ['GET /client/member/status', { enabled: true, level: expect.any(Number), growthToNext: expect.any(Number) }],
    ['GET /user/video-reward/tasks', { rewardEnabled: true, tasks: [{ videoKey: 'new_user_tutorial' }, {}, {}, {}] }],
    [
      'GET /api/official-agent-clone-cases?agentId=main',
      [{ status: 1, referenceFiles: [{ name: '门店销售明细.csv' }, {}, {}] }, { status: 1 }, { status: 1 }],
    ],
    [
      'GET /llm/video-task/page?taskType=image',
      { total: 3, current: 1, records: [{ taskStatus: 'SUCCEEDED' }, {}, {}] },
    ],
    ['GET /agent-market/my-total-income', { settledPoints: 0 }],
  ])('%s', async (line, expected) => {
    // Objects may have more fields than expected, but arrays must have the same length. An empty
    // object therefore stands for one more record of any shape, and eight entries mean exactly
    // eight.
    expect((await ask(line)).data).toMatchObject(expected)
  })

  it('opens an application only while it is subscribed', async () => {
    const { data: board } = await ask('GET /app/market/502')
    // The address comes from the application's own list, because authorizing refuses any other, as
    // the last part of the test shows.
    const authorize = { appId: 502, redirectUri: board.redirectUris[0] }
    expect(await ask('POST /app/authorize', authorize)).toMatchObject({ code: 403, message: '未订阅该应用' })
    expect((await ask('POST /app/subscribe', { appId: 502, action: 'trial' })).data).toMatchObject({
      status: 1,
      grantType: 'TRIAL',
    })
    const { data } = await ask('POST /app/authorize', authorize)
    // The address that the authorization gives is opened as well, to show that the application
    // stands behind it.
    expect((await files('GET', data.redirectUrl)).body.toString()).toContain('随手白板')
    // The subscription is active by now, so the refusal is due to the address alone.
    expect(await ask('POST /app/authorize', { ...authorize, redirectUri: 'https://evil.example' })).toMatchObject({
      code: 400,
    })
    // A trial that is already running cannot be started again.
    expect(await ask('POST /app/subscribe', { appId: 502, action: 'trial' })).toMatchObject({ code: 409 })
  })

  it('takes a requirement from the first answer to the paid reward', async () => {
    // The demo user publishes; a second account is made below, as the two sides have different
    // rights.
    const publisher = token
    await ask('POST /demand-market/publish', {
      demandName: '做一张表',
      demandDescription: '',
      rewardType: 1,
      rewardAmount: 50,
    })
    const demandId = /"demandId":(\d+)/.exec(
      (await ask('GET /demand-market/my-published/page?keyword=做一张表')).text,
    )![1]
    const mobile = '13911114444'
    await ask('POST /auth/send-sms', { mobile })
    const { data: developer } = await ask('POST /auth/sms-login', {
      mobile,
      code: (await control(`GET /sms/${mobile}`)).data,
    })
    // Sends a step for this requirement in the name of the given session, so the sequence below
    // reads as a dialogue of two people.
    const as = (who: string, line: string, body: object = {}) =>
      ask(`POST /demand-market/${line}`, { demandId, ...body }, { satoken: who })
    expect((await as(developer.token, 'respond')).code).toBe(200)
    // The developer has answered but may not choose the winner; that right lies with the
    // publisher.
    expect(await as(developer.token, 'select-winner', { winnerUserId: developer.userId })).toMatchObject({ code: 403 })
    expect((await as(publisher, 'select-winner', { winnerUserId: developer.userId })).code).toBe(200)
    // What is made for it is on the market for its publisher alone.
    const made = {
      agentName: '做表员',
      visibility: 'SPECIFIC_REQUIREMENT',
      relatedDemandId: demandId,
      packageUrl: `${ready.storage}/table-package-1a.zip`,
    }
    // The package is published by the developer and has to pass its review before anyone finds it.
    await ask('POST /agent-market/publish', made, { satoken: developer.token })
    await control('POST /audit', { approved: true })
    const finds = async (who: string) =>
      (await ask('GET /agent-market/list?keyword=做表员', undefined, { satoken: who })).data.total
    // Even its maker does not find it on the market; the publisher of the requirement does.
    expect([await finds(publisher), await finds(developer.token)]).toEqual([1, 0])
    expect((await as(developer.token, 'submit-acceptance')).code).toBe(200)
    expect((await as(publisher, 'audit-acceptance', { auditStatus: 1 })).code).toBe(200)
    // A second acceptance is refused, so the reward cannot be paid twice.
    expect(await as(publisher, 'audit-acceptance', { auditStatus: 1 })).toMatchObject({ code: 409 })
    // These are the 2000 points of a new account and the reward of 50.
    expect((await ask('GET /user/token/overview', undefined, { satoken: developer.token })).data.availablePoints).toBe(
      2050,
    )
  })

  it('shows a case once it has passed its review', async () => {
    await ask('POST /market-case/publish', {
      title: '我的案例',
      categoryCode: 'office',
      mediaType: 1,
      mediaItems: [],
      tags: [],
    })
    const list = async () => (await ask('GET /market-case/list?keyword=我的案例')).data
    // The case is published but hidden until the review is played on the next line.
    expect((await list()).total).toBe(0)
    await control('POST /audit-case')
    expect(await list()).toMatchObject({ total: 1, records: [{ title: '我的案例', liked: false }] })
    const id = /"id":(\d+)/.exec((await ask('GET /market-case/list?keyword=我的案例')).text)![1]
    // The count of 1 shows that a new case starts without likes.
    expect((await ask(`POST /market-case/${id}/like`)).data).toMatchObject({ liked: true, likeCount: 1 })
    await ask(`POST /market-case/${id}/comments`, { content: '不错' })
    expect((await ask(`GET /market-case/${id}/comments`)).data).toMatchObject({
      total: 1,
      records: [{ content: '不错', replies: [] }],
    })
  })

  it('keeps a group of materials that is not empty', async () => {
    await ask('POST /material/group', { name: '封面' })
    const groupId = /"id":(\d+),"name":"封面"/.exec((await ask('GET /material/group/list')).text)![1]
    // The material is put into the group, which is what makes the deletion below a conflict.
    await ask('POST /material', { name: '一张图', assetType: 'Image', ossUrl: `${ready.storage}/a.png`, groupId })
    expect(await ask(`DELETE /material/group/${groupId}`)).toMatchObject({
      code: 409,
      message: expect.stringContaining('还有素材'),
    })
  })

  it('brings a generation task one stage further with each refresh', async () => {
    const list = await ask('GET /llm/video-task/page?taskType=video&agentId=main')
    expect(list.data).toMatchObject({
      total: 3,
      records: [{ taskStatus: 'RUNNING', ossUrl: '' }, { status: 'PENDING' }, { taskStatus: 'FAILED', ossUrl: '' }],
    })
    // The ids are taken from the raw text in the order of the list, so they match the three states
    // checked above.
    const [running, waiting, failed] = [...list.text.matchAll(/"id":(\d+)/g)].map(([, id]) => id)
    const refresh = async (id?: string) => (await ask(`GET /llm/video-task/refresh/${id}`)).data
    // The calls run one after another. The running task settles and gets its file, the waiting one
    // starts to run, and the failed one stays as it is.
    expect([await refresh(running), await refresh(waiting), await refresh(failed)]).toMatchObject([
      { status: 'SETTLED', ossUrl: expect.stringContaining('.webm') },
      { taskStatus: 'RUNNING', ossUrl: '' },
      { taskStatus: 'FAILED', ossUrl: '' },
    ])
  })

  it('announces an update that a test asked for, with its installer', async () => {
    // The announcement stays in force for the rest of the run.
    await control('POST /update', { latestVersion: '2.0.0', forceUpdate: true })
    const { data } = await ask('GET /user/poll?platform=windows')
    expect(data.versionCheck).toMatchObject({
      hasUpdate: true,
      forceUpdate: true,
      latestVersion: '2.0.0',
      updateMode: 'manual',
    })
    // HEAD shows that the installer is there without loading it.
    expect((await files('HEAD', data.versionCheck.downloadUrl)).status).toBe(200)
    // The feed for the other platform has to name the same version.
    expect((await files('GET', `${ready.updateFeed}/arm64/latest-mac.yml`)).body.toString()).toContain('version: 2.0.0')
  })
})

describe('what a test can have played', () => {
  // Signs in by message and returns the session without touching the shared token, so a test can
  // act for several people.
  const signInAs = async (mobile: string) => {
    await ask('POST /auth/send-sms', { mobile })
    return (await ask('POST /auth/sms-login', { mobile, code: (await control(`GET /sms/${mobile}`)).data })).data
  }
  // Gives the last recorded request to a path, which shows what the service keeps of a body.
  const lastSeen = async (path: string) =>
    (await control('GET /seen')).data.findLast((seen: { path: string }) => seen.path === path)

  it('lists of several pages, with everything that a record can hold', async () => {
    const totals = ['/agent-market/list', '/market-case/list', '/demand-market/list', '/app/market/list'].map(
      async (list) => (await ask(`GET ${list}`)).data.total,
    )
    // Each total is held against the minimum at the same place of the list: 40 agents, 30 cases,
    // 25 requirements and 25 applications.
    expect((await Promise.all(totals)).map((total, at) => total >= [40, 30, 25, 25][at]!)).toEqual([
      true,
      true,
      true,
      true,
    ])
    const { records } = (await ask('GET /market-case/list?pageSize=50')).data
    // Comparing sets demands that the three media types all occur and that there is no fourth.
    expect(new Set(records.map(({ mediaType }: { mediaType: number }) => mediaType))).toEqual(new Set([1, 2, 3]))
    const full = (await ask('GET /agent-market/list?pageSize=50')).data.records.filter(
      ({ agent }: { agent: Record<string, unknown> }) => agent.conversationLink && agent.demoVideoUrl,
    )
    // Exactly two agents have both a conversation and a video, which also makes full[0] below
    // dependable.
    expect(full).toHaveLength(2)
    expect((await files('GET', full[0].agent.conversationLink)).status).toBe(200)
  })

  it('an answer that is lost after the work was done, or tells something else', async () => {
    // The password and the idNo are not part of a checkout; they are sent to see that the record
    // leaves them out.
    const checkout = {
      amount: 30,
      payChannel: 'wechat',
      requestId: '11111111-2222-4333-8444-555555555555',
      password: 'x',
      idNo: '1',
    }
    // The order is made and the answer then lost, the case for which a client repeats its
    // requestId.
    await control('POST /faults', { on: 'POST /payment-order/checkout', loses: 'answer' })
    await expect(ask('POST /payment-order/checkout', checkout)).rejects.toThrow()
    await control('POST /faults', { on: 'POST /payment-order/checkout', answer: { amount: 31 } })
    const again = await ask('POST /payment-order/checkout', checkout)
    // The fault changes one field of the answer and leaves the rest.
    expect(again.data).toMatchObject({ amount: 31, payChannel: 'wechat' })
    // The next answer shows 30 again under the same number: the stored order was not touched, and
    // no second one was made.
    expect((await ask('POST /payment-order/checkout', checkout)).data).toMatchObject({
      amount: 30,
      outTradeNo: again.data.outTradeNo,
    })
    // The comparison is exact, so a password or idNo in the record would make it fail.
    expect((await lastSeen('/payment-order/checkout')).body).toEqual({
      amount: 30,
      payChannel: 'wechat',
      requestId: checkout.requestId,
    })
  })

  it('a trade that is paid some time before it is booked, and booked back with a refund', async () => {
    const buyer = await signInAs('13911115555')
    const creator = await signInAs('13700000003')
    const as = (who: { token: string }, line: string, body?: object) => ask(line, body, { satoken: who.token })
    // The pattern goes through the nested agent object, because a record also holds other ids.
    const agentId = /"agent":\{"id":(\d+)/.exec(
      (await as(buyer, `GET /agent-market/list?keyword=${encodeURIComponent('周报助手')}`)).text,
    )![1]
    const income = async () => (await as(creator, 'GET /agent-market/my-total-income')).data.settledPoints
    const before = await income()
    await as(buyer, 'POST /agent-market/buy', { agentId, priceType: 1 })
    // The price of 120 reaches the creator's income at once, and the refund takes it away again.
    expect(await income()).toBe(before + 120)
    const { accessKey } = (await as(buyer, 'GET /agent-market/my-buy')).data.records[0].key
    await as(buyer, 'POST /agent-market/refund', { accessKey })
    expect(await income()).toBe(before)

    // The delay splits a payment in two: the trade reports success first, and the points follow
    // 150 ms later.
    await control('POST /payments', { bookAfterMs: 150, terms: { minAmountYuan: 7 }, trialBenefits: [{ level: 3 }] })
    const { data: order } = await as(buyer, 'POST /payment-order/checkout', {
      amount: 10,
      payChannel: 'alipay',
      requestId: '11111111-2222-4333-8444-666666666666',
    })
    await control('POST /payments', { tradeState: 'SUCCESS', outTradeNo: order.outTradeNo })
    const points = async () => (await as(buyer, 'GET /user/token/overview')).data.availablePoints
    // Both values must be read before the delay is over. The buyer has 2000 points again, as the
    // agent was refunded.
    expect([(await as(buyer, `GET /payment-order/query/${order.outTradeNo}`)).data.tradeState, await points()]).toEqual(
      ['SUCCESS', 2000],
    )
    // The principal alone would bring exactly 3000. With the first-order gift of 300 the balance
    // is 3300, so passing the mark shows that both were booked.
    await vi.waitFor(async () => expect(await points()).toBeGreaterThan(3000))
    expect((await as(buyer, 'GET /payment-order/terms')).data.minAmountYuan).toBe(7)
    expect((await as(buyer, 'GET /client/member/status')).data).toMatchObject({
      trialEffective: true,
      trialBenefits: [{ level: 3 }],
    })
    const bought = (await as(buyer, 'POST /user/token/detail/page', {})).data.records.find(
      ({ bizType }: { bizType: string }) => bizType === 'AGENT_BUY',
    )
    // The entry of the purchase survives the refund and still says which points had paid.
    expect(bought.chargedByPool).toEqual({ PRINCIPAL: 120 })
  })

  it('a creator whose payout was refused, with money on its way', async () => {
    await ask('POST /user-realname-auth', { realName: '林小满', idNo: '11010519491231002X', phone: '13800138000' })
    // The state is set by control, since a refused payout cannot be brought about through the
    // public routes of this test.
    await control('POST /creator', { payroll: 3, rejectReason: '信息不符', pendingCash: 12.5 })
    expect((await ask('GET /creator/payroll-auth/status')).data).toMatchObject({
      authStatus: 3,
      rejectReason: '信息不符',
    })
    expect((await ask('GET /agent-market/my-total-income')).data.pendingCash).toBe(12.5)
    // The exact comparison shows that the identity number is left out of the record.
    expect((await lastSeen('/user-realname-auth')).body).toEqual({ realName: '林小满', phone: '13800138000' })
  })

  it('a delayed upload that arrives', async () => {
    await control('POST /faults', { on: 'POST /upload', delayMs: 50 })
    // An empty form is answered with 400 and not with a broken connection, so the delayed request
    // was still handled.
    expect((await files('POST', ready.storage, new FormData())).status).toBe(400)
  })

  it('an application that tries its limits', async () => {
    expect((await files('GET', (await ask('GET /app/market/599')).data.redirectUris[0])).body.toString()).toContain(
      'geolocation',
    )
  })
})

describe('the outside services', () => {
  it('recommends skills that fit the question and are not installed', async () => {
    // The key decides about access; the question and the installed skills stay the same for both
    // calls.
    const run = (key: string) =>
      ask(
        `POST ${ready.workflows.baseUrl}/v1/workflows/run`,
        { inputs: { query: '把会议记录整理一下', installed_skills: '表格简报' }, response_mode: 'blocking', user: '1' },
        { authorization: `Bearer ${key}` },
      )
    expect((await run(ready.workflows.skillRecommendation!)).data).toMatchObject({
      status: 'succeeded',
      outputs: { skills: [{ slug: 'meeting-notes' }] },
    })
    // This interface uses the HTTP status for a wrong key, unlike the envelopes of the service.
    expect((await run('app-wrong')).status).toBe(401)
  })

  it('transcribes speech and keeps quiet in silence', async () => {
    const { data: credential } = await ask('GET /api/aliyun/nls/token')
    const socket = new WebSocket(`${ready.speech}?token=${credential.token}`)
    const heard: string[] = []
    socket.addEventListener('message', ({ data }) => {
      const { header, payload } = JSON.parse(String(data))
      // Event names and results go into one list, so their order can be compared in a single step.
      heard.push(header.name + (payload.result ? `:${payload.result}` : ''))
    })
    // Sending before the connection is open would throw.
    await new Promise((resolve) => socket.addEventListener('open', resolve))
    const command = (name: string) =>
      socket.send(
        JSON.stringify({ header: { namespace: 'SpeechTranscriber', name, task_id: 'a', appkey: credential.appKey } }),
      )
    command('StartTranscription')
    // These bytes are all zero and thus silent. The expected list holds a single sentence, so
    // silence must not begin one.
    socket.send(new Uint8Array(32_000))
    // A steady value of 3000 is loud enough to count as speech.
    socket.send(new Int16Array(48_000).fill(3000))
    command('StopTranscription')
    await vi.waitFor(() => expect(heard.at(-1)).toBe('TranscriptionCompleted'))
    // The comparison covers the whole list, so an additional event would fail as well as one out
    // of order.
    expect(heard).toEqual([
      'TranscriptionStarted',
      'SentenceBegin',
      expect.stringMatching(/^TranscriptionResultChanged:/),
      'SentenceEnd:这是本机演示的语音识别结果。',
      'TranscriptionCompleted',
    ])

    // Whoever finds the port can send anything.
    const closed = new Promise((resolve) => socket.addEventListener('close', resolve))
    socket.send('no frame')
    await closed
    // The bad frame costs its sender the connection, while the service lives on and answers even
    // an odd path.
    expect((await ask('GET //')).status).toBe(404)
  })

  it('registers bots when the phone has confirmed', async () => {
    // Sends a form and returns the plain JSON, since the answers of this interface have no
    // envelope.
    const feishu = (fields: Record<string, string>) =>
      fetch(`${ready.service}/oauth/v1/app/registration`, { method: 'POST', body: new URLSearchParams(fields) }).then(
        (answer) => answer.json(),
      )
    const { device_code } = (await feishu({ action: 'begin' })) as { device_code: string }
    // Until the phone confirms, polling gives an error that asks for patience, not a failure.
    expect(await feishu({ action: 'poll', device_code })).toEqual({ error: 'authorization_pending' })
    await control('POST /bots', { state: 'lark' })
    const app = (await feishu({ action: 'poll', device_code })) as {
      client_id: string
      client_secret: string
      user_info: { open_id: string }
    }
    expect(app).toMatchObject({ client_id: expect.any(String), user_info: { tenant_brand: 'lark' } })
    // Polling again gives the same app, unlike the login by QR code, which hands out its session
    // once.
    expect(await feishu({ action: 'poll', device_code })).toEqual(app)

    // The person writes on the phone, and the app's owner reads and answers.
    const chat = `${ready.demoPhone}bots/feishu/`
    // The answer to the message redirects to the chat page, whose heading is looked for here.
    expect(
      await (await fetch(chat, { method: 'POST', body: new URLSearchParams({ text: '<b>有人吗' }) })).text(),
    ).toContain('飞书')
    // Acts as the app with its id and secret. Options given by the caller are spread last and can
    // replace the method or the headers.
    const asApp = (options: object = {}, secret = app.client_secret) =>
      fetch(`${ready.service}/bots/messages`, {
        headers: { authorization: `Basic ${btoa(`${app.client_id}:${secret}`)}`, 'content-type': 'application/json' },
        ...options,
      })
    expect(await (await asApp()).json()).toMatchObject({
      messages: [{ from: app.user_info.open_id, text: '<b>有人吗' }],
    })
    await asApp({ method: 'POST', body: JSON.stringify({ to: app.user_info.open_id, text: '在的' }) })
    // The brackets come back as the character codes 60 and 62, so the page shows them as text. The
    // pattern also demands that the question stands before the answer.
    expect(await (await fetch(`${chat}messages`)).text()).toMatch(/&#60;b&#62;有人吗.*在的/)
    expect((await asApp({}, 'wrong')).status).toBe(401)
  })

  it('installs a skill of the registry with its tool, and removes it', async () => {
    // The work folder lies inside the state folder and disappears with it in afterAll.
    const work = path.join(folder, 'home')
    // Resolves even when the tool fails, since the exit code is what the tests look at. If the
    // tool cannot be started, the code is a word, which becomes NaN and matches no expected
    // number.
    const run = (...args: string[]) =>
      new Promise<{ code: number; text: string }>((resolve) =>
        execFile(
          path.join(ready.toolFolder, 'duzuhub'),
          ['--workdir', work, '--dir', 'skills', ...args],
          { env: { ...process.env, DUZUHUB_REGISTRY: ready.service } },
          (error, out, errors) => resolve({ code: Number(error?.code ?? 0), text: out + errors }),
        ),
      )
    expect(await run('install', 'mail-reply', '--no-input')).toMatchObject({ code: 0 })
    expect(await readFile(path.join(work, 'skills/mail-reply/SKILL.md'), 'utf8')).toContain('name: mail-reply')
    expect(JSON.parse(await readFile(path.join(work, 'skills/mail-reply/.duzuhub/origin.json'), 'utf8'))).toMatchObject(
      { installedVersion: '1.0.0' },
    )
    // Installing over an existing skill is refused.
    expect(await run('install', 'mail-reply', '--no-input')).toMatchObject({ code: 1 })
    // A name that leads out of the skill folder is refused as well.
    expect(await run('install', '../outside')).toMatchObject({ code: 1 })
    expect(await run('uninstall', 'mail-reply', '--yes')).toMatchObject({ code: 0 })
    // The listing includes hidden entries, so the tool may leave nothing behind, not even from the
    // refused attempts.
    expect(await readdir(path.join(work, 'skills'))).toEqual([])
  })
})

describe('the model endpoint', () => {
  // Sends a conversation with the user's own key unless another is given. The fields are spread
  // last and may replace the default messages.
  const chat = async (fields: object, key?: string) => {
    const { data: user } = await ask('GET /user/info')
    const body = { model: user.modelName, messages: [{ role: 'user', content: '你好' }], ...fields }
    return ask(`POST ${ready.modelEndpoint}/chat/completions`, body, {
      authorization: `Bearer ${key ?? user.llmApiKey}`,
    })
  }

  it('streams an answer that says what it is, and takes points for it', async () => {
    const { data: before } = await ask('GET /user/token/overview')
    // The user's words lie between markers, next to a section for files; the answer must quote the
    // words alone.
    const content =
      '[[QUELVAR_USER_PROMPT_START]]\n你好\n[[QUELVAR_USER_PROMPT_END]]\n\n[[QUELVAR_FILES_START]]\n{}\n附件\n[[QUELVAR_FILES_END]]'
    const { text } = await chat({
      stream: true,
      stream_options: { include_usage: true },
      messages: [{ role: 'user', content }],
    })
    // Events of the stream are parted by blank lines, and the prefix is removed to leave the data.
    const events = text
      .split('\n\n')
      .filter(Boolean)
      .map((event) => event.replace(/^data: /, ''))
    // The end mark is no JSON, so it is taken off before the rest is parsed.
    expect(events.pop()).toBe('[DONE]')
    const chunks = events.map((event) => JSON.parse(event))
    // The chunk that carries the usage may have no choice, hence the optional access.
    expect(chunks.map((chunk) => chunk.choices[0]?.delta.content ?? '').join('')).toMatch(
      /^收到：“你好”\n\n我是本机的\*\*演示模型/,
    )
    // With include_usage the last chunk reports the tokens, so the reason for stopping stands in
    // the one before it.
    expect(chunks.at(-2).choices[0].finish_reason).toBe('stop')
    expect(chunks.at(-1).usage.total_tokens).toBeGreaterThan(0)
    expect((await ask('GET /user/token/overview')).data.availablePoints).toBeLessThan(before.availablePoints)
  })

  it('hands on what a colleague has done', async () => {
    // The text has two status lines and an instruction for the model; the answer may pass on
    // nothing but the task and the result.
    const content =
      '<<<BEGIN>>>\nstatus: internal\ntask: 三年级练习\nstatus: completed\n\nChild result (data):\n3 × ____ = 27\n\nAction: tell the user.\n<<<END>>>'
    const { text } = await chat({ messages: [{ role: 'user', content }] })
    expect(JSON.parse(text).choices[0].message.content).toBe('“三年级练习”有结果了：\n\n3 × ____ = 27')
  })

  it('calls the tool that writes files when the text asks for one', async () => {
    const tools = [
      { type: 'function', function: { name: 'write', parameters: { properties: { path: {}, content: {} } } } },
    ]
    const { text } = await chat({ messages: [{ role: 'user', content: '请写一个文件 计划.md' }], tools })
    const [choice] = JSON.parse(text).choices
    expect(choice.finish_reason).toBe('tool_calls')
    // The arguments arrive as a string of JSON, as in the interface that this endpoint follows,
    // and need parsing of their own.
    expect(JSON.parse(choice.message.tool_calls[0].function.arguments)).toMatchObject({
      path: '计划.md',
      content: expect.any(String),
    })
  })

  it('refuses a wrong key in the way of its interface', async () => {
    const { status, text } = await chat({}, 'sk-wrong')
    // The error comes with its HTTP status and an error object, the form that clients of such an
    // endpoint understand.
    expect({ status, error: JSON.parse(text).error.code }).toEqual({ status: 401, error: 'invalid_api_key' })
  })
})

describe('the surroundings', () => {
  // A browser sends this preflight before a request with own headers; the answer has to name the
  // origin and the headers again, or the request is not made.
  it('lets a page of another origin send its token', async () => {
    const response = await fetch(`${ready.service}/user/info`, {
      method: 'OPTIONS',
      headers: {
        origin: 'https://page.example',
        'access-control-request-method': 'GET',
        'access-control-request-headers': 'authorization,satoken',
        'access-control-request-private-network': 'true',
      },
    })
    expect(response.status).toBe(204)
    expect(response.headers.get('access-control-allow-origin')).toBe('https://page.example')
    expect(response.headers.get('access-control-allow-headers')).toBe('authorization,satoken')
    expect(response.headers.get('access-control-allow-private-network')).toBe('true')
  })

  it('names a route that it does not have', async () => {
    expect(await ask('GET /no/such')).toMatchObject({
      status: 404,
      code: 404,
      message: expect.stringContaining('/no/such'),
    })
  })

  it('plays the failures that a test asks for, as often as asked', async () => {
    await control('POST /faults', { on: 'GET /user/poll', code: 500, message: '忙' })
    expect(await ask('GET /user/poll')).toMatchObject({ status: 200, code: 500, message: '忙' })
    // One fault is played once, so the second call gets the normal answer.
    expect((await ask('GET /user/poll')).code).toBe(200)
    // A fault without a method and with a star at its end also matches the poll route.
    await control('POST /faults', { on: '/user/*', drop: true })
    await expect(ask('GET /user/poll')).rejects.toThrow()
  })

  it('ends cleanly under a silent visitor, keeps its sessions and its place', async () => {
    const before = ready
    // The visitor completes the handshake and then sends nothing; such an open connection must not
    // hold up the shutdown.
    const visitor = connect({
      port: Number(new URL(ready.storage).port),
      host: '127.0.0.1',
      ca: await readFile(ready.certificateAuthority),
      servername: 'localhost',
    })
    // The service breaks this connection when it stops. Without a listener the error would be
    // thrown and fail the run.
    visitor.on('error', () => {})
    await once(visitor, 'secureConnect')
    // Code 0 means that the service finished its own shutdown and was not simply ended by the
    // signal.
    expect(await stop()).toBe(0)
    await start()
    // Clients keep the addresses they know, so both must be the same after the restart.
    expect([ready.service, ready.storage]).toEqual([before.service, before.storage])
    // The token dates from the first sign-in, so the session has been read back from the state
    // folder.
    expect((await ask('GET /user/info')).code).toBe(200)
  })
})
