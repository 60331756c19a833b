/*
 * Runs the composable against a stubbed host whose skill answers stay pending until the test
 * releases them. A load adds an entry to `asked`, and the test answers that entry when it chooses,
 * so shared loads and a change of agent in mid-flight play out in a fixed order. The agent, the
 * occupied flag and the sync mock belong to the whole file. The setup before a test empties the
 * list and returns to agent 'a', but leaves the flag alone, so the test that raises it comes last.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import { useActiveAgent } from '../agents/activeAgent.ts'
import { toast } from '../look/toast.ts'
import { useActiveAgentSkills } from './activeAgentSkills.ts'

const asked: { agentId: string; answer: (answer: object) => Promise<void> }[] = []
/**
 * A timer fires only after the promise callbacks already queued, so the load has stored its result
 * by the time the assertions run.
 */
const settle = () =>
  new Promise<void>((resolve) => {
    setTimeout(resolve)
  })
/**
 * The global skills differ on purpose: 'g' is installed and eligible, 'x' only installed, 'y' only
 * eligible. With private 's' the installed list therefore reads 'sgx' and the active global list
 * 'g'.
 */
const own = (...slugs: string[]) => ({
  success: true,
  privateSkills: slugs.map((slug) => ({ slug })),
  globalSkills: [
    { slug: 'g', installed: true, eligible: true },
    { slug: 'x', installed: true },
    { slug: 'y', eligible: true },
  ],
})
const agent = useActiveAgent()
let isOccupied = false
const syncAgentChatSkills = vi.fn(async () => ({ success: true, exists: true, refreshed: false }))
const start = () => useActiveAgentSkills({ agent, isOccupied: () => isOccupied })

beforeEach(() => {
  asked.length = 0
  vi.stubGlobal('launcher', {
    syncAgentChatSkills,
    agentSkills: (agentId: string) =>
      new Promise((resolve) => {
        asked.push({
          agentId,
          answer(answer) {
            resolve(answer)
            return settle()
          },
        })
      }),
  })
  agent.switchTo('a')
})

it('asks once for callers that come together, and not again for half a minute', async () => {
  const skills = start()
  const answers = [skills.loadActiveAgentSkills({ force: false }), skills.loadActiveAgentSkills({ force: false })]
  expect([skills.agentSkillsLoading.value, skills.activeAgentSkillsReady.value]).toEqual([true, false])
  await asked[0]!.answer(own('s'))
  expect([
    await Promise.all(answers),
    asked.length,
    await skills.loadActiveAgentSkills({ force: false }),
    asked.length,
  ]).toEqual([[true, true], 1, true, 1])
  expect(
    [skills.activeAgentPrivateSkills, skills.activeAgentGlobalSkills, skills.activeAgentInstalledSkills].map(
      ({ value }) => value.map(({ slug }) => slug).join(''),
    ),
  ).toEqual(['s', 'g', 'sgx'])
})

it("shows no agent another one's skills, and asks again after coming back", async () => {
  const skills = start()
  const first = skills.loadActiveAgentSkills()
  // The switch comes before the answer, so the load finds itself unwanted, stores nothing and
  // resolves to false.
  agent.switchTo('b')
  await asked[0]!.answer(own('s'))
  expect([await first, skills.activeAgentSkillsReady.value]).toEqual([false, false])
  agent.switchTo('a')
  void skills.loadActiveAgentSkills({ force: false })
  await asked[1]!.answer(own('t'))
  expect(skills.activeAgentPrivateSkills.value).toEqual([{ slug: 't' }])
})

it('keeps the reason of a failure until the next try', async () => {
  const failure = vi.spyOn(toast, 'error').mockReturnValue(undefined)
  const skills = start()
  const loading = skills.loadActiveAgentSkills({ silent: true })
  await asked[0]!.answer({ success: false, error: '' })
  expect([await loading, skills.agentSkillsError.value, skills.agentSkillsLoading.value, failure.mock.calls]).toEqual([
    false,
    '读取智能体技能失败',
    false,
    [],
  ])
})

it('brings new skills into the conversation, unless it is at work', async () => {
  const told: string[] = []
  for (const kind of ['success', 'warning'] as const)
    vi.spyOn(toast, kind).mockImplementation((text) => {
      told.push(text)
    })
  const skills = start()
  // Both calls join one sync that refreshed nothing: the notifying one still yields true, the
  // quiet one false, and the host is called once.
  expect(
    await Promise.all([skills.syncActiveAgentChatSkills(), skills.syncActiveAgentChatSkills({ notify: false })]),
  ).toEqual([true, false])
  isOccupied = true
  expect(await skills.syncActiveAgentChatSkills()).toBe(false)
  expect([told, syncAgentChatSkills.mock.calls]).toEqual([
    ['当前会话正在处理中，请稍后再同步技能', '当前会话技能已是最新'].toReversed(),
    [['a', { force: true }]],
  ])
})
