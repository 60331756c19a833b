import { buildHost } from './buildHost.ts'
import { buildBridgeScript, buildPage } from './buildPage.ts'
import { packageGateway } from './packageGateway.ts'
import { packPresetAgents } from './packPresetAgents.ts'

/** Everything that the client needs to start. What has not changed is not built again. */
export async function build(): Promise<void> {
  await Promise.all([buildPage(), buildBridgeScript(), buildHost(), packageGateway(), packPresetAgents()])
}

if (import.meta.main) await build()
