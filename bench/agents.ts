import fs from 'node:fs'
import path from 'node:path'
import { createGatewayClientFixture, startScriptedGateway } from '../test/gatewayClientFixture.ts'
import { invalidateAgentListCache, loadAgents } from '#host/agents/registry.ts'
import { loadDiriDuzuRuntimeConfig } from '#host/config/runtimeConfig.ts'
import { clientPaths } from '#host/core/clientHome.ts'

const AGENTS = 200
const SKILLS = 20
const RUNS = 30

async function median(run: () => Promise<unknown>): Promise<number> {
  const times: number[] = []
  for (let count = 0; count < RUNS; count++) {
    const start = performance.now()
    await run()
    times.push(performance.now() - start)
  }
  return times.sort((left, right) => left - right)[RUNS / 2]!
}

function writeAgent(id: string): object {
  const { WORKSPACES_DIR, AGENTS_DIR } = clientPaths()
  const workspace = path.join(WORKSPACES_DIR, id)
  const agentDir = path.join(AGENTS_DIR, id)
  for (let skill = 0; skill < SKILLS; skill++) {
    fs.mkdirSync(path.join(workspace, 'skills', `skill-${skill}`), { recursive: true })
    fs.writeFileSync(
      path.join(workspace, 'skills', `skill-${skill}`, 'SKILL.md'),
      `---\nname: skill-${skill}\ndescription: Does its work.\n---\n`,
    )
  }
  fs.writeFileSync(
    path.join(workspace, 'quelvar.json'),
    JSON.stringify({
      launcher: { agentList: { createdAt: 1, lastUsedAt: 2 } },
      newSessionProfileSummary: { name: id },
    }),
  )
  fs.mkdirSync(path.join(agentDir, 'sessions'), { recursive: true })
  // The gateway keeps each session's skills in its store.
  const skillsSnapshot = {
    prompt: 'Use these skills when they fit. '.repeat(SKILLS * 5),
    skills: Array.from({ length: SKILLS }, (_, at) => ({ name: `skill-${at}` })),
  }
  fs.writeFileSync(
    path.join(agentDir, 'sessions', 'sessions.json'),
    JSON.stringify({ [`agent:${id}:main`]: { updatedAt: 3, skillsSnapshot } }),
  )
  return { id, name: id, workspace, agentDir, identity: { name: id, avatar: 'https://static.example/a.png' } }
}

/** What the page waits for when it opens, and after every change of an agent. */
export async function run(): Promise<
  Array<{ name: string; value: number; unit: string; yardstick?: { name: string; value: number }; aim?: string }>
> {
  const client = createGatewayClientFixture({ now: Date.now })
  const list = Array.from({ length: AGENTS }, (_, at) => writeAgent(`agent-${at}`))
  const gateway = await startScriptedGateway(({ method }) =>
    method === 'agents.list' ? { defaultId: 'main', agents: list } : undefined,
  )
  try {
    client.writeConfig({
      gateway: { mode: 'local', port: gateway.port, auth: { mode: 'token', token: 'x' } },
      agents: { list },
    })
    if ((await loadAgents()).length !== AGENTS + 1) throw new Error('the list is not whole')
    const cold = await median(() => {
      invalidateAgentListCache()
      return loadAgents()
    })
    const files = await median(async () => {
      loadDiriDuzuRuntimeConfig()
      for (let at = 0; at < AGENTS; at++) {
        JSON.parse(fs.readFileSync(path.join(clientPaths().WORKSPACES_DIR, `agent-${at}`, 'quelvar.json'), 'utf8'))
        JSON.parse(
          fs.readFileSync(path.join(clientPaths().AGENTS_DIR, `agent-${at}`, 'sessions', 'sessions.json'), 'utf8'),
        )
      }
    })
    return [
      {
        name: `list ${AGENTS} agents with ${SKILLS} skills each, cold`,
        value: cold,
        unit: 'ms',
        aim: 'under 100 ms',
        yardstick: { name: 'reading the same files alone', value: files },
      },
      { name: 'the same list, warm', value: await median(() => loadAgents()), unit: 'ms', aim: 'under 5 ms' },
    ]
  } finally {
    await gateway.stop()
    client.release()
  }
}
