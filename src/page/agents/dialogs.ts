import { reactive, ref } from 'vue'
import { resolveAgentName, resolveAgentPicture } from './agentFace.ts'
import type { AgentDialogs, AgentEditForm, AgentForm } from './slices.ts'

/** Until the menu from which a dialog is opened has given the focus back: it returns there in the end. */
export const MENU_CLOSES_MS = 20

const EMPTY_FORM: AgentForm = { displayName: '', avatar: '', responsibilities: '' }
const EMPTY_EDIT_FORM: AgentEditForm = { agentId: '', displayName: '', avatar: '' }

/** The dialogs in which agents are made, edited and hired: which one is open, and what stands in it. */
export function useAgentDialogs() {
  const agentForm = reactive({ ...EMPTY_FORM })
  const agentEditForm = reactive({ ...EMPTY_EDIT_FORM })
  const showAgentEditDialog = ref(false)
  const showPresetAgentDialog = ref(false)
  const presetAgentDialogMode = ref<'install' | 'intro'>('install')
  const presetAgentDialogInitialAgentId = ref('')

  const openPresetDialog =
    (mode: 'install' | 'intro') =>
    (agentId = '') => {
      presetAgentDialogMode.value = mode
      presetAgentDialogInitialAgentId.value = agentId.trim()
      showPresetAgentDialog.value = true
    }

  return {
    showAgentDialog: ref(false),
    agentForm,
    resetAgentForm: () => {
      Object.assign(agentForm, EMPTY_FORM)
    },
    showAgentEditDialog,
    agentEditForm,
    openEditAgentDialog(agent) {
      // What can be shown; `saveAgentIdentity` knows how it is stored.
      Object.assign(agentEditForm, {
        agentId: agent.id,
        displayName: resolveAgentName(agent),
        avatar: resolveAgentPicture(agent),
      })
      showAgentEditDialog.value = true
    },
    resetAgentEditForm: () => {
      Object.assign(agentEditForm, EMPTY_EDIT_FORM)
    },
    showPresetAgentDialog,
    presetAgentDialogMode,
    presetAgentDialogInitialAgentId,
    openPresetAgentInstallDialog: openPresetDialog('install'),
    openPresetAgentIntroDialog: openPresetDialog('intro'),
  } satisfies AgentDialogs
}
