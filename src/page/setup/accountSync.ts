import { DEFAULT_MODEL_CONTEXT_WINDOW, DEFAULT_MODEL_MAX_TOKENS } from '#shared/models/catalogue.ts'
import { readRecord, readText } from '#shared/values.ts'
import type { UnknownRecord } from '#shared/values.ts'
import { describeFailure } from '../look/toast.ts'
import { getCurrentUserInfo } from '../service/account.ts'
import { resolveApiBaseUrl } from '../launcher/buildValues.ts'
import { expectAnswer } from '../launcher/expectAnswer.ts'
import { launcher } from '../launcher/launcher.ts'
import { forbidDashboardEntry } from '../session/dashboardEntry.ts'
import { endSession } from '../session/signOut.ts'
import { useUserStore } from '../session/user.ts'
import type { SetupStatus } from './setupStatus.ts'

/** Hands the account's model access to the host: keys, model catalogue, recommended skills, gateway configuration. */

const FOLLOW_UP_MS = 4000
const IMPATIENT_MS = 3000
const MISSING_LLM_API_KEY_LOGIN_REASON = 'missing-llm-api-key'

export type AccountSyncTools = {
  status: SetupStatus
  probe: () => Promise<SetupStatus>
  log: (text: string, type?: 'stdout' | 'stderr') => void
}

export const shouldRunInitializationStep = (status: SetupStatus): boolean =>
  !status.initialized || !status.runtimeModelCoreReady

/** Somebody else is signed in by now, or nobody: the step ends without a word, and nothing more of it is written. */
export class SessionLeft extends Error {}

/** Passes on what was waited for as long as the session is the one that waited. */
function holdSession() {
  const user = useUserStore()
  const { token } = user
  return <Value>(value: Value): Value => {
    if (user.token !== token) throw new SessionLeft('The session has ended')
    return value
  }
}

/**
 * "unchanged": the account has no model key, but the gateway is configured and can go on as it is.
 * "missing-llm-api-key": it has none, and the gateway cannot be set up without one.
 */
export async function syncAccount({
  status,
  probe,
  log,
}: AccountSyncTools): Promise<'synced' | 'unchanged' | 'missing-llm-api-key'> {
  const user = useUserStore()
  user.syncRuntimeConfigFromEnv()
  const isFirstRun = shouldRunInitializationStep(status)
  if (!user.hasOnboardingConfig && !(await refreshOnboardingConfigFromServer({ isPatient: isFirstRun }))) {
    if (isFirstRun) return 'missing-llm-api-key'
    // Without a key of its own this account must not go on with that of another.
    await expectAnswer(launcher().syncRuntimeAuth?.({ token: user.token.trim() }), '写入 quelvar.json 失败')
    return 'unchanged'
  }
  const same = holdSession()
  const account = buildRuntimeSyncPayload()
  same(
    await expectAnswer(
      launcher().syncRuntimeAuth?.({ apiKey: account.apiKey, token: account.token }),
      '写入 quelvar.json 失败',
    ),
  )

  const skills = isFirstRun ? syncRecommendedSkills(account.apiKey) : undefined
  const asked = syncModelCatalog(account.token, log)
  const [catalog, skillFailure] = same(
    await Promise.all([
      isFirstRun ? asked : Promise.race([asked, pause(IMPATIENT_MS).then(() => LATE_CATALOG)]),
      skills,
    ]),
  )
  if (skillFailure) log(`同步预置技能失败，将跳过该步骤并继续主流程: ${skillFailure}`, 'stderr')

  const align = async (model: CatalogModel | undefined) => {
    const settings = { apiKey: account.apiKey, apiBaseUrl: account.apiBaseUrl, ...chooseModel(account, model) }
    const { modelName, modelInput, contextWindow, maxTokens } = settings
    user.$patch({
      ...(modelName && { llmModelName: modelName }),
      ...(modelInput.length > 0 && { llmModelInput: modelInput }),
      llmContextWindow: contextWindow || DEFAULT_MODEL_CONTEXT_WINDOW,
      llmMaxTokens: maxTokens || DEFAULT_MODEL_MAX_TOKENS,
    })
    if (!status.initialized) same(await cleanUpLegacyAgents(log))
    if (isFirstRun) same(await launcher().onboard?.(settings))
    const aligned = same(
      await expectAnswer(
        launcher().syncDiriDuzuConfig?.({ ...settings, allowRuntimeMismatchSync: true }),
        '同步 DiriDuzu 模型配置失败',
      ),
    )
    user.$patch({
      llmContextWindow: aligned.contextWindow || DEFAULT_MODEL_CONTEXT_WINDOW,
      llmMaxTokens: aligned.maxTokens || DEFAULT_MODEL_MAX_TOKENS,
    })
    return settings
  }
  const settings = await align(catalog.models[0])
  if (!isFirstRun && shouldRunInitializationStep(same(await probe()))) same(await launcher().onboard?.(settings))

  if (!isFirstRun)
    followUp(async () => {
      const failure = await syncRecommendedSkills(same(account.apiKey))
      if (failure) log(`后台同步预置技能失败，将继续使用本地版本: ${failure}`, 'stderr')
    })
  if (catalog.source === 'cache' || catalog === LATE_CATALOG)
    followUp(async () => {
      const {
        models: [model],
      } = same(await (catalog === LATE_CATALOG ? asked : syncModelCatalog(same(account.token), log, { force: true })))
      if (model && model.id !== catalog.models[0]?.id) await align(model)
    })
  return 'synced'
}

/** A client that is set up must wait neither for its skills nor for a newer catalogue. Only the end of the session calls this off. */
function followUp(step: () => Promise<void>): void {
  setTimeout(() => {
    step().catch((error: unknown) => {
      if (!(error instanceof SessionLeft)) console.warn('[quelvar] setup follow-up failed:', error)
    })
  }, FOLLOW_UP_MS)
}

function buildRuntimeSyncPayload() {
  const user = useUserStore()
  return {
    apiKey: user.llmApiKey.trim(),
    token: user.token.trim(),
    apiBaseUrl: user.llmApiBaseUrl.trim(),
    modelName: user.llmModelName.trim(),
    modelInput: [...user.llmModelInput],
    contextWindow: user.llmContextWindow > 0 ? user.llmContextWindow : undefined,
    maxTokens: user.llmMaxTokens > 0 ? user.llmMaxTokens : undefined,
  }
}
type Model = Pick<
  ReturnType<typeof buildRuntimeSyncPayload>,
  'modelName' | 'modelInput' | 'contextWindow' | 'maxTokens'
>
type CatalogModel = { id: string; input: Model['modelInput']; contextWindow: number; maxTokens: number }

type Catalog = { source?: string; models: CatalogModel[] }
const LATE_CATALOG: Catalog = { models: [] }

const pause = (milliseconds: number) =>
  new Promise<undefined>((resolve) => {
    setTimeout(resolve, milliseconds)
  })

/** The catalogue's first model is the account's; what it leaves open stays. */
const chooseModel = (account: Model, first?: CatalogModel): Model => ({
  modelName: readText(first?.id) || account.modelName,
  modelInput: first?.input?.length ? [...first.input] : account.modelInput,
  contextWindow: first && first.contextWindow > 0 ? first.contextWindow : account.contextWindow,
  maxTokens: first && first.maxTokens > 0 ? first.maxTokens : account.maxTokens,
})

/** Never fails: without an answer the host's stored catalogue or the present model serves. */
async function syncModelCatalog(token: string, log: AccountSyncTools['log'], { force = false } = {}): Promise<Catalog> {
  try {
    const answer = await launcher().syncClientConfigModels?.({
      modelType: 'text',
      force,
      token,
      apiBaseUrl: resolveApiBaseUrl(),
    })
    if (answer?.success === false) throw new Error(answer.error)
    return answer ?? { models: [] }
  } catch (error) {
    log(`同步平台模型配置缓存失败，将继续使用本地缓存或当前模型配置: ${describeFailure(error, '未知错误')}`, 'stderr')
    return { models: [] }
  }
}

/** The text of the failure, if there was one. */
async function syncRecommendedSkills(apiKey: string): Promise<string | undefined> {
  try {
    const answer = await launcher().syncRecommendedSkills?.({ apiKey })
    return answer?.success === false ? answer.error || '未知错误' : undefined
  } catch (error) {
    return describeFailure(error, '未知错误')
  }
}

async function cleanUpLegacyAgents(log: AccountSyncTools['log']): Promise<void> {
  const answer = await launcher().cleanupLegacyDiriDuzuAgentsOnce?.()
  const { success, skipped, removedAgentDirs = 0 } = answer ?? { success: false }
  if (success && skipped === false && removedAgentDirs > 0) {
    log(`首次初始化已清理 ${removedAgentDirs} 个历史 agent 目录，避免旧 DiriDuzu 模型残留影响对话。`)
  }
}

/** A gateway that is configured can go on without the answer of a slow service. For one that is not, only an answer can tell that there is no key. */
async function refreshOnboardingConfigFromServer({ isPatient }: { isPatient: boolean }): Promise<boolean> {
  const user = useUserStore()
  if (!user.isLoggedIn) return false
  const same = holdSession()
  const asked = getCurrentUserInfo().catch((error: unknown) => {
    same(undefined)
    if (isPatient) throw error
  })
  const answer = same(await (isPatient ? asked : Promise.race([asked, pause(IMPATIENT_MS)])))
  if (answer !== undefined) user.applyUserInfoPayload(buildMergedUserPayloadFromServer(answer))
  return user.hasOnboardingConfig
}

/** What the server leaves out keeps its present value, and so does the token whenever the server has none to give. */
export function buildMergedUserPayloadFromServer(answer: unknown): UnknownRecord {
  const user = useUserStore()
  const {
    token,
    userId,
    username,
    nickname,
    avatar,
    phone,
    inviteCode,
    needProfileConfig,
    llmApiKey,
    llmApiKeyPrefix,
    llmModelName,
    llmModelInput,
    llmContextWindow,
    llmMaxTokens,
    availableRewardPoints,
  } = user
  const served = readRecord(answer)
  return {
    userId,
    username,
    nickname,
    avatar,
    phone,
    inviteCode,
    needProfileConfig,
    llmApiKey,
    llmApiKeyPrefix,
    availableRewardPoints,
    modelName: llmModelName,
    llmModelName,
    modelInput: llmModelInput,
    llmModelInput,
    contextWindow: llmContextWindow,
    llmContextWindow,
    maxTokens: llmMaxTokens,
    llmMaxTokens,
    ...served,
    token: readText(served.token) || token,
  }
}

export async function redirectToLoginForMissingLlmApiKey(): Promise<void> {
  forbidDashboardEntry()
  await endSession(MISSING_LLM_API_KEY_LOGIN_REASON)
}
