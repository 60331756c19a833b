import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import JSON5 from 'json5'
import { clientPaths } from '#host/core/clientHome.ts'
import { useMachine } from '#host/core/machine.ts'
import {
  loadDiriDuzuRuntimeConfig,
  updateRuntimeConfig,
  willSaveDiriDuzuRuntimeConfig,
} from '#host/config/runtimeConfig.ts'

const AGENTS = 200
const RUNS = 60

function median(run: () => unknown): number {
  const times = Array.from({ length: RUNS }, () => {
    const start = performance.now()
    run()
    return performance.now() - start
  })
  return times.sort((left, right) => left - right)[RUNS / 2]!
}

const agent = (at: number) => ({
  id: `agent-${at}`,
  name: `Agent ${at}`,
  workspace: `/home/user/.quelagent/workspaces/agent-${at}`,
  agentDir: `/home/user/.quelagent/agents/agent-${at}`,
  identity: { name: `Agent ${at}`, emoji: '🦊', theme: 'calm', avatar: `avatars/${at}.png` },
  model: `custom-api/model-${at % 20}`,
  contextTokens: 200_000,
  tools: { alsoAllow: ['browser'], profile: 'coding' },
})

/** What every load of the agents costs the host: read the configuration, apply all policies, compare. */
export async function run(): Promise<
  Array<{ name: string; value: number; unit: string; yardstick?: { name: string; value: number }; aim?: string }>
> {
  const home = fs.mkdtempSync(path.join(os.tmpdir(), 'quelvar-bench-'))
  for (const name of ['browser', 'agent-policy']) {
    fs.mkdirSync(path.join(home, 'resources', name, 'plugin'), { recursive: true })
    fs.writeFileSync(path.join(home, 'resources', name, 'plugin', 'diriduzu.plugin.json'), '{}')
  }
  const goBack = useMachine({ homeDir: home, workDir: home })
  try {
    const models = Array.from({ length: 20 }, (_, at) => ({
      id: `model-${at}`,
      name: `Model ${at}`,
      input: ['text'],
      contextWindow: 200_000,
      maxTokens: 50_000,
    }))
    updateRuntimeConfig((config) => {
      Object.assign(config, {
        agents: { list: Array.from({ length: AGENTS }, (_, at) => agent(at)) },
        models: { providers: { 'custom-api': { models } } },
      })
    })
    const text = fs.readFileSync(clientPaths().DIRIDUZU_RUNTIME_CONFIG_PATH, 'utf8')
    const value = median(() => {
      const config = loadDiriDuzuRuntimeConfig()
      if (willSaveDiriDuzuRuntimeConfig(config, config))
        throw new Error('the policies changed a configuration that they had prepared')
    })
    return [
      {
        name: `configuration with ${AGENTS} agents: load, apply all policies, compare`,
        value,
        unit: 'ms',
        aim: 'under 20 ms',
        yardstick: { name: 'reading the same text as JSON5 alone', value: median(() => JSON5.parse(text)) },
      },
    ]
  } finally {
    goBack()
    fs.rmSync(home, { recursive: true })
  }
}
