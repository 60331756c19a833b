import { normalizeClientConfigModelsCatalogPayload } from '#shared/models/catalogue.ts'
import { readRecord, readText } from '#shared/values.ts'
import type { UnknownRecord } from '#shared/values.ts'
import { toast } from '../look/toast.ts'
import { getCurrentUserInfo } from '../service/account.ts'
import { resolveApiBaseUrl } from '../launcher/buildValues.ts'
import { launcher } from '../launcher/launcher.ts'
import { pageRouter } from '../launcher/pageRouter.ts'
import { useUserStore } from '../session/user.ts'

/** Answers what the service said, unread. */
export type LoadModelCatalog = (modelType: 'text') => Promise<unknown>

/**
 * From a login payload, whichever way it came, to the setup screen. Fails with the given text when
 * it holds no session. Without a catalogue of the page's own the host fetches one.
 */
export async function finalizeLogin(payload: unknown, fallback: string, loadModelCatalog?: LoadModelCatalog): Promise<void> {
  const user = useUserStore()
  user.setNewUserStatus(false)
  user.applyLoginPayload(payload)
  if (!user.isLoggedIn) throw new Error(fallback)

  try {
    user.applyUserInfoPayload(mergeLoginPayloadWithUserInfo(payload, await getCurrentUserInfo()))
  } catch {
    // The login payload alone is enough to go on.
  }
  await handOverModelCatalog(readText(readRecord(payload).token), loadModelCatalog)
  // The token was refused meanwhile: no success must be shown for a session that is gone.
  if (!user.isLoggedIn) throw new Error(fallback)
  toast.success('登录成功，正在进入环境准备流程')
  await pageRouter().replace('/setup')
}

/** What the user record says wins, a blank or missing field leaves the login payload's. Only the user record knows new users. */
export function mergeLoginPayloadWithUserInfo(payload: unknown, userInfo: unknown): UnknownRecord {
  const { isNewUser: _stale, ...merged } = readRecord(payload)
  for (const [field, value] of Object.entries(readRecord(userInfo))) {
    if (value != null && !(typeof value === 'string' && value.trim() === '')) merged[field] = value
  }
  return merged
}

/** The host keeps the catalogue for the gateway's configuration; a failure here never stops a sign-in. */
async function handOverModelCatalog(loginToken: string, loadModelCatalog?: LoadModelCatalog): Promise<void> {
  const user = useUserStore()
  const sync = launcher().syncClientConfigModels
  try {
    if (!loadModelCatalog) throw new Error('no catalogue of the page')
    const catalog = await loadModelCatalog('text')
    const [model] = normalizeClientConfigModelsCatalogPayload(catalog).models
    if (model) {
      user.$patch((state) => {
        state.llmModelName = model.id
        state.llmModelInput = [...model.input]
        state.llmContextWindow = model.contextWindow
        state.llmMaxTokens = model.maxTokens
      })
    }
    await sync?.({ modelType: 'text', force: true, catalog })
  } catch {
    await sync?.({ modelType: 'text', force: true, token: user.token || loginToken, apiBaseUrl: resolveApiBaseUrl() }).catch(() => undefined)
  }
}
