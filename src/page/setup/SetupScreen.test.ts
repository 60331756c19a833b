/*
 * Drives the setup screen against a stubbed host and a stubbed service, and checks which host
 * members are asked in which order, what the screen tells and where the router is sent. A test
 * calls host() first, because the screen talks to the global launcher once it is mounted, and then
 * open(), which signs in and mounts. Fake timers let the waits of setup pass at once and pin their
 * limits to the millisecond. The variables poll, userInfo and screen are shared by the tests, and
 * the hooks set the first two anew each time. The last tests call the progress, merge and runtime
 * helpers directly.
 */
import { flushPromises, mount } from '@vue/test-utils'
import { createPinia, setActivePinia } from 'pinia'
import { afterEach, beforeAll, beforeEach, describe, expect, it, vi } from 'vitest'
import Iconfont from '../look/Iconfont.vue'
import { toast } from '../look/toast.ts'
import { request } from '../service/request.ts'
import { router } from '../app/router.ts'
import { DASHBOARD_ENTRY_KEY } from '../session/dashboardEntry.ts'
import { useUserStore } from '../session/user.ts'
import { buildMergedUserPayloadFromServer } from './accountSync.ts'
import { useLauncherStore } from '../launcher/launcherStore.ts'
import SetupScreen from './SetupScreen.vue'
import {
  createWizardState,
  hasBootstrapRuntime,
  localizeRuntimeMessage,
  nodeOk,
  resolveSetupProgress,
} from './wizard.ts'
import type { StepResult } from './wizard.ts'

/**
 * With this status nothing is left to install or initialize. Tests spread it and spoil one field
 * to reach a single branch.
 */
const READY = {
  node: { major: 24, minor: 1 },
  diriduzuVersionSatisfied: true,
  diriduzuHomeExists: true,
  initialized: true,
  runtimeModelCoreReady: true,
}
/**
 * The context window of 0 is deliberate input: chooseModel treats it as left open and turns to the
 * account's own value, while 900 is taken over.
 */
const MODEL = { id: 'm1', input: ['text', 'image'], contextWindow: 0, maxTokens: 900 }

let screen: ReturnType<typeof mountScreen> | undefined
/**
 * Both are looked up when a request is made, so a test can exchange them before opening the screen
 * or halfway through.
 */
let poll: () => unknown = () => ({ code: 200, data: {} })
let userInfo: () => unknown = () => ({ code: 500 })
/**
 * Navigation is recorded but does not take place. The calls are cleared after each test, while the
 * stubbed results stay in force.
 */
const push = vi.spyOn(router, 'push').mockResolvedValue()
const replace = vi.spyOn(router, 'replace').mockResolvedValue()

// They load on demand, which on a busy machine takes longer than a test waits.
beforeAll(
  () => Promise.all([import('../launcher/CommandDialog.vue'), import('../updates/ForceUpdateDialog.vue')]),
  30_000,
)
beforeEach(() => {
  // This has to come before mounting, so that every timer of the screen runs on the fake clock.
  vi.useFakeTimers()
  sessionStorage.clear()
  setActivePinia(createPinia())
  for (const kind of ['success', 'warning', 'error'] as const) vi.spyOn(toast, kind).mockReturnValue()
  // Every path other than /user/poll is answered by userInfo.
  vi.spyOn(request, 'get').mockImplementation(async (path) => (path === '/user/poll' ? poll() : userInfo()))
  poll = () => ({ code: 200, data: {} })
  userInfo = () => ({ code: 500 })
})
// The screen is taken down while the fake clock is still in place; the real timers come back last.
afterEach(() => {
  screen?.unmount()
  vi.clearAllMocks()
  vi.useRealTimers()
})

/** The host as a list of what it was asked, in order. */
function host(answers: Record<string, unknown> = {}, status: object = READY) {
  // The list keeps growing after host() has returned it, so a test can read it again after later
  // steps.
  const asked: string[] = []
  const answer = (name: string, usual: unknown) =>
    vi.fn(async (..._args: unknown[]) => {
      // Noted before the answer is worked out, so a request that hangs or fails is in the list
      // too.
      asked.push(name)
      // Looked up at each call, so changing the answers object later changes what the host says
      // next. A function is called for a fresh answer, and an Error is thrown as a rejected
      // request.
      const value = name in answers ? answers[name] : usual
      const given = typeof value === 'function' ? value() : value
      if (given instanceof Error) throw given
      return given
    })
  const members = Object.fromEntries(
    Object.entries({
      probeSetupStatus: status,
      legacyQuelvarHomeMigrationStatus: { success: true, required: false },
      migrateLegacyQuelvarHome: { success: true },
      installNode: { success: true, method: 'existing' },
      installDiriDuzu: { success: true },
      syncRuntimeAuth: { success: true },
      syncClientConfigModels: { success: true, models: [MODEL] },
      syncRecommendedSkills: { success: true },
      cleanupLegacyDiriDuzuAgentsOnce: { success: true, skipped: true },
      onboard: { success: true },
      syncDiriDuzuConfig: { success: true },
      start: { success: true, url: 'http://console/', serviceAccessible: true },
      checkService: { accessible: false },
      diriDuzuExec: { success: true },
    }).map(([name, usual]) => [name, answer(name, usual)]),
  )
  vi.stubGlobal('launcher', {
    buildValues: { llmApiBaseUrl: 'https://llm.test', version: '1.7.8' },
    // Stands outside the recorded members, so asking for the platform does not show up in the
    // list.
    getPlatform: async () => answers.platform ?? 'linux',
    ...members,
  })
  return { asked, members }
}

/**
 * Attached to the document because the dialogs and the command field are looked up there and not
 * inside the wrapper.
 */
const mountScreen = () =>
  mount(SetupScreen, { global: { plugins: [router], components: { Iconfont } }, attachTo: document.body })
/**
 * Given fields replace the default ones as a whole: open({ llmApiKey: '' }) also leaves the model
 * name unset.
 */
async function open(fields: object = { llmApiKey: 'key', llmModelName: 'old' }) {
  useUserStore().$patch({ token: 't', ...fields })
  screen = mountScreen()
  await vi.advanceTimersByTimeAsync(0)
  await flushPromises()
  return screen
}
/**
 * The text of all help cards together; it is empty when setup has nothing to complain about.
 */
const slip = () =>
  screen!
    .findAll('.help')
    .map((card) => card.text())
    .join()
/**
 * The label must match exactly. Without such a button the click throws, which fails the test.
 */
const press = async (label: string) => {
  await screen!
    .findAll('.help button')
    .find((button) => button.text() === label)!
    .trigger('click')
  await flushPromises()
}
const progress = () => Number(screen!.find('[role=progressbar]').attributes('aria-valuenow'))

describe('from a signed-in user to the workbench', () => {
  // The last probe comes from syncAccount, which looks once more after writing the configuration
  // and would ask for onboard if the gateway still lacked something.
  it('nothing is installed where all is ready, and the skills wait', async () => {
    const { asked, members } = host()
    await open()
    expect(asked).toEqual([
      'legacyQuelvarHomeMigrationStatus',
      'probeSetupStatus',
      'probeSetupStatus',
      'syncRuntimeAuth',
      'syncClientConfigModels',
      'syncDiriDuzuConfig',
      'probeSetupStatus',
      'start',
    ])
    // The id m1 goes before the stored name "old". The context window is undefined because both
    // the model and the account have 0.
    expect(members.syncDiriDuzuConfig).toHaveBeenCalledWith({
      apiKey: 'key',
      apiBaseUrl: 'https://llm.test',
      modelName: 'm1',
      modelInput: ['text', 'image'],
      contextWindow: undefined,
      maxTokens: 900,
      allowRuntimeMismatchSync: true,
    })
    // The limit of 900 is in the store only until the host has answered. That answer names no
    // limits here, so the defaults take over for both numbers.
    expect(useUserStore().$state).toMatchObject({ llmModelName: 'm1', llmContextWindow: 200_000, llmMaxTokens: 50_000 })
    expect(screen!.text()).toContain('quelvar正在启动中')
    expect([push.mock.calls, sessionStorage.getItem(DASHBOARD_ENTRY_KEY), useLauncherStore().dashboardUrl]).toEqual([
      [['/dashboard/chat']],
      '1',
      'http://console/',
    ])
    // On a client that is set up, the skills are follow-up work, started 4000 ms after the account
    // has been synced.
    await vi.advanceTimersByTimeAsync(4000)
    expect(asked.at(-1)).toBe('syncRecommendedSkills')
  })

  // An answer with source "cache" makes syncAccount ask again later with force. The model is
  // aligned a second time only because the first id changes from m1 to m2.
  it('a stored catalogue serves at once; only a newer one with another first model is worked in afterwards', async () => {
    const answers: Record<string, unknown> = {
      syncClientConfigModels: { success: true, source: 'cache', models: [MODEL] },
    }
    const { members } = host(answers)
    await open()
    expect(push).toHaveBeenCalledOnce()
    // Exchanged after the first round is through, so only the forced request gets this answer.
    answers.syncClientConfigModels = { success: true, source: 'remote', models: [{ ...MODEL, id: 'm2' }] }
    await vi.advanceTimersByTimeAsync(4000)
    expect(
      members.syncDiriDuzuConfig!.mock.calls.map(([settings]) => (settings as { modelName: string }).modelName),
    ).toEqual(['m1', 'm2'])
  })

  it('a service that hangs holds back an installed client for three seconds only', async () => {
    // A placeholder until poll is called and hands over the resolve function of its promise.
    let answer = (_news: unknown): void => undefined
    poll = () =>
      new Promise((resolve) => {
        answer = resolve
      })
    host()
    await open()
    // One millisecond short of the limit nothing has moved; the next one lets setup go on.
    await vi.advanceTimersByTimeAsync(2999)
    expect(push).not.toHaveBeenCalled()
    await vi.advanceTimersByTimeAsync(1)
    expect(push).toHaveBeenCalledOnce()
    // An answer that comes too late is still worked in: the forced update reaches the store after
    // the screen has moved on.
    answer({ code: 200, data: { versionCheck: { forceUpdate: true } } })
    await flushPromises()
    expect(useUserStore().versionCheck.forceUpdate).toBe(true)
  })

  // The failing skills show that their error is logged and does not stop a first run.
  it('an empty home gets its runtime, its skills and its first configuration', async () => {
    const { asked } = host(
      { installNode: { success: true, method: 'direct' }, syncRecommendedSkills: new Error('offline') },
      { node: { major: 22 } },
    )
    // Two probes still report 22.15, which nodeOk refuses, and the later ones 22.16, which it
    // accepts, so setup has to wait for the new runtime. The replacement is a plain function, so
    // these probes are missing from the list below.
    const steps = [{ node: { major: 22, minor: 15 } }, { node: { major: 22, minor: 15 } }]
    ;(globalThis as unknown as { launcher: { probeSetupStatus: unknown } }).launcher.probeSetupStatus = async () =>
      steps.shift() ?? { node: { major: 22, minor: 16 } }
    await open()
    expect(push).not.toHaveBeenCalled()
    await vi.advanceTimersByTimeAsync(6000)
    // On a first run the skills and the catalogue are requested together, skills first, and both
    // are waited for. The cleanup runs because the status does not say initialized, and onboard
    // comes before the configuration is written.
    expect(asked.slice(1)).toEqual([
      'installNode',
      'installDiriDuzu',
      'syncRuntimeAuth',
      'syncRecommendedSkills',
      'syncClientConfigModels',
      'cleanupLegacyDiriDuzuAgentsOnce',
      'onboard',
      'syncDiriDuzuConfig',
      'start',
    ])
    expect(push).toHaveBeenCalledOnce()
  })

  it('on Windows the deployed runtime is waited for', async () => {
    // Read anew by each probe, so assigning READY later plays the part of a deployment that has
    // finished.
    let status: object = { diriduzuVersionSatisfied: false, initialized: true, runtimeModelCoreReady: true }
    const { asked } = host({ platform: 'win32', probeSetupStatus: () => status })
    await open()
    // A successful answer from the installer is not enough here: setup stays where it is until a
    // probe reports the runtime.
    expect(asked.slice(1)).toEqual(['probeSetupStatus', 'installDiriDuzu'])
    await vi.advanceTimersByTimeAsync(5000)
    status = READY
    expect(push).not.toHaveBeenCalled()
    await vi.advanceTimersByTimeAsync(5000)
    expect(push).toHaveBeenCalledOnce()
  })

  // The numbers fit one check at once and one after each pause: 17 pauses of 1000 ms give 18
  // checks, and 11 pauses of 750 ms give 12.
  it.each([
    ['darwin', 17_000, 18],
    ['linux', 8250, 12],
  ])('on %s the console has %i ms to answer', async (platform, time, checks) => {
    // The start succeeds but the service is not reachable, and checkService keeps saying so, which
    // uses up the whole time.
    const { members } = host({ platform, start: { success: true, url: 'u', serviceAccessible: false } })
    await open()
    await vi.advanceTimersByTimeAsync(time - 1)
    expect(slip()).toBe('')
    await vi.advanceTimersByTimeAsync(1)
    expect(members.checkService).toHaveBeenCalledTimes(checks)
    expect(slip()).toContain('DiriDuzu 网关未真正启动成功，请检查日志后重试')
    expect(progress()).toBe(74)
  })
})

describe('what stops setup', () => {
  it('a forced update: nothing else runs', async () => {
    poll = () => ({ code: 200, data: { versionCheck: { forceUpdate: true, latestVersion: '9' } } })
    const { asked } = host()
    await open()
    // Not even the migration status is asked for, so the version check has to be settled before
    // the first request to the host.
    expect(asked).toEqual([])
    // The dialog is loaded on demand, so it may appear a little later.
    await vi.waitFor(() => expect(document.querySelector('.el-dialog')?.textContent).toContain('发现重要更新'))
    // Without the close button in its header the dialog offers no such way past the update.
    expect(document.querySelector('.el-dialog__headerbtn')).toBeNull()
  })

  // Each row breaks another stage: the migration, the writing of the key, and the second probe
  // after a good first one.
  it.each([
    [
      'a failed migration',
      { legacyQuelvarHomeMigrationStatus: { required: true }, migrateLegacyQuelvarHome: { success: false } },
      '旧版数据迁移失败',
    ],
    ['a refused key', { syncRuntimeAuth: { success: false } }, '写入 quelvar.json 失败'],
    ['a lost probe', { probeSetupStatus: [READY, new Error('桥接已断开')] }, '桥接已断开'],
  ])('%s is told, and the text stays', async (_case, answers, text) => {
    // The probe row holds a list, which is handed out one entry per call; the other rows go to the
    // host as they are.
    const queue = 'probeSetupStatus' in answers ? answers.probeSetupStatus : undefined
    const { asked } = host({ ...answers, ...(queue && { probeSetupStatus: () => queue.shift() }) })
    await open()
    expect(slip()).toContain(text)
    expect(asked).not.toContain('start')
  })

  // The probe goes on reporting an unsatisfied version, so it is the successful repeat of the
  // install that leads on.
  it('a runtime that cannot be prepared shows its card, and the card leads on', async () => {
    const answers: Record<string, unknown> = { installDiriDuzu: { success: false } }
    host(answers, { ...READY, diriduzuVersionSatisfied: false })
    await open()
    expect(screen!.text()).toContain('应用准备失败')
    answers.installDiriDuzu = { success: true }
    await press('重新执行应用准备')
    expect(screen!.text()).not.toContain('应用准备失败')
    expect(push).toHaveBeenCalledOnce()
  })

  // The label of the button is made from freePort, and pressing it asks for another start with
  // that port.
  it('a taken port is told by its holder, and the gateway can go to a free one', async () => {
    const answers: Record<string, unknown> = {
      start: {
        success: false,
        error: '端口 18789 正被 node（进程 7）占用',
        portConflict: { port: 18789, program: 'node（进程 7）', freePort: 18790 },
      },
    }
    const { members } = host(answers)
    await open()
    expect(slip()).toContain('node（进程 7）')
    expect(screen!.find('h1').text()).toBe('quelvar还没有启动')
    answers.start = { success: true, url: 'u', serviceAccessible: true }
    await press('改用端口 18790')
    expect(members.start).toHaveBeenLastCalledWith({ reason: 'setup-run-step4', port: 18790 })
    expect([slip(), push.mock.calls.length]).toEqual(['', 1])
  })

  // The empty status names no node at all. The card for the missing runtime and the text of the
  // failed request have to show side by side.
  it('a missing script runtime shows its card, also when the request itself fails', async () => {
    host({ installNode: new Error('桥接已断开') }, {})
    await open()
    expect(screen!.text()).toContain('未检测到基础运行组件')
    expect(slip()).toContain('桥接已断开')
  })

  // In the first row syncAccount hands over the token alone and returns "unchanged". In the second
  // it returns before its own syncRuntimeAuth, so the one listed there belongs to the way out.
  it.each([
    ['goes on where the gateway is configured', READY, ['syncRuntimeAuth', 'start'], []],
    [
      'leads back to the login where it is not',
      { ...READY, initialized: false },
      ['syncRuntimeAuth'],
      [[{ name: 'Login', query: { reason: 'missing-llm-api-key' } }]],
    ],
  ])('an account without a model key %s', async (_case, status, requests, ways) => {
    const { asked } = host({}, status)
    userInfo = () => ({ code: 200, data: { llmApiKey: '' } })
    await open({ llmApiKey: '' })
    // Probes and migration checks are filtered out by the ending of their names, which leaves the
    // requests that change something.
    expect(asked.filter((name) => !name.endsWith('Status'))).toEqual(requests)
    expect([replace.mock.calls, useUserStore().isLoggedIn]).toEqual([ways, ways.length === 0])
  })

  // A first run waits for the service and passes its error on. Taking the failure for "no key"
  // would sign the user out because of a busy server.
  it('a service that cannot be asked for the key says nothing about it: the user stays signed in and tries again', async () => {
    const { asked } = host({}, { ...READY, initialized: false })
    userInfo = () => ({ code: 500, message: '服务繁忙' })
    await open({ llmApiKey: '' })
    expect([slip(), replace.mock.calls, useUserStore().isLoggedIn]).toEqual([
      expect.stringContaining('服务繁忙'),
      [],
      true,
    ])
    userInfo = () => ({ code: 200, data: { llmApiKey: 'key', llmModelName: 'm' } })
    await press('重新同步')
    expect([slip(), asked.at(-1)]).toEqual(['', 'start'])
  })

  it('an account that cannot be set up can be left for another one', async () => {
    host({ syncDiriDuzuConfig: { success: false, error: '配置无法写入' } })
    await open()
    await press('重新登录')
    // Leaving by choice gives the login no reason in its query, unlike the redirect for a missing
    // key.
    expect([replace.mock.calls, useUserStore().isLoggedIn]).toEqual([[[{ name: 'Login', query: {} }]], false])
  })

  // The answer arrives when another user is signed in. The token is no longer the one holdSession
  // remembered, so the step ends with SessionLeft: no model is written, no configuration follows
  // and no card appears.
  it('the end of the session: what its last step still waits for is written for nobody', async () => {
    let finish = (_answer: unknown): void => undefined
    const { asked } = host({
      syncClientConfigModels: () =>
        new Promise((resolve) => {
          finish = resolve
        }),
    })
    await open()
    expect(asked.at(-1)).toBe('syncClientConfigModels')
    useUserStore().clearSession()
    useUserStore().$patch({ token: 'other', llmApiKey: 'other key', llmModelName: 'other model' })
    finish({ success: true, models: [MODEL] })
    // Long enough to cover the 4000 ms of a follow-up, had one been set.
    await vi.advanceTimersByTimeAsync(10_000)
    expect([asked.at(-1), useUserStore().llmModelName, slip()]).toEqual(['syncRuntimeAuth', 'other model', ''])
  })

  // A start that succeeds after the screen is gone must neither navigate nor leave the mark for
  // entering the dashboard.
  it('leaving the screen', async () => {
    let finish = (_answer: unknown): void => undefined
    const { asked } = host({
      start: () =>
        new Promise((resolve) => {
          finish = resolve
        }),
    })
    await open()
    expect(asked.at(-1)).toBe('start')
    screen!.unmount()
    // Keeps afterEach from unmounting the same wrapper a second time.
    screen = undefined
    finish({ success: true, url: 'u', serviceAccessible: true })
    await flushPromises()
    expect([push.mock.calls, sessionStorage.getItem(DASHBOARD_ENTRY_KEY)]).toEqual([[], null])
  })
})

// The token is set after the server's fields are spread, so an empty one cannot replace the
// present one. Other fields have no such guard: a null nickname goes through as it is.
it.each([null, '', undefined])('a user record with token %o signs nobody out', (token) => {
  useUserStore().$patch({ token: 'mine', nickname: '小满', llmApiKey: 'old' })
  expect(buildMergedUserPayloadFromServer({ token, llmApiKey: 'new', nickname: null })).toMatchObject({
    token: 'mine',
    llmApiKey: 'new',
    nickname: null,
  })
})

it('the command entry shows after ten quick clicks, and runs what is typed', async () => {
  const { members } = host({
    // A probe that does not answer holds the screen in setup for the length of the test.
    probeSetupStatus: () => new Promise(() => undefined),
    diriDuzuExec: { success: false, stdout: 'checked\n', error: '1 problem' },
  })
  await open()
  const click = async (times: number) => {
    for (let at = 0; at < times; at++) await screen!.find('main img').trigger('click')
  }
  // Nine clicks, a pause of 2200 ms and one more make ten but do not count as quick. The count
  // starts anew with that last click, so nine further ones complete it.
  await click(9)
  await vi.advanceTimersByTimeAsync(2200)
  await click(1)
  expect(screen!.find('.command').exists()).toBe(false)
  await click(9)
  await screen!.find('.command').trigger('click')
  await vi.waitFor(() => expect(document.querySelector('textarea')).not.toBeNull())
  const field = document.querySelector('textarea')!
  field.value = ' doctor '
  field.dispatchEvent(new Event('input'))
  await flushPromises()
  const press = (init: KeyboardEventInit) =>
    field.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', bubbles: true, ...init }))
  // Enter with Shift is left to the text field; Enter alone runs the command, with the blanks
  // around it removed.
  press({ shiftKey: true })
  expect(members.diriDuzuExec).not.toHaveBeenCalled()
  press({})
  await flushPromises()
  expect(members.diriDuzuExec).toHaveBeenCalledWith('doctor')
  // Output and error are both shown although the command failed, with a single line break between
  // them.
  expect(document.querySelector('.el-dialog pre')?.textContent).toBe('checked\n1 problem')
})

// The install percentage is 50 in every row, so the rows differ by mode and steps alone. A running
// step adds a part of its share: full setup stands at 10 before the first step and at 96 while the
// fifth still runs.
it.each([
  ['full', [null, null, null, null, null], 10],
  ['full', ['success', 'running', null, null, null], 26],
  ['full', ['success', 'success', 'running', null, null], 50],
  ['full', ['success', 'success', 'success', 'running', null], 80],
  ['full', ['success', 'success', 'success', 'success', 'running'], 96],
  ['launch-only', ['success', 'success', 'running', null, null], 52],
  ['launch-only', ['success', 'success', 'success', 'success', 'running'], 90],
  ['launch-only', ['success', 'success', 'success', 'success', 'success'], 100],
] as const)('%s with %o shows %i %%', (setupUiMode, steps, percent) => {
  expect(
    resolveSetupProgress({
      ...createWizardState(),
      setupUiMode,
      installProgressPercent: 50,
      stepResults: [...steps] as StepResult[],
    }),
  ).toBe(percent)
})

// The version 23.0 passes despite its lower minor number, so the minor counts only within major
// 22; a missing version is refused.
it('knows a sufficient script runtime and localizes what the host reports', () => {
  expect([{ major: 22, minor: 15 }, { major: 22, minor: 16 }, { major: 23, minor: 0 }, null].map(nodeOk)).toEqual([
    false,
    true,
    true,
    false,
  ])
  // With true as second argument a sufficient node is not enough by itself; with false it is.
  expect([
    hasBootstrapRuntime(READY, true),
    hasBootstrapRuntime({ node: READY.node }, true),
    hasBootstrapRuntime({ node: READY.node }, false),
  ]).toEqual([true, false, true])
  // A known message is replaced together with its detail, a blank one gets a general text, and
  // whatever is not recognised stays as it came.
  expect(['connect failed: timeout', 'ETIMEDOUT', ' ', '磁盘已满'].map((text) => localizeRuntimeMessage(text))).toEqual(
    ['连接失败', 'ETIMEDOUT', '操作失败', '磁盘已满'],
  )
})
