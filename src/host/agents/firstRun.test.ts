/*
 * Runs the first-run setup and the installation of ready-made agents through agentHandlers, on
 * real files in a client home that the fixture makes and releases around each test. Results are
 * read back from workspaces, configuration and status. One test kills the setup at successive
 * moves and lets the next start finish it; another brings up a scripted gateway for a deletion.
 * The preset packages are packed beforehand, and some tests overwrite one of them to get a foreign
 * or broken package.
 */
import { spawnSync } from 'node:child_process'
import fs from 'node:fs'
import path from 'node:path'
import { afterEach, beforeEach, describe, expect, it } from 'vitest'
import type { MainAgentInitProgress } from '#bridge/agents.ts'
import type { AskingPage } from '#bridge/table.ts'
import { OFFICIAL_PRESET_AGENTS } from '#shared/officialAgents.ts'
import { packPresetAgents } from '../../../scripts/packPresetAgents.ts'
import { createGatewayClientFixture, startScriptedGateway } from '../../../test/gatewayClientFixture.ts'
import { doAndDie } from '../../../test/killedHost.ts'
import { updateRuntimeConfig } from '../config/runtimeConfig.ts'
import type { JsonRecord } from '../config/values.ts'
import { createZip } from '../core/archive.ts'
import { clientPaths } from '../core/clientHome.ts'
import { machine } from '../core/machine.ts'
import { agentHandlers } from './handlers.ts'
import { normalizeMainAgentInitializationPresetList } from './mainAgentInit.ts'
import { invalidateAgentListCache } from './registry.ts'
import { readWorkspaceQuelvarConfig } from '../config/workspaceConfig.ts'

let client: ReturnType<typeof createGatewayClientFixture>
beforeEach(async () => {
  // The cache lives longer than a test and could still tell of the home of the one before.
  invalidateAgentListCache()
  client = createGatewayClientFixture({ now: Date.now })
  client.setGateway({ port: 1 }) // Nothing listens there: the configuration alone tells of the agents.
  // Packed anew each time, because some tests put another file in the place of a package.
  await packPresetAgents(path.join(machine().workDir, 'resources'))
})
afterEach(() => client.release())

const workspaceOf = (id: string) => path.join(clientPaths().WORKSPACES_DIR, id)
const readIn = (workspace: string, ...file: string[]) => fs.readFileSync(path.join(workspace, ...file), 'utf8')
/**
 * Compares the last character of the id, so it works for numbers of one digit. The result keeps
 * the order of OFFICIAL_PRESET_AGENTS, not that of the arguments.
 */
const presets = (...numbers: number[]) =>
  OFFICIAL_PRESET_AGENTS.filter(({ agentId }) => numbers.includes(Number(agentId.at(-1))))

/**
 * A page that stays open and writes down each progress message with its channel.
 */
function openPage() {
  const events: Array<[string, MainAgentInitProgress]> = []
  const page: AskingPage = {
    id: 1,
    isGone: () => false,
    onGone: () => () => {},
    send: (channel, progress) => events.push([channel, progress as MainAgentInitProgress]),
  }
  return { page, events }
}

describe('the first run', () => {
  it('names the main agent, brings its colleagues in order, and is not shown again', async () => {
    expect(await agentHandlers.mainAgentInitStatus()).toMatchObject({
      success: true,
      eligible: true,
      shouldShow: true,
      reason: 'eligible',
      inited: false,
    })
    const main = clientPaths().DEFAULT_MAIN_WORKSPACE
    // A leftover skills folder, planted so that its absence can be checked after the setup.
    fs.mkdirSync(path.join(main, 'skills', 'old'), { recursive: true })
    const { page, events } = openPage()
    const answer = await agentHandlers.mainAgentInitComplete(page, { nickname: '小满', presetAgents: presets(1, 2, 3) })
    expect(answer).toMatchObject({
      success: true,
      inited: true,
      nickname: '小满',
      warning: '',
      importedAgentName: '全能助手·quel',
    })
    // The rows hold phase, current and message; channel and the total of 3 are added to each. The
    // main agent is step 0 and isn't counted in the total, and the closing message repeats 3.
    // Official-preset-1 is 创作内容·知言 and comes second, as in the official list.
    expect(
      events.map(([channel, { phase, current, total, message }]) => [channel, phase, current, total, message]),
    ).toEqual(
      [
        ['main', 0, '全能助手·quel正在入职中'],
        ['preset', 1, '深度研究·问渠正在入职中'],
        ['preset', 2, '创作内容·知言正在入职中'],
        ['preset', 3, '智能投资·衡之正在入职中'],
        ['completed', 3, '全能助手·quel与官方助手已准备完成'],
      ].map(([phase, current, message]) => ['launcher:main-agent-init-progress', phase, current, 3, message]),
    )
    expect(answer.agents!.map(({ id }) => id).sort()).toEqual([
      'main',
      'official-preset-1',
      'official-preset-2',
      'official-preset-3',
    ])
    expect(readIn(main, 'USER.md')).toContain('- **What to call them:** 小满')
    expect(fs.existsSync(path.join(main, 'skills'))).toBe(false)
    // An object with a length matches a list of that length, whatever stands in it.
    expect(readWorkspaceQuelvarConfig(main)).toMatchObject({
      inited: true,
      newSessionProfileSummary: { questions: { length: 3 } },
    })
    expect(await agentHandlers.mainAgentInitStatus()).toMatchObject({ shouldShow: false, reason: 'already-inited' })

    // A repeated request succeeds without a second copy of preset 1: the four agents are the main
    // one and the three from before.
    const again = await agentHandlers.mainAgentInitComplete(page, { nickname: '小满', presetAgents: presets(1) })
    expect(again).toMatchObject({ success: true, agents: { length: 4 } })
  })

  it('touches nothing before the request is complete, and leaves a named agent alone', async () => {
    const { page, events } = openPage()
    expect(await agentHandlers.mainAgentInitComplete(page, { nickname: ' ', presetAgents: presets(1) })).toMatchObject({
      success: false,
      error: '请先填写用户昵称',
    })
    // The filled list under the name "presets" doesn't stand in for the empty presetAgents.
    expect(
      await agentHandlers.mainAgentInitComplete(page, { nickname: 'N', presetAgents: [], presets: presets(1) }),
    ).toMatchObject({ error: '缺少官方预置智能体列表' })
    // No progress message means that neither request got as far as the first step.
    expect(events).toEqual([])
    // A name in the configuration is enough to keep the first run from showing, without any setup
    // having taken place.
    updateRuntimeConfig((config) => {
      ;(((config.agents as JsonRecord).list as JsonRecord[])[0]!.identity as JsonRecord).name = 'Ada'
    })
    expect(await agentHandlers.mainAgentInitStatus()).toMatchObject({ shouldShow: false, reason: 'main-agent-named' })
  })

  it('is finished at the next start, whatever moment it was killed at', async () => {
    const { page } = openPage()
    const request = { nickname: '小满', presetAgents: presets(1) }
    const { DEFAULT_MAIN_WORKSPACE: main, WORKSPACES_DIR, AGENTS_DIR } = clientPaths()
    // The state before the first attempt, written back after each round so that every kill meets
    // the same beginning.
    const config = client.readConfig()
    const nextStarts = new Set<string>()
    // Every fourth move takes in a named agent without its memory, a half made workspace, and a whole one without its entry.
    for (
      let move = 1;
      await doAndDie(
        { module: 'agents/mainAgentInit.ts', call: 'finalizeDefaultMainAgentInitialization', args: [request] },
        move,
      );
      move += 4
    ) {
      // The cached list may be older than what the killed run left behind.
      invalidateAgentListCache()
      const { shouldShow, missingPresetAgents } = await agentHandlers.mainAgentInitStatus()
      // If nothing were missing after a kill, this would add an empty text, and the comparison
      // after the loop would fail.
      nextStarts.add(shouldShow ? 'first run' : missingPresetAgents.join())
      expect(
        await (shouldShow
          ? agentHandlers.mainAgentInitComplete(page, request)
          : agentHandlers.agentsInstallPreset({ ...presets(1)[0]!, allowExisting: true })),
      ).toMatchObject({ success: true, warning: '' })
      expect(await agentHandlers.mainAgentInitStatus()).toMatchObject({ inited: true, missingPresetAgents: [] })
      expect(readIn(main, 'USER.md')).toContain('小满')
      expect(client.readConfig().agents.list).toMatchObject([
        { id: 'main', name: '全能助手·quel' },
        { id: 'official-preset-1', name: '创作内容·知言' },
      ])
      // A half made workspace may not stay beside the finished one.
      expect(fs.readdirSync(WORKSPACES_DIR)).toEqual(['official-preset-1'])
      // Without the force option rmSync throws for a missing folder, so this also shows that all
      // three exist after recovery.
      for (const folder of [main, WORKSPACES_DIR, AGENTS_DIR]) fs.rmSync(folder, { recursive: true })
      client.writeConfig(config)
    }
    // A set keeps the order of insertion: early kills lead back to the first run, later ones leave
    // just the preset to be installed.
    expect([...nextStarts]).toEqual(['first run', 'official-preset-1'])
  }, 60_000)

  it('remembers who could not come, until they are there or nobody wants them', async () => {
    fs.writeFileSync(path.join(machine().workDir, 'resources', 'presetAgents', 'investment-assistant.zip'), 'no zip')
    const listMissing = async () => (await agentHandlers.mainAgentInitStatus()).missingPresetAgents
    expect(
      await agentHandlers.mainAgentInitComplete(openPage().page, {
        nickname: '小满',
        presetAgents: presets(1, 3, 4, 5),
      }),
    ).toMatchObject({ success: false })
    // The answer was a failure, yet the setup counts as done; what is still missing is listed
    // separately instead of showing the first run again.
    expect(await agentHandlers.mainAgentInitStatus()).toMatchObject({ shouldShow: false, inited: true })
    // The package of 3 alone is broken, but 4 and 5 are missing as well, since the run doesn't go
    // on after a failure.
    expect(await listMissing()).toEqual(['official-preset-3', 'official-preset-4', 'official-preset-5'])
    // The user asks for one at the same moment as the client.
    const both = [{}, { allowExisting: true }].map((how) =>
      agentHandlers.agentsInstallPreset({ ...presets(4)[0]!, ...how }),
    )
    // Both calls start before either is awaited. A plain request for an agent that is already
    // there is refused, as a test further down shows, so this holds that overlapping requests
    // don't make each other fail.
    expect(await Promise.all(both)).toMatchObject([{ success: true }, { success: true }])
    const gateway = await startScriptedGateway(
      ({ method }) => ({ 'cron.list': { jobs: [] }, 'agents.delete': {} })[method],
    )
    // Replaces the port on which nothing listens; the other gateway settings are kept.
    updateRuntimeConfig((config) => {
      config.gateway = { ...(config.gateway as JsonRecord), port: gateway.port }
    })
    // Preset 5 never arrived, but deleting it still succeeds and ends the wish for it.
    expect(await agentHandlers.agentsDelete('official-preset-5')).toMatchObject({ success: true })
    await gateway.stop()
    expect(await listMissing()).toEqual(['official-preset-3'])
  })

  it('takes each preset once, and the single one of older pages', () => {
    const entry = { id: 'A b', ossUrl: 'https://x/a.zip', title: 'A' }
    // "A b" becomes the id a-b, the first of two entries with one id wins, so the title is A, and
    // the entry without an address drops out.
    expect(
      normalizeMainAgentInitializationPresetList({ camps: [entry, { ...entry, title: 'B' }, { id: 'no-address' }] }),
    ).toMatchObject([{ agentId: 'a-b', agentName: 'A' }])
    // An empty list doesn't count as an answer: the single fields are used instead.
    expect(
      normalizeMainAgentInitializationPresetList({
        presetAgents: [],
        presetAgentId: 'x',
        packageUrl: 'u',
        campName: 'C',
      }),
    ).toMatchObject([{ agentId: 'x', agentName: 'C' }])
  })
})

describe('a ready-made agent', () => {
  it.each(OFFICIAL_PRESET_AGENTS)('$agentName arrives complete, with its picture and its words', async (preset) => {
    const answer = await agentHandlers.agentsInstallPreset({ ...preset, displayName: preset.agentName })
    expect(answer).toMatchObject({
      success: true,
      warning: '',
      presetAgentState: { source: 'official-preset', agentId: preset.agentId, scenes: { length: 5 } },
    })
    const agent = answer.agents!.find(({ id }) => id === preset.agentId)!
    expect(agent).toMatchObject({ displayName: preset.agentName, workspace: workspaceOf(preset.agentId) })
    // The avatar address is a file URL. As plain text existsSync would take it for a path, so it
    // is passed as a URL object.
    expect(fs.existsSync(new URL(agent.avatarUrl))).toBe(true)
    // The pattern [^]* also runs across line breaks, from the heading at the very start to the end
    // mark of the injected block.
    expect(readIn(agent.workspace, 'AGENTS.md')).toMatch(/^# 工作方式[^]*QUELAGENT-INJECT:skill-search-forced-flow:END/)
    // The name inside each SKILL.md must be that of its folder.
    for (const skill of fs.readdirSync(path.join(agent.workspace, 'skills')))
      expect(readIn(agent.workspace, 'skills', skill, 'SKILL.md')).toContain(`name: ${skill}\n`)
    expect(readWorkspaceQuelvarConfig(agent.workspace).newSessionProfileSummary).toMatchObject({
      name: preset.agentName,
      questions: { length: 3 },
    })
    expect((await agentHandlers.agentProfileSummary(preset.agentId)).summary!.introduction).toMatch(
      /型智能助理，.+风格，我?帮?/,
    )

    // A second installation is an error by default; with allowExisting the same request succeeds
    // and says that the agent was there.
    expect(await agentHandlers.agentsInstallPreset(preset)).toMatchObject({
      success: false,
      error: `该官方预设已安装：${preset.agentName}`,
    })
    expect(await agentHandlers.agentsInstallPreset({ ...preset, allowExisting: true })).toMatchObject({
      success: true,
      alreadyInstalled: true,
      warning: '',
    })
  })

  it.skipIf(spawnSync('python3', ['--version']).status !== 0)("computes what it tells of an investment's past", () => {
    const prices = path.join(client.home, 'prices.csv')
    // The byte order mark and the Chinese headings belong to the test: neither may end up in the
    // key 甲 or hide the date column.
    fs.writeFileSync(prices, '\uFEFF日期,甲\n2020-01-31,100\n2020-12-31,150\n2021-06-30,75\n2022-01-31,160\n')
    // Resolved from the working directory, so the tests have to be started at the project root.
    const script = path.resolve(
      'resources/presetAgents/src/investment-assistant/skills/price-history/scripts/price_history.py',
    )
    const { stdout } = spawnSync('python3', ['-B', script, prices], { encoding: 'utf8' })
    // 160 / 100 - 1 gives 0.6. The span is 731 days, or 2.0014 years of 365.25 days, and 1.6 to
    // the power of 1 / 2.0014 gives 0.2647 a year; two even years would give 0.2649. The fall from
    // 150 to 75 is -0.5, and it is made good at 160, the first price above 150 again.
    expect(JSON.parse(stdout)).toEqual({
      甲: {
        from: '2020-01-31',
        to: '2022-01-31',
        totalReturn: 0.6,
        yearlyReturn: 0.2647,
        yearlyVolatility: expect.closeTo(0.93, 2),
        maxDrawdown: -0.5,
        drawdownFrom: '2020-12-31',
        drawdownTo: '2021-06-30',
        recovered: '2022-01-31',
      },
    })
  })

  it('from a foreign package is completed, and keeps the memory that it brought', async () => {
    const source = path.join(client.home, 'source')
    // The files lie one folder down in the package, and the installation has to find them there.
    fs.mkdirSync(path.join(source, 'pack'), { recursive: true })
    fs.writeFileSync(path.join(source, 'pack', 'MEMORY.md'), 'What I know\r\n\n')
    fs.writeFileSync(path.join(source, 'pack', 'SOUL.md'), 'Mine')
    // The file takes the place of one that ships with the client.
    await createZip(source, path.join(machine().workDir, 'resources', 'presetAgents', 'life-assistant.zip'))
    // The id is normalised to "mine", and the last part of the address, without its query, leads
    // to the file replaced above.
    const answer = await agentHandlers.agentsInstallPreset({
      agentId: 'Mine!',
      displayName: 'M',
      packageUrl: 'https://x/life-assistant.zip?v=2',
    })
    // MEMORY.md and SOUL.md came with the package, so the warning names the other four.
    expect(answer).toMatchObject({
      success: true,
      agentId: 'mine',
      warning: '检测到预设工作区缺少 AGENTS.md、TOOLS.md、IDENTITY.md、USER.md，已自动补齐基础工作区文档。',
    })
    // The carriage return and the extra blank line at the end shrink to one line break, while the
    // words stay.
    expect(readIn(workspaceOf('mine'), 'MEMORY.md')).toBe('What I know\n')
    expect(readIn(workspaceOf('mine'), 'SOUL.md')).toMatch(/^Mine\n/)
  })

  it('leaves no trace when its package cannot be used', async () => {
    fs.writeFileSync(path.join(machine().workDir, 'resources', 'presetAgents', 'life-assistant.zip'), 'no zip')
    // The address doesn't name the broken file; it is reached through the id of the official
    // preset.
    const answer = await agentHandlers.agentsInstallPreset({ agentId: 'official-preset-5', packageUrl: 'https://x/y' })
    expect(answer.error).toMatch(/^zip 文件格式无效或已损坏：/)
    expect(
      [workspaceOf('official-preset-5'), path.join(clientPaths().AGENTS_DIR, 'official-preset-5')].filter((folder) =>
        fs.existsSync(folder),
      ),
    ).toEqual([])
    expect(client.readConfig().agents.list).toMatchObject([{ id: 'main' }])
    // Temporary folders of the attempt have to go as well, not just the workspace and the agent's
    // folder.
    expect(fs.readdirSync(machine().tmpDir).filter((name) => name.startsWith('quelvar-preset'))).toEqual([])
  })
})
