import { launcher } from './launcher.ts'

/**
 * Values that are fixed when the client is built. A running host may hand over its own, so that a
 * client built once can be started against a service elsewhere.
 */
const built = import.meta.env

const readSetting = (host: string | number | undefined, value: unknown): string => String(host ?? value ?? '').trim()

/** Scheme and host of the maker's API; empty sends requests to the page's own origin. */
export const resolveApiBaseUrl = (): string =>
  readSetting(launcher().buildValues?.apiBaseUrl, built.VITE_API_BASE_URL).replace(/\/+$/, '')

/** The maker's model endpoint. */
export const resolveLlmApiBaseUrl = (): string =>
  readSetting(launcher().buildValues?.llmApiBaseUrl, built.VITE_LLM_API_BASE_URL)

export const resolveAppVersion = (): string =>
  readSetting(launcher().buildValues?.version, built.VITE_APP_VERSION) || '1.0.0'

export function resolveAppBuild(): number {
  const build = Number.parseInt(readSetting(launcher().buildValues?.build, built.VITE_APP_BUILD), 10)
  return build > 0 ? build : 1
}

/** The picture of the official account's QR code, on the maker's public image host. */
export const resolveOfficialAccountQrUrl = (): string =>
  readSetting(launcher().buildValues?.officialAccountQrUrl, built.VITE_OFFICIAL_ACCOUNT_QR_URL)
