import { normalizeClientConfigModelsCatalogPayload } from '#shared/models/catalogue.ts'
import { readRecord } from '#shared/values.ts'
import type { UnknownRecord } from '#shared/values.ts'
import { toast } from '../look/toast.ts'
import { getCurrentUserInfo } from '../service/account.ts'
import { resolveApiBaseUrl } from '../launcher/buildValues.ts'
import { launcher } from '../launcher/launcher.ts'
import { pageRouter } from '../launcher/pageRouter.ts'
import { useUserStore } from '../session/user.ts'

/** A slow service keeps nobody longer at the login for what the workbench can begin without. */
const PATIENCE_MS = 3000

/** Answers what the service said, unread. */
export type LoadModelCatalog = (modelType: 'text') => Promise<unknown>

/**
 * From a login payload, whichever way it came, to the setup screen. Fails with the given text when
 * it holds no session. Without a catalogue of the page's own the host fetches one.
 */
export async function finalizeLogin(
  payload: unknown,
  fallback: string,
  loadModelCatalog?: LoadModelCatalog,
): Promise<void> {
  const user = useUserStore()
  user.setNewUserStatus(false)
  user.applyLoginPayload(payload)
  if (!user.isLoggedIn) throw new Error(fallback)

  await Promise.race([
    completeSession(payload, loadModelCatalog),
    new Promise((resolve) => {
      setTimeout(resolve, PATIENCE_MS)
    }),
  ])
  // The token was refused meanwhile: no success must be shown for a session that is gone.
  if (!user.isLoggedIn) throw new Error(fallback)
  toast.success('登录成功，正在进入环境准备流程')
  await pageRouter().replace('/setup')
}

/** Profile and models: the login payload alone is enough to go on, and the host asks for models again. What comes late still counts. */
async function completeSession(payload: unknown, loadModelCatalog?: LoadModelCatalog): Promise<void> {
  const user = useUserStore()
  const { token } = user
  const catalog = loadModelCatalog?.('text').catch(() => undefined)
  const userInfo = await getCurrentUserInfo().catch(() => undefined)
  if (user.token !== token) return
  if (userInfo !== undefined) user.applyUserInfoPayload(mergeLoginPayloadWithUserInfo(payload, userInfo))
  // The user record may have brought a newer one.
  await handOverModelCatalog(catalog, user.token)
}

/** What the user record says wins, a blank or missing field leaves the login payload's. Only the user record knows new users. */
function mergeLoginPayloadWithUserInfo(payload: unknown, userInfo: unknown): UnknownRecord {
  const { isNewUser: _stale, ...merged } = readRecord(payload)
  for (const [field, value] of Object.entries(readRecord(userInfo))) {
    if (value != null && !(typeof value === 'string' && value.trim() === '')) merged[field] = value
  }
  return merged
}

/** The host keeps the catalogue for the gateway's configuration; a failure here never stops a sign-in. */
async function handOverModelCatalog(asked: Promise<unknown> | undefined, token: string): Promise<void> {
  const user = useUserStore()
  const catalog = await asked
  if (user.token !== token) return
  const sync = async (source: object) => {
    await launcher().syncClientConfigModels?.({ modelType: 'text', force: true, ...source })
  }
  try {
    if (catalog === undefined) throw new Error('no catalogue of the page')
    const [model] = normalizeClientConfigModelsCatalogPayload(catalog).models
    if (model) {
      user.$patch((state) => {
        state.llmModelName = model.id
        state.llmModelInput = [...model.input]
        state.llmContextWindow = model.contextWindow
        state.llmMaxTokens = model.maxTokens
      })
    }
    await sync({ catalog })
  } catch {
    await sync({ token, apiBaseUrl: resolveApiBaseUrl() }).catch(() => undefined)
  }
}
