import { defineStore } from 'pinia'
import { resolveApplicationId } from './definitions.ts'
import type { ApplicationRecord } from './definitions.ts'

const createWorkspace = () => ({
  activeApplication: null as ApplicationRecord | null,
  /** The address at which the open application runs. */
  launchUrl: '',
  minimized: false,
  /** Waits for its subscription or authorization. */
  pendingApplication: null as ApplicationRecord | null,
  authorizationVisible: false,
  preparing: false,
  authorizing: false,
})

/** The one outside application that is open in the workbench. */
export const useApplicationWorkspaceStore = defineStore('application-workspace', {
  state: () => ({
    ...createWorkspace(),
    /** Lists of applications load again when it changes. */
    subscriptionRevision: 0,
    lastSubscribedAppId: '',
    /** An action that finds it changed was overtaken by a close, and drops its result. */
    operationRevision: 0,
  }),
  getters: {
    isOpen: (state) => state.activeApplication !== null && state.launchUrl !== '',
    activeApplicationId: (state) => (state.activeApplication ? resolveApplicationId(state.activeApplication) : ''),
  },
  actions: {
    cancelAuthorization() {
      if (this.authorizing) return
      this.authorizationVisible = false
      this.pendingApplication = null
    },
    markSubscriptionsChanged(ids: unknown) {
      this.lastSubscribedAppId = [ids].flat().map((id) => String(id ?? '').trim()).find(Boolean) ?? ''
      this.subscriptionRevision += 1
    },
    minimize() {
      if (this.isOpen) this.minimized = true
    },
    restore() {
      if (this.isOpen) this.minimized = false
    },
    close() {
      this.operationRevision += 1
      this.$patch((state) => { Object.assign(state, createWorkspace()) })
    },
    resetSession() {
      this.close()
      this.$patch({ subscriptionRevision: 0, lastSubscribedAppId: '' })
    },
  },
})
