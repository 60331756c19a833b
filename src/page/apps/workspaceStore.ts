import { defineStore } from 'pinia'
import { computed, reactive, ref, toRefs } from 'vue'
import { readText } from '#shared/values.ts'
import { askToConfirm } from '../look/confirm.ts'
import { onSignOut } from '../session/signOutResets.ts'
import { authorizeApplication, fetchApplicationMarketDetail, subscribeApplication } from './applicationApi.ts'
import { expectApplicationId, isApplicationSubscriptionAccessError, isPaidApplication, resolveApplicationId, type ApplicationRecord } from './definitions.ts'
import { isApplicationDetail, mergeSubscriptionResult, type ApplicationDetail } from './records.ts'

const createWorkspace = () => ({
  activeApplication: null as ApplicationDetail | null,
  /** The address at which the open application runs. */
  launchUrl: '',
  minimized: false,
  /** Waits for its subscription or authorization. */
  pendingApplication: null as ApplicationDetail | null,
  preparing: false,
  authorizing: false,
})

export type OpenOutcome =
  | { status: 'cancelled' | 'busy' }
  | { status: 'already-open' | 'switch-cancelled' | 'subscription-required' | 'opened'; application: ApplicationDetail }
type Revision = { /** From before a wait of the caller's own, such as a payment. */ expectedRevision?: number }

/** The one outside application that is open in the workbench. */
export const useApplicationWorkspaceStore = defineStore('application-workspace', () => {
  const workspace = reactive(createWorkspace())
  /** The question whether the pending application may know its user. */
  const authorizationVisible = ref(false)
  /** Raised whenever the open application begins anew, also at the address that it had. */
  const launches = ref(0)
  /** Lists of applications load again when it changes. */
  const subscriptionRevision = ref(0)
  const lastSubscribedAppId = ref('')
  /** An action that finds it changed was overtaken by a close, and drops its result. */
  const operationRevision = ref(0)

  const isOpen = computed(() => workspace.activeApplication !== null && workspace.launchUrl !== '')
  const activeApplicationId = computed(() => (workspace.activeApplication ? resolveApplicationId(workspace.activeApplication) : ''))

  /** Undefined when the application was closed meanwhile: nobody waits for the answer then, nor for its failure. */
  async function unlessClosed<Answer>(expected: number, answer: Promise<Answer>): Promise<Answer | undefined> {
    const isCurrent = () => operationRevision.value === expected
    try {
      const answered = await answer
      return isCurrent() ? answered : undefined
    } catch (error) {
      if (isCurrent()) throw error
      return undefined
    }
  }
  /** A flag that a close has lowered may be another action's by now. */
  async function during<Answer>(flag: 'preparing' | 'authorizing', expected: number, run: () => Promise<Answer>): Promise<Answer> {
    workspace[flag] = true
    try {
      return await run()
    } finally {
      if (operationRevision.value === expected) workspace[flag] = false
    }
  }

  const askToSwitch = (from: ApplicationRecord, to: ApplicationRecord) => askToConfirm({
    title: '切换应用？', confirmText: '切换应用', cancelText: '保留当前应用',
    text: `当前正在运行「${readText(from.name) || '当前应用'}」。同时只能打开一个应用，继续后将切换到「${readText(to.name) || '新应用'}」。`,
  })

  /** Opens an application, or leads to what it needs first. */
  async function requestOpen(application: ApplicationRecord, { expectedRevision = operationRevision.value }: Revision = {}): Promise<OpenOutcome> {
    if (operationRevision.value !== expectedRevision) return { status: 'cancelled' }
    if (workspace.preparing || workspace.authorizing) return { status: 'busy' }
    const appId = expectApplicationId(application)
    const running = isOpen.value ? workspace.activeApplication : null
    if (running && activeApplicationId.value === appId) {
      restore()
      return { status: 'already-open', application: running }
    }
    return during('preparing', expectedRevision, async () => {
      const mayOpen = running ? await unlessClosed(expectedRevision, askToSwitch(running, application)) : true
      if (mayOpen === false) return { status: 'switch-cancelled', application: running! }
      const detail = mayOpen && await unlessClosed(expectedRevision, resolveMarketDetail(application))
      if (!detail) return { status: 'cancelled' }
      if (!detail.subscribed) {
        workspace.pendingApplication = detail
        authorizationVisible.value = true
        return { status: 'subscription-required', application: detail }
      }
      return await authorizeAndOpen(detail, { expectedRevision }) ? { status: 'opened', application: detail } : { status: 'cancelled' }
    })
  }

  async function resolveMarketDetail(application: ApplicationRecord): Promise<ApplicationDetail> {
    const appId = expectApplicationId(application)
    return isApplicationDetail(application) ? { ...application, id: appId, appId } : fetchApplicationMarketDetail(appId)
  }

  /** False when it was overtaken by a close. */
  async function authorizeAndOpen(application: ApplicationDetail, { expectedRevision, preserveMinimized = false }: { expectedRevision: number; preserveMinimized?: boolean }): Promise<boolean> {
    const appId = expectApplicationId(application)
    try {
      const launchUrl = await unlessClosed(expectedRevision, authorizeApplication(application))
      if (!launchUrl) return false
      Object.assign(workspace, { activeApplication: { ...application, id: appId, appId, subscribed: true }, launchUrl, minimized: preserveMinimized && workspace.minimized })
      launches.value += 1
      return true
    } catch (error) {
      if (isApplicationSubscriptionAccessError(error)) {
        if (workspace.pendingApplication?.appId === appId) workspace.pendingApplication = { ...application, subscribed: false }
        if (activeApplicationId.value === appId) close()
        markSubscriptionsChanged(appId)
      }
      throw error
    }
  }

  /** The user agreed: subscribes where that costs nothing, then opens. Undefined when it was overtaken. */
  async function confirmAuthorization({ action }: { action?: 'trial' } = {}): Promise<ApplicationDetail | undefined> {
    const asked = workspace.pendingApplication
    if (workspace.authorizing) return undefined
    if (!asked || !resolveApplicationId(asked)) throw new Error('待授权应用不存在，请重新打开')
    if (!asked.subscribed && isPaidApplication(asked) && action !== 'trial') throw new Error('付费应用请先选择试用或支付')
    const expectedRevision = operationRevision.value
    return during('authorizing', expectedRevision, async () => {
      let application = asked
      if (!asked.subscribed) {
        const subscribed = await unlessClosed(expectedRevision, subscribeApplication(asked, isPaidApplication(asked) ? action : undefined).then((answer) => ({ answer })))
        if (!subscribed) return undefined
        application = workspace.pendingApplication = mergeSubscriptionResult(asked, subscribed.answer, { trialStarted: action === 'trial' })
        markSubscriptionsChanged(asked.appId)
      }
      return openPending(application, expectedRevision)
    })
  }

  /** After a payment the application opens without another question. */
  async function completePendingAuthorization(application: ApplicationDetail, { expectedRevision = operationRevision.value }: Revision = {}): Promise<ApplicationDetail | undefined> {
    if (operationRevision.value !== expectedRevision || workspace.authorizing) return undefined
    expectApplicationId(application)
    if (!application.subscribed) throw new Error('应用尚未完成订阅，请先试用或支付')
    workspace.pendingApplication = application
    return during('authorizing', expectedRevision, () => openPending(application, expectedRevision))
  }

  async function openPending(application: ApplicationDetail, expectedRevision: number): Promise<ApplicationDetail | undefined> {
    if (!await authorizeAndOpen(application, { expectedRevision })) return undefined
    forgetPending()
    return workspace.activeApplication ?? undefined
  }

  /** A fresh authorization of the open application; its page begins anew. */
  async function refreshActiveApplication(): Promise<boolean> {
    const application = workspace.activeApplication
    if (!application || !isOpen.value || workspace.authorizing) return false
    const expectedRevision = operationRevision.value
    return during('authorizing', expectedRevision, () => authorizeAndOpen(application, { expectedRevision, preserveMinimized: true }))
  }

  function forgetPending(): void {
    authorizationVisible.value = false
    workspace.pendingApplication = null
  }
  function cancelAuthorization(): void {
    if (!workspace.authorizing) forgetPending()
  }
  function markSubscriptionsChanged(ids: unknown): void {
    lastSubscribedAppId.value = [ids].flat().map(readText).find(Boolean) ?? ''
    subscriptionRevision.value += 1
  }
  function handleUnsubscribed(appId: unknown): void {
    const id = readText(appId)
    if (!id) return
    if (workspace.pendingApplication && resolveApplicationId(workspace.pendingApplication) === id) forgetPending()
    if (activeApplicationId.value === id) close()
    markSubscriptionsChanged([])
  }
  function minimize(): void {
    if (isOpen.value) workspace.minimized = true
  }
  function restore(): void {
    if (isOpen.value) workspace.minimized = false
  }
  function close(): void {
    operationRevision.value += 1
    authorizationVisible.value = false
    Object.assign(workspace, createWorkspace())
  }
  function resetSession(): void {
    close()
    subscriptionRevision.value = 0
    lastSubscribedAppId.value = ''
  }
  // At once: an application that is being opened must not outlive the session that may use it.
  onSignOut(resetSession)

  return {
    ...toRefs(workspace), authorizationVisible, launches, subscriptionRevision, lastSubscribedAppId, operationRevision, isOpen, activeApplicationId,
    requestOpen, confirmAuthorization, completePendingAuthorization, refreshActiveApplication, handleUnsubscribed,
    cancelAuthorization, markSubscriptionsChanged, minimize, restore, close, resetSession,
  }
})
