import { readFileSync } from 'node:fs'
import path from 'node:path'
import { CODE_FOLDER } from './clientHome.ts'
import { safeParseJson } from './looseJson.ts'
import { machine } from './machine.ts'

/** What a release sets. Without a value, the client keeps what `shared/buildSettings.ts` says. */
export const SETTINGS = [
  'VITE_API_BASE_URL',
  'VITE_LLM_API_BASE_URL',
  'CLIENT_STATIC_CONFIG_URL',
  'RECOMMENDED_SKILLS_PACKAGE_URL',
  'PUBLIC_SHARE_URL_HOST',
  'ALIYUN_NLS_URL',
  'IM_WS_ENDPOINT',
  'IM_WS_PASSWORD',
  'QUELVAR_WORKFLOWS',
  'QUELVAR_OFFICIAL_ACCOUNT_QR_URL',
  'QUELVAR_SKILLHUB_URL',
  'DUZUHUB_SITE',
  'WEIXIN_DEFAULT_BASE_URL',
  'FEISHU_ACCOUNTS_URL',
  'LARK_ACCOUNTS_URL',
  'FEISHU_OPEN_URL',
  'LARK_OPEN_URL',
] as const
type Settings = Partial<Record<(typeof SETTINGS)[number], string>>
/** Only a package has settings of its own. */
type Release = { version: string; settings?: Settings }

let release: Release | undefined
export const readRelease = (): Release =>
  (release ??= JSON.parse(readFileSync(path.join(CODE_FOLDER, 'package.json'), 'utf8')) as Release)

/**
 * A run from the source tree takes its settings from the environment. A package brings them along: variables of the same
 * names may belong to a project of the user's, whose service would get the login token, and whose programs, started from
 * here, must find them as they are. To try a package, QUELVAR_SETTINGS holds other settings, as JSON.
 */
export function readSetting(name: keyof Settings): string {
  const { env } = machine()
  const own = readRelease().settings
  const settings: Settings = own ? { ...own, ...(safeParseJson(env.QUELVAR_SETTINGS ?? '') as Settings | null) } : env
  return settings[name]?.trim() ?? ''
}
