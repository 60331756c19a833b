/** Before a skill of the catalogue is installed the user says for whom. */
import { reactive, shallowRef, watch } from 'vue'
import { useDialogFlag } from '../look/dialogFlag.ts'
import { toast } from '../look/toast.ts'
import type { SkillInstallNeeds, SkillInstallState } from './install.ts'
import type { CatalogueSkill, SkillDialogs } from './slices.ts'

/**
 * The agents serve to fill in the form, while the install itself is left to executeSkillInstall.
 */
type Needs = Pick<SkillInstallNeeds, 'agent' | 'agents'> & Pick<SkillInstallState, 'executeSkillInstall'>

/**
 * installRecommendedSkill notes the skill and opens the dialog, confirmSkillInstallTarget hands
 * the choice on, and closing by whatever way clears both.
 */
export function useInstallScope({ agent, agents, executeSkillInstall }: Needs) {
  const showSkillInstallScopeDialog = useDialogFlag(() => import('./SkillInstallScopeDialog.vue'))
  const pendingSkillInstall = shallowRef<CatalogueSkill>()
  const skillInstallScopeForm: SkillDialogs['skillInstallScopeForm'] = reactive({ scope: 'global', agentId: '' })
  // Fills the same reactive object instead of replacing it, so that whoever holds the form sees
  // the change. The active agent is suggested, else the first in the list, else none.
  const resetForm = () =>
    Object.assign(skillInstallScopeForm, {
      scope: 'global',
      agentId: agent.activeAgentId.value || agents()[0]?.id || '',
    })

  const closeSkillInstallScopeDialog = () => {
    showSkillInstallScopeDialog.value = false
  }
  // Watches the flag, so a closing from within the dialog counts too. It runs in the same step as
  // the change, so no code meets a closed dialog with a skill still waiting.
  watch(
    showSkillInstallScopeDialog,
    (isShown) => {
      if (isShown) return
      pendingSkillInstall.value = undefined
      resetForm()
    },
    { flush: 'sync' },
  )

  return {
    showSkillInstallScopeDialog,
    pendingSkillInstall,
    skillInstallScopeForm,
    closeSkillInstallScopeDialog,
    installRecommendedSkill(skill: CatalogueSkill): void {
      // The skill and a fresh form are in place before the dialog appears.
      pendingSkillInstall.value = skill
      resetForm()
      showSkillInstallScopeDialog.value = true
    },
    /** After a failure the dialog stays with its choice. */
    async confirmSkillInstallTarget(): Promise<void> {
      // Skill and choice are read before the install is awaited, so later changes to the form do
      // not touch the one under way.
      const skill = pendingSkillInstall.value
      const { scope, agentId } = skillInstallScopeForm
      if (!skill) return
      // The dialog stays open here, so that the user can still pick an agent.
      if (scope === 'agent' && !agentId) {
        toast.warning('请选择要安装私有技能的智能体')
        return
      }
      // Another skill may wait there by the time this one is installed.
      if (
        (await executeSkillInstall(skill, { scope, agentId: scope === 'agent' ? agentId : '' })) &&
        pendingSkillInstall.value === skill
      )
        closeSkillInstallScopeDialog()
    },
  }
}
