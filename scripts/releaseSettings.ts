import { readFileSync } from 'node:fs'
import path from 'node:path'
import type { Plugin } from 'vite'
import type { SETTINGS } from '../src/host/core/release.ts'
import { ROOT } from './prepare.mjs'

/** Every text in it is a setting of the same name, with the value that holds until somebody sets another. */
const BUILD_SETTINGS = path.join(ROOT, 'src/shared/buildSettings.ts')
const SETTING = /^export const ([A-Z_]+) = ('[^'\n]*'|`[^`\n]*`)$/gm

type Env = Record<string, string | undefined>
const readEnv = (env: Env, name: string) => env[name]?.trim() ?? ''

/** The build settings with what the environment names in place of their own texts. */
export const fillInSettings = (source = readFileSync(BUILD_SETTINGS, 'utf8'), env: Env = process.env): string =>
  source.replace(SETTING, (line, name: string) =>
    readEnv(env, name) ? `export const ${name} = ${JSON.stringify(readEnv(env, name))}` : line,
  )

export const releaseSettings: Plugin = {
  name: 'quelvar:release-settings',
  enforce: 'pre',
  transform: {
    filter: { id: /\/src\/shared\/buildSettings\.ts$/ },
    handler: (code) => ({ code: fillInSettings(code), map: null }),
  },
}

/** What a build depends on besides its sources. */
export const describeSettings = (env: Env = process.env): string[] =>
  [...readFileSync(BUILD_SETTINGS, 'utf8').matchAll(SETTING)].map(([, name]) => `${name}=${readEnv(env, name!)}`)

/** Settings without any value of their own. Others follow from an address that is set, or name a public service. */
const WITHOUT_DEFAULT: ReadonlyArray<(typeof SETTINGS)[number]> = [
  'IM_WS_ENDPOINT',
  'IM_WS_PASSWORD',
  'QUELVAR_WORKFLOWS',
  'QUELVAR_OFFICIAL_ACCOUNT_QR_URL',
  'QUELVAR_SKILLHUB_URL',
]
/** The version manager is never loaded while its commit is not named. */
const UNUSED = ['NODE_VERSION_MANAGER_SOURCE']

/** The addresses without which a client would blame its user's network. */
export function listMissingSettings(env: Env = process.env): string[] {
  const addresses = [...fillInSettings(undefined, env).matchAll(SETTING)]
    .filter(([, , value]) => value!.includes('.example'))
    .map(([, name]) => name!)
  return [
    ...addresses.filter((name) => !UNUSED.includes(name)),
    ...WITHOUT_DEFAULT.filter((name) => !readEnv(env, name)),
  ]
}
