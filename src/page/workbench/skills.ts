/** The skills of this machine and of the catalogue, and everything that changes them. */
import type { ActiveAgent, AgentList } from '../agents/slices.ts'
import { useDialogFlag } from '../look/dialogFlag.ts'
import { toast } from '../look/toast.ts'
import type { Onboarding } from '../session/slices.ts'
import { useActiveAgentSkills } from '../skills/activeAgentSkills.ts'
import { useSkillDetails } from '../skills/details.ts'
import { useSkillInstall } from '../skills/install.ts'
import { useInstalledSkills } from '../skills/installedSkills.ts'
import { useInstallScope } from '../skills/installScope.ts'
import { useSkillCatalogue } from '../skills/plaza.ts'
import { usePrivateSkillUsage } from '../skills/privateUsage.ts'
import { useSkillRemoval } from '../skills/remove.ts'
import {
  activeAgentSkillsSlice,
  installedSkillsSlice,
  skillCatalogueSlice,
  skillDialogsSlice,
  skillInstallingSlice,
} from '../skills/slices.ts'
import { useSkillUpdates, type TakeTurn } from '../skills/updates.ts'

export interface SkillsNeeds {
  agent: ActiveAgent
  agentList: () => AgentList
  onboarding: Onboarding
  /** The agent's open chat is sending, stopping or beginning anew. */
  isOccupied(): boolean
  /** Packages that were dropped on the composer are being installed. */
  isInstallingDropped(): boolean
  /** For what covers the workbench by itself. */
  takeTurn: TakeTurn
}

export function lendSkills({
  agent,
  agentList,
  onboarding: { completeOnboardingTask },
  isOccupied,
  isInstallingDropped,
  takeTurn,
}: SkillsNeeds) {
  const refreshCatalogue = () => Promise.all([catalogue.refreshOfficialSkillTypes(), catalogue.refreshOfficialSkills()])
  const installed = useInstalledSkills({ completeOnboardingTask, refreshCatalogue })
  const catalogue = useSkillCatalogue(installed)
  const activeSkills = useActiveAgentSkills({ agent, isOccupied, globalSkills: () => installed.globalSkills.value })
  const agents = () => agentList().agents.value
  const shared = { agent, agents, installed, catalogue, activeSkills }

  const details = useSkillDetails(shared)
  const usage = usePrivateSkillUsage(installed, details)
  const install = useSkillInstall({ ...shared, completeOnboardingTask, isInstallingDropped })
  const scope = useInstallScope({ ...shared, ...install })
  const removal = useSkillRemoval({ ...shared, details, usage })
  const updates = useSkillUpdates({ ...shared, ...install, takeTurn })

  const showAgentPrivateSkillsDialog = useDialogFlag(() => import('../skills/AgentPrivateSkillsDialog.vue'))
  function openAgentPrivateSkillsDialog(): void {
    if (!agent.activeAgentId.value) return toast.warning('请先选择一个智能体')
    showAgentPrivateSkillsDialog.value = true
    void activeSkills.loadActiveAgentSkills()
  }

  activeAgentSkillsSlice.lend(activeSkills)
  installedSkillsSlice.lend(installed)
  skillCatalogueSlice.lend(catalogue)
  skillInstallingSlice.lend({ ...install, ...scope, ...removal, ...updates })
  skillDialogsSlice.lend({
    ...details,
    ...scope,
    ...usage,
    ...removal,
    showAgentPrivateSkillsDialog,
    openAgentPrivateSkillsDialog,
    closeAgentPrivateSkillsDialog: () => {
      showAgentPrivateSkillsDialog.value = false
    },
  })

  return {
    activeSkills,
    installed,
    install,
    /** What the skills page shows is read again. */
    async refreshSkills(): Promise<void> {
      await installed.refreshLocalSkillVersionIndex()
      await refreshCatalogue()
    },
    /** The skills' entry in the spine was chosen. */
    async handleSkillsChosen(): Promise<void> {
      await installed.refreshLocalSkillVersionIndex()
      await catalogue.refreshOfficialSkills()
      await updates.promptInstalledSkillUpdates({ checkOptions: { bootstrap: true, lowPriority: true } })
    },
    /** Some time after the start. */
    async checkForUpdates(): Promise<void> {
      await installed.refreshLocalSkillVersionIndex({ bootstrap: true, lowPriority: true })
      await updates.promptInstalledSkillUpdates({ checkOptions: { lowPriority: true } })
    },
  }
}
