import { defineStore } from 'pinia'
import { readFirstText, readRecord, readText } from '#shared/values.ts'
import { resolveAppBuild, resolveAppVersion, resolveLlmApiBaseUrl } from '../launcher/buildValues.ts'
import { readExpiringPoints } from '../text/points.ts'
import { runSignOutResets } from './signOutResets.ts'
import {
  createOnboarding,
  createUserState,
  readClientConfig,
  readCount,
  readFlag,
  readOnboarding,
  readPositiveInteger,
  readVersionCheck,
  resolveContextWindow,
  resolveLogin,
  resolveMaxTokens,
} from './userRecord.ts'

const UNREAD_COUNTS = ['unreadSystemCount', 'imSingleUnreadCount', 'imGroupUnreadCount'] as const

/** The signed-in session. It survives restarts: see userPersistence.ts. Its actions never fail, whatever the server sent. */
export const useUserStore = defineStore('user', {
  state: createUserState,
  getters: {
    isLoggedIn: (state) => state.token.trim() !== '',
    hasOnboardingConfig: (state) =>
      [state.llmApiBaseUrl, state.llmModelName, state.llmApiKey].every((text) => text.trim() !== ''),
    pointsExhausted: (state) => Number(state.availableRewardPoints ?? 0) <= 0,
  },
  actions: {
    /** Signs out after a client update, since stored session data may not fit the new build. True when it did. */
    invalidateSessionForAppUpdate(): boolean {
      const version = readText(this.appVersion)
      const build = readPositiveInteger(this.appBuild)
      const isUpdate =
        (version !== '' && version !== resolveAppVersion()) || (build !== 0 && build !== resolveAppBuild())
      if (isUpdate && this.token !== '') {
        this.clearSession()
        return true
      }
      this.syncRuntimeConfigFromEnv()
      return false
    },
    syncRuntimeConfigFromEnv() {
      this.$patch({
        llmApiBaseUrl: resolveLlmApiBaseUrl(),
        appVersion: resolveAppVersion(),
        appBuild: resolveAppBuild(),
      })
    },
    applyLocalProfile(profile: { nickname?: string | null; avatar?: string | null }) {
      for (const field of ['nickname', 'avatar'] as const) {
        if (!Object.hasOwn(profile, field)) continue
        this.profileOverride[field] = this[field] = readText(profile[field])
      }
    },
    setUnreadSystemCount(value: unknown) {
      this.unreadSystemCount = readCount(value, this.unreadSystemCount)
    },
    setImSingleUnreadCount(value: unknown) {
      this.imSingleUnreadCount = readCount(value, this.imSingleUnreadCount)
    },
    setImGroupUnreadCount(value: unknown) {
      this.imGroupUnreadCount = readCount(value, this.imGroupUnreadCount)
    },
    applyUnreadCounts(payload: unknown) {
      const record = readRecord(payload)
      for (const count of UNREAD_COUNTS)
        if (Object.hasOwn(record, count)) this[count] = readCount(record[count], this[count])
    },
    setNewUserStatus(value: unknown) {
      this.isNewUser = readFlag(value)
    },
    applyUserInfoPayload(payload: unknown) {
      this.applyLoginPayload(payload)
      this.setNewUserStatus(readRecord(payload).isNewUser)
    },
    applyLoginPayload(payload: unknown) {
      const record = readRecord(payload)
      this.syncRuntimeConfigFromEnv()
      // The figure belongs to the account that it was fetched for.
      if (String(this.userId) !== String(record.userId ?? ''))
        this.$patch({ expiringPoints7Days: null, expiryBalanceSource: null })
      this.$patch((state) => {
        Object.assign(state, resolveLogin(state, record))
      })
      this.applyExpiryBalance(record, 'poll')
      this.applyUnreadCounts(record)
    },
    /** The poll and the wallet both know this figure; neither takes away the other's. */
    applyExpiryBalance(payload: unknown, source: 'poll' | 'overview') {
      const points = readExpiringPoints(readRecord(payload).expiringPoints7Days)
      if (points === null && this.expiryBalanceSource !== source) return
      this.$patch({ expiringPoints7Days: points, expiryBalanceSource: points === null ? null : source })
    },
    applyWalletOverview(payload: unknown) {
      const { availablePoints } = readRecord(payload)
      const points = availablePoints == null || availablePoints === '' ? Number.NaN : Number(availablePoints)
      if (Number.isFinite(points)) this.availableRewardPoints = points
      this.applyExpiryBalance(payload, 'overview')
    },
    applyPollPayload(payload: unknown) {
      const record = readRecord(payload)
      const carries = (field: string) => Object.hasOwn(record, field)
      this.applyExpiryBalance(record, 'poll')
      this.applyUnreadCounts(record)
      if (carries('avatar') || carries('avatarUrl'))
        this.avatar = readFirstText(this.profileOverride.avatar, record.avatar, record.avatarUrl, this.avatar)
      if (carries('nickname'))
        this.nickname = readFirstText(this.profileOverride.nickname, record.nickname, this.nickname)
      if (carries('isCreator')) this.isCreator = readFlag(record.isCreator, this.isCreator)
      this.$patch({
        versionCheck: readVersionCheck(record.versionCheck),
        llmContextWindow: resolveContextWindow(record, this.llmContextWindow),
        llmMaxTokens: resolveMaxTokens(record, this.llmMaxTokens),
      })
    },
    applyClientConfig(payload: unknown) {
      this.clientConfig = readClientConfig(payload)
    },

    /** Progress of an older onboarding is dropped. */
    ensureOnboardingState(version: string) {
      const wanted = version.trim()
      const stored = readOnboarding(this.onboarding, wanted)
      this.onboarding = wanted !== '' && stored.version !== wanted ? createOnboarding(wanted) : stored
    },
    completeOnboardingTask(taskId: string, version: string): boolean {
      const id = taskId.trim()
      if (id === '') return false
      this.ensureOnboardingState(version)
      if (this.onboarding.completedTasks.includes(id)) return false
      this.onboarding.completedTasks.push(id)
      return true
    },
    markOnboardingWelcomeSeen(version: string) {
      this.ensureOnboardingState(version)
      this.onboarding.welcomeSeen = true
    },
    markOnboardingTourCompleted(version: string) {
      this.markOnboardingWelcomeSeen(version)
      this.onboarding.tourCompleted = true
    },
    setOnboardingChecklistCollapsed(value: unknown, version: string) {
      this.ensureOnboardingState(version)
      this.onboarding.checklistCollapsed = Boolean(value)
    },
    resetOnboardingState(version: string) {
      this.onboarding = createOnboarding(version)
    },

    clearSession() {
      this.$patch((state) => {
        Object.assign(state, createUserState())
      })
      runSignOutResets()
    },
  },
})
