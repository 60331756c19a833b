/** The skills of the active agent, and how a running conversation learns of new ones. */
import { computed, readonly, ref, shallowRef } from 'vue'
import type { AgentSkills, SkillRecord } from '#bridge/skills.ts'
import type { ActiveAgent } from '../agents/slices.ts'
import { localizeRuntimeMessage } from '../gateway/localize.ts'
import { expectAnswer } from '../launcher/expectAnswer.ts'
import { launcher } from '../launcher/launcher.ts'
import { describeFailure, toast } from '../look/toast.ts'
import type { ActiveAgentSkills } from './slices.ts'

/**
 * How long, in milliseconds, an unforced load is content with the list it already has.
 */
const FRESH_MS = 30_000

export interface ActiveAgentSkillsNeeds {
  agent: Pick<ActiveAgent, 'activeAgentId'>
  /** The agent's open chat is sending, stopping or beginning anew. */
  isOccupied(): boolean
  /** Shown until the agent's own list is there. */
  globalSkills?(): readonly SkillRecord[]
}

type LoadedSkills = Pick<AgentSkills, 'globalSkills' | 'privateSkills'>

/**
 * State lives inside the call, so two calls share neither lists nor running requests. Components
 * that must agree on them need the same returned object.
 */
export function useActiveAgentSkills({
  agent: { activeAgentId },
  isOccupied,
  globalSkills = () => [],
}: ActiveAgentSkillsNeeds) {
  // The list carries the agent it belongs to and is replaced as a whole, since a shallow ref does
  // not notice changes inside its value.
  const state = shallowRef<LoadedSkills & { agentId: string; loadedAt: number }>()
  const agentSkillsError = ref('')
  // The object's identity marks the current load: whatever replaces or clears it makes an earlier
  // load unwanted.
  const request = shallowRef<{ agentId: string; answer: Promise<boolean> }>()

  // Another agent's list is hidden rather than deleted. Going from 'a' to 'b' and back shows the
  // list of 'a' again if nothing was stored for 'b' meanwhile.
  const loaded = computed(() =>
    activeAgentId.value && state.value?.agentId === activeAgentId.value ? state.value : undefined,
  )
  const allGlobal = computed(() => loaded.value?.globalSkills ?? globalSkills())

  /** An answer of the host that carries the agent's skills. A load that is under way knows less. */
  function applyActiveAgentSkills(
    agentId: string,
    { globalSkills: shared = [...globalSkills()], privateSkills = [] }: Partial<LoadedSkills>,
  ): void {
    if (agentId !== activeAgentId.value) return
    // Clearing the request makes `isWanted` false for a load still under way, so its older answer
    // cannot overwrite this one.
    request.value = undefined
    agentSkillsError.value = ''
    state.value = { agentId, loadedAt: performance.now(), globalSkills: shared, privateSkills }
  }

  // Stores the answer or the failure only while `isWanted` holds. An unwanted failure is swallowed
  // and falls through to the last line.
  async function load(agentId: string, silent: boolean, isWanted: () => boolean): Promise<boolean> {
    try {
      const answer = await expectAnswer(launcher().agentSkills?.(agentId), '读取智能体技能失败')
      if (isWanted()) applyActiveAgentSkills(agentId, answer)
    } catch (error) {
      if (isWanted()) {
        agentSkillsError.value = localizeRuntimeMessage(describeFailure(error, '读取智能体技能失败'))
        if (!silent) toast.error(agentSkillsError.value)
        return false
      }
    }
    // Tells whether the active agent has a list, not whether this request delivered it. A load
    // overtaken by a newer answer for the same agent still resolves to true.
    return agentId === activeAgentId.value && loaded.value !== undefined
  }

  async function loadActiveAgentSkills({ force = true, silent = false } = {}): Promise<boolean> {
    const agentId = activeAgentId.value
    if (!agentId) return false
    if (!force && request.value?.agentId === agentId) return request.value.answer
    // An earlier error rules out the shortcut. A list stored at 1,000 ms satisfies callers until
    // just before 31,000 ms; from then on the host is asked again.
    if (!force && loaded.value && !agentSkillsError.value && performance.now() - loaded.value.loadedAt < FRESH_MS)
      return true
    agentSkillsError.value = ''
    // The request is registered with a placeholder answer before `load` starts, because `isWanted`
    // compares against this very object and a host call that throws at once reaches that check
    // before `load` returns.
    const begun = { agentId, answer: Promise.resolve(false) }
    request.value = begun
    begun.answer = load(agentId, silent, () => request.value === begun && agentId === activeAgentId.value).finally(
      () => {
        // A forced load may have taken the slot by now, and clearing it blindly would make that
        // newer load unwanted.
        if (request.value === begun) request.value = undefined
      },
    )
    return begun.answer
  }

  // ---- the running conversation

  const sync = shallowRef<{ agentId: string; answer: Promise<{ exists: boolean; refreshed: boolean }> }>()

  /** Callers for the same agent share one sync. */
  async function runAgentChatSkillSync(
    agentId: string,
    { force = false } = {},
  ): Promise<{ exists: boolean; refreshed: boolean }> {
    if (!agentId) throw new Error('请先选择一个智能体')
    const { syncAgentChatSkills } = launcher()
    // A host that lacks the method is treated as having no conversation, not as a failure.
    if (!syncAgentChatSkills) return { exists: false, refreshed: false }
    // Joining happens whatever `force` the later caller passes; the first caller's choice stands.
    if (sync.value?.agentId === agentId) return sync.value.answer
    // The error is translated before the promise is shared, so callers who join get the same
    // readable message, with the original kept as its cause.
    const answer = expectAnswer(syncAgentChatSkills(agentId, { force }), '同步会话技能失败').catch((error: unknown) => {
      throw new Error(localizeRuntimeMessage(describeFailure(error, '同步会话技能失败')), { cause: error })
    })
    const begun = { agentId, answer }
    sync.value = begun
    return answer.finally(() => {
      if (sync.value === begun) sync.value = undefined
    })
  }

  // Never rejects on a failed sync: it tells the user if `notify` is set and resolves to false. On
  // success a notifying call yields true even when nothing changed, while a quiet one yields true
  // only if the conversation was refreshed.
  const syncActiveAgentChatSkills: ActiveAgentSkills['syncActiveAgentChatSkills'] = async ({
    agentId = activeAgentId.value,
    notify = true,
    force = true,
    allowBusy = false,
  } = {}) => {
    const tell = (kind: 'info' | 'success' | 'warning' | 'error', text: string) => {
      if (notify) toast[kind](text)
    }
    if (!agentId || (!allowBusy && isOccupied())) {
      tell('warning', agentId ? '当前会话正在处理中，请稍后再同步技能' : '请先选择一个智能体')
      return false
    }
    try {
      const { exists, refreshed } = await runAgentChatSkillSync(agentId, { force })
      if (!exists) tell('info', '当前还没有会话，首次发送时会自动同步技能')
      else tell('success', refreshed ? '当前会话已同步最新技能' : '当前会话技能已是最新')
      return notify || refreshed
    } catch (error) {
      tell('error', describeFailure(error, '同步会话技能失败'))
      return false
    }
  }

  return {
    agentSkillsLoading: computed(() => request.value !== undefined && request.value.agentId === activeAgentId.value),
    agentSkillsError: readonly(agentSkillsError),
    activeAgentSkillsReady: computed(() => loaded.value !== undefined),
    activeAgentPrivateSkills: computed(() => loaded.value?.privateSkills ?? []),
    activeAgentGlobalSkills: computed(() => allGlobal.value.filter(({ installed, eligible }) => installed && eligible)),
    activeAgentInstalledSkills: computed(() => [
      ...(loaded.value?.privateSkills ?? []),
      ...allGlobal.value.filter(({ installed }) => installed).map((skill) => ({ ...skill, scope: 'global' as const })),
    ]),
    syncingAgentChatSkills: computed(() => sync.value !== undefined),
    // Looks at the sync begun last, since a sync for another agent takes over the single slot.
    isSyncingSkillsOf: (agentId: string) => sync.value?.agentId === agentId,
    loadActiveAgentSkills,
    applyActiveAgentSkills,
    runAgentChatSkillSync,
    syncActiveAgentChatSkills,
  } satisfies ActiveAgentSkills & Record<string, unknown>
}
