import type { PresetInstallRequest } from '#bridge/agents.ts'
import type { OfficialAgent } from '#shared/officialAgents.ts'

/** What the host needs to bring one colleague. */
export const buildPresetRequest = ({
  agentId,
  agentName,
  packageUrl,
  icon,
  latestVersionId,
  intro,
  tags,
  scenes,
}: OfficialAgent): PresetInstallRequest => ({
  agentId: agentId.trim(),
  displayName: agentName.trim(),
  packageUrl,
  avatar: icon,
  icon,
  latestVersionId,
  intro,
  tags: [...tags],
  scenes: [...scenes],
})
