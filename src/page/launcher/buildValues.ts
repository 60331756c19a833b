import type { BuildValues } from '#bridge/index.ts'
import { PUBLIC_SHARE_URL_HOST } from '#shared/buildSettings.ts'
import { launcher } from './launcher.ts'

/**
 * Values that are fixed when the client is built. The running host may hand over its own, so that a
 * client built once can be started against a service elsewhere.
 */
const readSetting = (name: keyof BuildValues, built: string | undefined): string =>
  String(launcher().buildValues?.[name] ?? built ?? '').trim()

/** Scheme and host of the maker's API; empty sends requests to the page's own origin. */
export const resolveApiBaseUrl = (): string =>
  readSetting('apiBaseUrl', import.meta.env.VITE_API_BASE_URL).replace(/\/+$/, '')

/** The maker's model endpoint. */
export const resolveLlmApiBaseUrl = (): string => readSetting('llmApiBaseUrl', import.meta.env.VITE_LLM_API_BASE_URL)

export const resolveAppVersion = (): string => readSetting('version', import.meta.env.VITE_APP_VERSION) || '1.0.0'

export function resolveAppBuild(): number {
  const build = Number.parseInt(readSetting('build', import.meta.env.VITE_APP_BUILD), 10)
  return build > 0 ? build : 1
}

/** The picture of the official account's QR code, on the maker's public image host. */
export const resolveOfficialAccountQrUrl = (): string =>
  readSetting('officialAccountQrUrl', import.meta.env.VITE_OFFICIAL_ACCOUNT_QR_URL)

/** Scheme and host under which whatever is shared can be read by everybody. */
export const resolvePublicShareUrlHost = (): string =>
  readSetting('publicShareUrlHost', PUBLIC_SHARE_URL_HOST).replace(/\/+$/, '')

/** The outside market of skills that the skills page leads to. */
export const resolveSkillhubUrl = (): string => readSetting('skillhubUrl', import.meta.env.VITE_SKILLHUB_URL)

/** The socket of messages between people; empty in a build that has none. */
export const resolveMessagingEndpoint = (): string =>
  readSetting('messagingEndpoint', import.meta.env.VITE_IM_WS_ENDPOINT)
export const resolveMessagingPassword = (): string =>
  readSetting('messagingPassword', import.meta.env.VITE_IM_WS_PASSWORD)

/** The package of the one skill that a build without a service can install; empty when there is none. */
export const resolveBuiltInSkillPackageUrl = (): string => import.meta.env.VITE_BUILT_IN_SKILL_PACKAGE_URL?.trim() ?? ''
