import fs from 'node:fs'
import path from 'node:path'
import { clientPaths } from '#host/core/clientHome.ts'
import { machine, type Machine } from '#host/core/machine.ts'
import { createHostFixture } from './hostFixture.ts'

/** A test machine whose client has its two gateway plugins, so that the gateway's configuration can be saved. */
export function createConfigFixture(changes: Partial<Machine> = {}) {
  const fixture = createHostFixture(changes)
  for (const name of ['browser', 'agent-policy']) {
    const folder = path.join(machine().workDir, 'resources', name, 'plugin')
    fs.mkdirSync(folder, { recursive: true })
    fs.writeFileSync(path.join(folder, 'diriduzu.plugin.json'), '{}')
  }
  const configPath = clientPaths().DIRIDUZU_RUNTIME_CONFIG_PATH
  return {
    ...fixture,
    configPath,
    readConfig: () => JSON.parse(fs.readFileSync(configPath, 'utf8')),
    writeConfig(content: unknown) {
      fs.mkdirSync(path.dirname(configPath), { recursive: true })
      fs.writeFileSync(configPath, typeof content === 'string' ? content : JSON.stringify(content, null, 2))
    },
  }
}
