import { createHash } from 'node:crypto'
import path from 'node:path'
import { readRecord } from '#shared/values.ts'
import { readEnvKeyMap } from '../config/envFile.ts'
import { clientPaths } from '../core/clientHome.ts'
import { readJsonFileSafe, writeJsonFileWithTrailingNewline } from '../core/stateFiles.ts'

/**
 * A gateway gets the account's key at its start and hands it to every command that an agent runs. It goes on running after
 * its client, so the next client has to know for whom it was started.
 */
const stateFile = () => path.join(clientPaths().BRIMLET_HOME, 'gateway-account.json')
const nameAccount = () => createHash('sha256').update(readEnvKeyMap().get('CUSTOM_API_KEY') ?? '').digest('hex').slice(0, 16)

export const noteServedAccount = (): void => writeJsonFileWithTrailingNewline(stateFile(), { account: nameAccount() })

export function servesAnotherAccount(): boolean {
  const { account } = readRecord(readJsonFileSafe(stateFile(), {}))
  return account !== undefined && account !== nameAccount()
}
