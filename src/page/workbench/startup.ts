import { computed, onScopeDispose, ref, shallowRef } from 'vue'
import type { AgentRecord, MainAgentInitStatus } from '#bridge/agents.ts'
import { MAIN_AGENT_ID } from '../agents/agentFace.ts'
import type { ActiveAgent, AgentLifecycle, AgentList, ChatPort } from '../agents/slices.ts'
import type { Connection } from '../gateway/slices.ts'
import { expectAnswer } from '../launcher/expectAnswer.ts'
import { launcher } from '../launcher/launcher.ts'
import { toast } from '../look/toast.ts'
import type { Navigation } from '../session/slices.ts'

/**
 * loading → starting → ready, or with a new user: loading → first-run → completing → ready.
 * What the screen shows follows from this alone.
 */
export type StartupPhase = 'loading' | 'first-run' | 'starting' | 'completing' | 'ready'

export interface StartupNeeds {
  agent: ActiveAgent
  agentList: AgentList
  connection: Connection
  chat: Pick<ChatPort, 'load'>
  navigation: Pick<Navigation, 'activeMenu'>
  openAgentChatWorkspace: AgentLifecycle['openAgentChatWorkspace']
  poll: { start(): void }
}

const NO_FIRST_RUN: MainAgentInitStatus = {
  eligible: false,
  shouldShow: false,
  reason: '',
  inited: false,
  missingPresetAgents: [],
  agentId: '',
  workspace: '',
  filePath: '',
}

export function useStartup({
  agent,
  agentList,
  connection,
  chat,
  navigation,
  openAgentChatWorkspace,
  poll,
}: StartupNeeds) {
  const phase = ref<StartupPhase>('loading')
  const firstRun = shallowRef(NO_FIRST_RUN)
  let runtime: Promise<void> | undefined
  let isDisposed = false
  onScopeDispose(() => {
    isDisposed = true
  })

  const ensureDashboardRuntimeReady = () => (runtime ??= bootRuntime())
  async function bootRuntime(): Promise<void> {
    await agentList.loadAgents()
    if (!isDisposed && navigation.activeMenu.value === 'chat' && agent.activeAgentId.value) void connection.connect()
  }

  async function start(): Promise<void> {
    firstRun.value = await readFirstRunStatus()
    if (isDisposed) return
    // While the first run has the screen, nothing else begins.
    if (firstRun.value.shouldShow) {
      phase.value = 'first-run'
      return
    }
    phase.value = 'starting'
    await ensureDashboardRuntimeReady()
    if (isDisposed) return
    if (agent.activeAgentId.value && !['skills', 'market'].includes(navigation.activeMenu.value)) void chat.load()
    poll.start()
    phase.value = 'ready'
  }

  async function completeFirstRun({
    agentId,
    agents,
  }: {
    agentId?: string
    agents?: readonly AgentRecord[]
  }): Promise<void> {
    const target = agentId?.trim() || firstRun.value.agentId || MAIN_AGENT_ID
    phase.value = 'completing'
    try {
      await ensureDashboardRuntimeReady()
      if (isDisposed) return
      if (agents?.length) agentList.applyAgents(agents)
      poll.start()
      await openAgentChatWorkspace(target)
      await connection.connect()
      await connection.waitForGatewayReady()
      if (!isDisposed) toast.success('初始化完成，已进入控制台')
    } finally {
      if (!isDisposed) phase.value = 'ready'
    }
  }

  return {
    phase,
    firstRun,
    start,
    completeFirstRun,
    dashboardInitializing: computed(() => phase.value !== 'ready' && phase.value !== 'first-run'),
    dashboardLoadingMaskVisible: computed(() => phase.value === 'loading' || phase.value === 'completing'),
    consoleSurfaceVisible: computed(() => phase.value !== 'loading' && phase.value !== 'first-run'),
  }
}

/** Whatever goes wrong here, the workbench is better than no screen. */
async function readFirstRunStatus(): Promise<MainAgentInitStatus> {
  const asked = launcher().mainAgentInitStatus?.()
  if (!asked) return { ...NO_FIRST_RUN, reason: 'bridge-unavailable' }
  try {
    return await expectAnswer(asked, '读取默认智能体初始化状态失败')
  } catch (error) {
    console.warn('[quelvar] load default agent init state failed:', error)
    return { ...NO_FIRST_RUN, reason: 'error' }
  }
}
