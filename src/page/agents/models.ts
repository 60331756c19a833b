/** Which model the active agent uses. Without a choice of its own it follows the default model. */
import { computed, reactive, shallowRef, watch } from 'vue'
import type { AgentModelSelection } from '#bridge/config.ts'
import { localizeRuntimeMessage } from '../gateway/localize.ts'
import type { Connection } from '../gateway/slices.ts'
import { expectAnswer } from '../launcher/expectAnswer.ts'
import { launcher } from '../launcher/launcher.ts'
import { noteSession } from '../look/act.ts'
import { describeFailure, toast } from '../look/toast.ts'
import { useModelOptions } from './modelOptions.ts'
import { AGENT_MODEL_INHERIT_VALUE, type AgentList, type AgentModels } from './slices.ts'

type Choice = Pick<AgentModelSelection, 'selectedModel' | 'effectiveModel' | 'source'>
type Answered = AgentModelSelection & { label?: string }
interface LoadWish {
  force?: boolean
  refreshCatalog?: boolean
  notify?: boolean
}

const INHERITED: Choice = { selectedModel: '', effectiveModel: '', source: 'default' }

export interface AgentModelsNeeds {
  activeAgent: AgentList['activeAgent']
  connection: Pick<Connection, 'clearGatewayError'>
}

interface OthersModels {
  forgetModelOf(agentId: string): void
  isSavingModelOf(agentId: string): boolean
}

export function useAgentModels({ activeAgent, connection }: AgentModelsNeeds): AgentModels & OthersModels {
  const isSameUser = noteSession()
  /** Each agent's choice, as the host last told it. */
  const known = new Map<string, AgentModelSelection>()
  const flights = new Map<string, Promise<void>>()
  const options = useModelOptions(() => known.clear())
  const { agentModelOptions, defaultAgentModelValue } = options
  const choice = shallowRef(INHERITED)
  const saving = reactive(new Set<string>())
  /** Whatever was asked before an agent's latest change knows less than that change. */
  const changes = new Map<string, number>()
  const noteChange = (agentId: string) => {
    changes.set(agentId, (changes.get(agentId) ?? 0) + 1)
  }

  const activeId = computed(() => activeAgent.value?.id ?? '')
  const isShown = (agentId: string) => agentId !== '' && activeId.value === agentId

  function reset(): void {
    choice.value = INHERITED
    defaultAgentModelValue.value = ''
    options.invalidate()
  }

  function apply(selection: AgentModelSelection): void {
    if (!isShown(selection.agentId)) return
    if (selection.defaultModel) defaultAgentModelValue.value = selection.defaultModel
    choice.value = selection
  }

  function keep(agentId: string, answer: Answered): AgentModelSelection {
    const selection = { ...answer, agentId }
    known.set(agentId, selection)
    return selection
  }

  // ---- reading

  const loadOptionsQuietly = (wish: LoadWish): Promise<void> =>
    options
      .loadAgentModelOptions(wish)
      .catch((error: unknown) => console.warn('[quelvar] load agent model options failed:', error))

  async function readSelection(agentId: string, wish: LoadWish): Promise<void> {
    const isForced = wish.force === true || wish.refreshCatalog === true
    const change = changes.get(agentId)
    try {
      if (isForced) await options.loadAgentModelOptions(wish)
      else {
        // Whoever has just switched must not look at the model of the agent before until a slow service has answered.
        void loadOptionsQuietly(wish)
        await options.waitForOptions()
      }
      const cached = isForced ? undefined : known.get(agentId)
      if (cached) return apply(cached)
      const answer = await expectAnswer(launcher().agentModelGet?.(agentId), '读取智能体模型失败')
      if (changes.get(agentId) === change) apply(keep(agentId, answer))
    } catch (error) {
      if (isShown(agentId) && changes.get(agentId) === change) reset()
      if (wish.notify) toast.error(localizeRuntimeMessage(describeFailure(error, '读取智能体模型失败')))
      else console.warn('[quelvar] load agent model selection failed:', error)
    }
  }

  /** One load for each agent; a forced one takes the place of an older one. */
  async function loadSelection(agentId: string, wish: LoadWish = {}): Promise<void> {
    if (!agentId || !hasModelBridge()) return reset()
    const isForced = wish.force === true || wish.refreshCatalog === true
    const flight = flights.get(agentId)
    if (flight && !isForced) return flight
    // What an older load brings is not wanted any more.
    if (isForced) noteChange(agentId)
    const begun = readSelection(agentId, wish).finally(() => {
      if (flights.get(agentId) === begun) flights.delete(agentId)
    })
    flights.set(agentId, begun)
    return begun
  }

  watch(
    activeId,
    (agentId) => {
      // The model of the agent before says nothing of this one.
      choice.value = known.get(agentId) ?? INHERITED
      void loadSelection(agentId)
    },
    { immediate: true },
  )

  // ---- changing

  /** Runs a change of the active agent's model and says how it went. The answer belongs to the agent that was changed, also when another one is open by then. */
  async function change(
    agentId: string,
    failure: string,
    run: () => Promise<string>,
    undo?: () => void,
  ): Promise<boolean> {
    saving.add(agentId)
    try {
      await options.waitForOptions()
      const said = await run()
      connection.clearGatewayError({ force: true })
      if (isSameUser()) toast.success(said)
      return true
    } catch (error) {
      if (isShown(agentId)) undo?.()
      known.delete(agentId)
      if (isShown(agentId)) await loadSelection(agentId, { force: true, refreshCatalog: undo !== undefined })
      if (isSameUser()) toast.error(localizeRuntimeMessage(describeFailure(error, failure)))
      return false
    } finally {
      saving.delete(agentId)
    }
  }

  function accept(agentId: string, answer: Answered): void {
    noteChange(agentId)
    apply(keep(agentId, answer))
  }

  const describeModel = ({ effectiveModel, label }: Answered, other: string): string =>
    agentModelOptions.value.find(({ value }) => value === effectiveModel)?.label ||
    label?.trim() ||
    effectiveModel ||
    other

  async function changeActiveAgentModel(value: string): Promise<boolean> {
    const agentId = activeId.value
    if (!agentId) return refuse('warning', '请先选择一个智能体')
    if (!hasModelBridge()) return refuse('error', '当前客户端还在使用旧桥接，请重启客户端后再切换模型。')
    const model = value.trim() === AGENT_MODEL_INHERIT_VALUE ? '' : value.trim()
    if (known.has(agentId) && (model || AGENT_MODEL_INHERIT_VALUE) === activeAgentModelValue.value) return true
    const before = choice.value
    choice.value = {
      selectedModel: model,
      effectiveModel: model || defaultAgentModelValue.value,
      source: model ? 'agent' : 'default',
    }
    noteChange(agentId)
    return change(
      agentId,
      '切换模型失败',
      async () => {
        const answer = await expectAnswer(launcher().agentModelSet?.({ agentId, model }), '切换模型失败')
        accept(agentId, answer)
        return `已切换为 ${describeModel(answer, '所选模型')}`
      },
      () => {
        choice.value = before
      },
    )
  }

  const setActiveAgentCustomModel: AgentModels['setActiveAgentCustomModel'] = async (model) => {
    const agentId = activeId.value
    const { agentCustomModelSet } = launcher()
    if (!agentId) return refuse('warning', '请先选择一个智能体')
    if (!hasModelBridge() || !agentCustomModelSet)
      return refuse('error', '当前客户端还在使用旧桥接，请重启客户端后再配置自定义模型。')
    return change(agentId, '保存自定义模型失败', async () => {
      const answer = await expectAnswer(agentCustomModelSet({ ...model, agentId }), '保存自定义模型失败')
      await options.loadAgentModelOptions({ force: true })
      accept(agentId, answer)
      return `已切换为 ${describeModel(answer, '自定义模型')}`
    })
  }

  async function deleteActiveAgentCustomModel(modelRef: string): Promise<boolean> {
    const agentId = activeId.value
    const { agentCustomModelDelete } = launcher()
    if (!agentId) return refuse('warning', '请先选择一个智能体')
    if (!modelRef.trim()) return refuse('warning', '请选择要删除的自定义模型')
    if (!hasModelBridge() || !agentCustomModelDelete)
      return refuse('error', '当前客户端还在使用旧桥接，请重启客户端后再删除自定义模型。')
    return change(agentId, '删除自定义模型失败', async () => {
      const answer = await expectAnswer(
        agentCustomModelDelete({ agentId, modelRef: modelRef.trim() }),
        '删除自定义模型失败',
      )
      // Every agent that used it follows the default model now.
      known.clear()
      await options.loadAgentModelOptions({ force: true })
      accept(agentId, answer)
      return `已删除 ${answer.label || '自定义模型'}`
    })
  }

  const activeAgentModelValue = computed(() => {
    const { selectedModel } = choice.value
    return selectedModel && selectedModel !== defaultAgentModelValue.value ? selectedModel : AGENT_MODEL_INHERIT_VALUE
  })
  return {
    agentModelInheritValue: AGENT_MODEL_INHERIT_VALUE,
    agentModelOptions,
    agentModelsLoading: options.agentModelsLoading,
    defaultAgentModelValue,
    agentModelSaving: computed(() => saving.has(activeId.value)),
    activeAgentModelValue,
    activeAgentEffectiveModel: computed(() => choice.value.effectiveModel || defaultAgentModelValue.value),
    activeAgentModelSource: computed(() => choice.value.source),
    changeActiveAgentModel,
    setActiveAgentCustomModel,
    deleteActiveAgentCustomModel,
    refreshActiveAgentModelOptions: ({ notify = false } = {}) =>
      activeId.value
        ? loadSelection(activeId.value, { force: true, refreshCatalog: true, notify })
        : loadOptionsQuietly({ refreshCatalog: true }),
    forgetModelOf(agentId) {
      known.delete(agentId)
    },
    isSavingModelOf: (agentId) => saving.has(agentId),
  }
}

const hasModelBridge = (): boolean => {
  const { agentModelsList, agentModelGet, agentModelSet } = launcher()
  return Boolean(agentModelsList && agentModelGet && agentModelSet)
}

function refuse(kind: 'warning' | 'error', text: string): false {
  toast[kind](text)
  return false
}
