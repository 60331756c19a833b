/** The dialog that shows which agents have a private skill, and from whom it shall go. */
import { ref, shallowRef, watch } from 'vue'
import { useDialogFlag } from '../look/dialogFlag.ts'
import type { SkillDetailsState } from './details.ts'
import { normalizeInstalledSkillEntry } from './installedRecords.ts'
import type { InstalledSkillsState } from './installedSkills.ts'
import type { InstalledSkill, PrivateSkill, SkillDialogs } from './slices.ts'

export function usePrivateSkillUsage(
  installed: Pick<InstalledSkillsState, 'privateSkillSummaries'>,
  details: Pick<SkillDetailsState, 'selectInstalledSkill'>,
) {
  const showPrivateSkillUsageDialog = useDialogFlag(() => import('./PrivateSkillUsageDialog.vue'))
  const activePrivateSkillUsage = shallowRef<InstalledSkill>()
  const privateSkillSelectedAgentIds = ref<string[]>([])
  const listAgentIds = () => activePrivateSkillUsage.value?.agentsUsing.map(({ id }) => id.trim()).filter(Boolean) ?? []

  watch(
    showPrivateSkillUsageDialog,
    (isShown) => {
      if (isShown) return
      activePrivateSkillUsage.value = undefined
      privateSkillSelectedAgentIds.value = []
    },
    { flush: 'sync' },
  )

  return {
    showPrivateSkillUsageDialog,
    activePrivateSkillUsage,
    privateSkillSelectedAgentIds,
    openPrivateSkillUsageDialog(skill: PrivateSkill): void {
      const entry = normalizeInstalledSkillEntry(skill, { scope: 'agent' })
      details.selectInstalledSkill(entry.itemKey)
      activePrivateSkillUsage.value = entry
      privateSkillSelectedAgentIds.value = []
      showPrivateSkillUsageDialog.value = true
    },
    closePrivateSkillUsageDialog: () => {
      showPrivateSkillUsageDialog.value = false
    },
    selectAllPrivateSkillAgents: () => {
      privateSkillSelectedAgentIds.value = listAgentIds()
    },
    clearPrivateSkillAgentSelection: () => {
      privateSkillSelectedAgentIds.value = []
    },
    /** After a removal: who still has the skill. Nobody closes the dialog. */
    syncActivePrivateSkillUsage(slug: string): void {
      if (activePrivateSkillUsage.value?.slug !== slug) return
      const summary = installed.privateSkillSummaries.value.find((skill) => skill.slug === slug)
      activePrivateSkillUsage.value = summary && normalizeInstalledSkillEntry(summary, { scope: 'agent' })
      if (!summary) showPrivateSkillUsageDialog.value = false
      privateSkillSelectedAgentIds.value = privateSkillSelectedAgentIds.value.filter((id) =>
        listAgentIds().includes(id),
      )
    },
  } satisfies Partial<SkillDialogs> & Record<string, unknown>
}
export type PrivateSkillUsage = ReturnType<typeof usePrivateSkillUsage>
