import { ref, shallowRef } from 'vue'
import type { AgentModelOption } from '#bridge/config.ts'
import { pause } from '../gateway/recovery.ts'
import { resolveApiBaseUrl } from '../launcher/buildValues.ts'
import { expectAnswer } from '../launcher/expectAnswer.ts'
import { launcher } from '../launcher/launcher.ts'
import { useLauncherStore } from '../launcher/launcherStore.ts'
import { useUserStore } from '../session/user.ts'

const FRESH_MS = 600_000
const MOST_WAIT_MS = 500

export interface OptionsWish {
  force?: boolean
  refreshCatalog?: boolean
}

/** The models that agents can be given. `onOtherCatalogue` is told when another list than before came. */
export function useModelOptions(onOtherCatalogue: () => void) {
  const user = useUserStore()
  const store = useLauncherStore()
  const agentModelOptions = shallowRef<readonly AgentModelOption[]>([])
  const defaultAgentModelValue = ref('')
  const agentModelsLoading = ref(false)
  /** Of long ago: the next load asks the host. */
  let loadedAt = -Infinity
  let flight: Promise<void> | undefined

  const hasOptions = () => agentModelOptions.value.length > 0 || defaultAgentModelValue.value !== ''

  async function askHost(refreshCatalog: boolean, force: boolean, isWanted: () => boolean): Promise<void> {
    const hadOptions = hasOptions()
    const before = describeCatalogue(defaultAgentModelValue.value, agentModelOptions.value)
    try {
      const answer = await expectAnswer(
        launcher().agentModelsList?.({
          force,
          refreshCatalog,
          modelType: 'text',
          token: user.token.trim(),
          apiBaseUrl: resolveApiBaseUrl(),
        }),
        '读取模型配置失败',
      )
      if (!isWanted()) return
      if (describeCatalogue(answer.defaultModel, answer.models) !== before) onOtherCatalogue()
      agentModelOptions.value = answer.models
      defaultAgentModelValue.value = answer.defaultModel.trim()
      loadedAt = performance.now()
      store.setClientModelCatalog({ modelType: 'text', syncedAt: answer.syncedAt || Date.now(), models: answer.models })
    } catch (error) {
      if (isWanted() && !hadOptions) agentModelOptions.value = []
      throw error
    }
  }

  /** One load at a time; a forced one takes the place of an older one. */
  function loadAgentModelOptions({ force = false, refreshCatalog = false }: OptionsWish = {}): Promise<void> {
    const isForced = force || refreshCatalog
    if (!isForced && hasOptions() && performance.now() - loadedAt < FRESH_MS) return Promise.resolve()
    if (!isForced && flight) return flight
    agentModelsLoading.value = true
    store.setClientModelCatalogLoading(true)
    const begun: Promise<void> = askHost(refreshCatalog, isForced, () => flight === begun).finally(() => {
      if (flight !== begun) return
      flight = undefined
      agentModelsLoading.value = false
      store.setClientModelCatalogLoading(false)
    })
    return (flight = begun)
  }

  return {
    agentModelOptions,
    defaultAgentModelValue,
    agentModelsLoading,
    loadAgentModelOptions,
    /** Before a choice is read or changed. Whether the load fails is its own matter, and nobody waits long for it. */
    waitForOptions: () => flight && Promise.race([flight.catch(() => undefined), pause(MOST_WAIT_MS)]),
    invalidate() {
      loadedAt = -Infinity
    },
  }
}

const describeCatalogue = (defaultModel: string, models: readonly AgentModelOption[]): string =>
  JSON.stringify([defaultModel.trim(), ...models.map(({ value, fullModelId, label }) => [value || fullModelId, label])])
