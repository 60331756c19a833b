import { createHash } from 'node:crypto'
import path from 'node:path'
import { readRecord, readText } from '#shared/values.ts'
import { readEnvKeyMap } from '../config/envFile.ts'
import { listOfficeModelHosts } from '../config/officeModels.ts'
import { clientPaths } from '../core/clientHome.ts'
import { machine } from '../core/machine.ts'
import { readRelease } from '../core/release.ts'
import { readJsonFileSafe, writeJsonFileWithTrailingNewline } from '../core/stateFiles.ts'

/**
 * A gateway gets the account's key at its start and hands it to every command that an agent runs. It goes on running after
 * its client, so the next client has to know for whom it was started.
 */
const stateFile = () => path.join(clientPaths().BRIMLET_HOME, 'gateway-account.json')
const nameSecret = (text = '') => createHash('sha256').update(text).digest('hex').slice(0, 16)
const nameAccount = () => nameSecret(readEnvKeyMap().get('CUSTOM_API_KEY'))

/** An office's proxy leads nowhere at home, and the gateway keeps the one that it was started with, and what is not for it. */
function nameProxy(): string {
  const { NODE_USE_ENV_PROXY, http_proxy, https_proxy } = machine().env
  return NODE_USE_ENV_PROXY ? nameSecret([http_proxy, https_proxy, ...listOfficeModelHosts()].join(' ')) : ''
}

/**
 * Each installation of the gateway has its own instant; one that runs in place of the package has none. Its plugins come
 * with the client, and are brought up to date only before it starts.
 */
const nameRuntime = () => {
  const { installedAt } = readRecord(readJsonFileSafe(clientPaths().BRIMLET_NODE_RUNTIME_STATE_PATH, {}))
  return [readRelease().version, readText(installedAt), nameProxy()].filter(Boolean).join(' ')
}

export const noteServedAccount = (): void =>
  writeJsonFileWithTrailingNewline(stateFile(), { account: nameAccount(), runtime: nameRuntime() })

export function servesAnotherAccount(): boolean {
  const { account } = readRecord(readJsonFileSafe(stateFile(), {}))
  return account !== undefined && account !== nameAccount()
}

/**
 * An update came after its start: it would go on as the old version, with modules of the new one where it loads them later.
 * So did another way to the network.
 */
export function runsReplacedRuntime(): boolean {
  const { account, runtime } = readRecord(readJsonFileSafe(stateFile(), {}))
  return account !== undefined && readText(runtime) !== nameRuntime()
}
