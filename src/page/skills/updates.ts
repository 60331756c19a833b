/** Installed skills of the catalogue whose version there is newer. */
import { onScopeDispose, readonly, ref } from 'vue'
import { localizeRuntimeMessage } from '../gateway/localize.ts'
import { openDialog } from '../look/openDialog.ts'
import { describeFailure, toast } from '../look/toast.ts'
import { fetchOfficialSkillsByIds } from './catalogueClient.ts'
import { resolveSkillUpdateKey } from './identity.ts'
import type { SkillInstallNeeds, SkillInstallState } from './install.ts'
import { mergeSkillInstallPayload } from './payload.ts'
import type { CatalogueSkill, SkillInstalling, SkillUpdateCandidate } from './slices.ts'
import { buildOfficialSkillUpdateState, buildSkillUpdatePromptSignature } from './versions.ts'

type Needs = Pick<SkillInstallNeeds, 'agent' | 'installed' | 'catalogue' | 'activeSkills'> &
  Pick<SkillInstallState, 'resolveSkillInstallPayload' | 'sendInstallRequest'> & {
    /** Nobody asked for the offer: it waits until nothing else covers the workbench. */
    takeTurn: TakeTurn
  }
export type TakeTurn = (open: () => Promise<unknown>, isStillWanted: () => boolean) => Promise<boolean>

const CHECK_INTERVAL_MS = 1200

export function useSkillUpdates({
  agent: { activeAgentId },
  installed,
  catalogue,
  activeSkills,
  resolveSkillInstallPayload,
  sendInstallRequest,
  takeTurn,
}: Needs) {
  const updatingSkillKey = ref('')
  let isDisposed = false
  onScopeDispose(() => {
    isDisposed = true
  })
  const readUpdateState = (skill: CatalogueSkill) =>
    buildOfficialSkillUpdateState(installed.localSkillVersionIndex.value, skill)

  const checkInstalledOfficialSkillUpdates: SkillInstalling['checkInstalledOfficialSkillUpdates'] = async ({
    bootstrap = false,
    force = false,
    lowPriority = false,
  } = {}) => {
    const wasNeverBuilt = () => installed.localSkillVersionIndex.value.updatedAt === 0
    if (bootstrap || force) await installed.refreshLocalSkillVersionIndex({ bootstrap, force, lowPriority })
    else if (wasNeverBuilt() && installed.installedOfficialSkillIds.value.length === 0)
      await installed.refreshLocalSkillVersionIndex()
    // A load that was under way already, and that others shared with us, may not have been allowed to build it.
    if (bootstrap && wasNeverBuilt()) await installed.refreshLocalSkillVersionIndex({ bootstrap, lowPriority })
    const records = await fetchOfficialSkillsByIds(installed.installedOfficialSkillIds.value)
    if (records.length > 0) catalogue.rememberOfficialSkills(records)
    return records
      .map((record): SkillUpdateCandidate => {
        const payload = mergeSkillInstallPayload(record, record)
        return { ...payload, updateState: readUpdateState(payload), updateKey: resolveSkillUpdateKey(payload) }
      })
      .filter(({ updateState, updateKey }) => updateState.hasUpdate && updateKey)
  }

  /** Every older copy is replaced where it lies, one after the other. Answers how many; those before a failure stay new. */
  async function replaceOutdated(skill: CatalogueSkill): Promise<{ name: string; count: number; isCurrent: boolean }> {
    const payload = await resolveSkillInstallPayload(skill)
    const { outdatedEntries } = readUpdateState(payload)
    const name = payload.title || payload.slug
    let count = 0
    for (const { slug, scope, agentId } of outdatedEntries) {
      if (isDisposed) throw new Error('技能更新已停止')
      // Under its own name: the catalogue may have another one for it by now.
      const installableSlug = slug || payload.installableSlug
      const answer = await sendInstallRequest({ ...payload, installableSlug }, { scope, agentId }, `更新 ${name} 失败`)
      if (!answer) continue
      installed.applyInstalledSkillsOverview(answer)
      count += 1
    }
    if (count > 0 && activeAgentId.value && !isDisposed) await activeSkills.loadActiveAgentSkills()
    return { name, count, isCurrent: outdatedEntries.length === 0 }
  }

  async function updateOfficialSkillFromCard(skill: CatalogueSkill, { notify = true } = {}): Promise<boolean> {
    const key = resolveSkillUpdateKey(skill)
    if (!key || updatingSkillKey.value) return false
    updatingSkillKey.value = key
    try {
      const { name, count, isCurrent } = await replaceOutdated(skill)
      if (notify && isCurrent) toast.info('当前技能已经是最新版本')
      else if (notify && count > 0)
        toast.success(count > 1 ? `已更新 ${name} 的 ${count} 处安装` : `已更新技能：${name}`)
      return count > 0
    } catch (error) {
      if (notify && !isDisposed) toast.error(localizeRuntimeMessage(describeFailure(error, '技能更新失败')))
      return false
    } finally {
      updatingSkillKey.value = ''
    }
  }

  const updateOfficialSkillsBatch: SkillInstalling['updateOfficialSkillsBatch'] = async (skills) => {
    const queue = [...Map.groupBy(skills, resolveSkillUpdateKey)].filter(([key]) => key).map(([, same]) => same[0]!)
    if (queue.length === 0 || updatingSkillKey.value) {
      if (queue.length === 0) toast.warning('请先勾选至少一个技能')
      else toast.info('技能正在更新中，请稍候')
      return { success: false, successCount: 0, failedCount: queue.length }
    }
    let successCount = 0
    for (const skill of queue) if (await updateOfficialSkillFromCard(skill, { notify: false })) successCount += 1
    const failedCount = queue.length - successCount
    if (isDisposed) return { success: failedCount === 0, successCount, failedCount }
    if (failedCount > 0)
      toast.warning(
        successCount > 0 ? `已更新 ${successCount} 个技能，${failedCount} 个技能更新失败` : '技能更新失败，请稍后重试',
      )
    else toast.success(successCount > 1 ? `已更新 ${successCount} 个技能` : '技能已更新')
    return { success: failedCount === 0, successCount, failedCount }
  }

  // ---- the offer

  let lastCheckAt = -Infinity
  let lastSignature = ''
  let isChecking = false
  let offered: readonly SkillUpdateCandidate[] = []

  /** True when the dialog has done its work. */
  async function updateChosen(chosen: readonly SkillUpdateCandidate[]): Promise<boolean> {
    const { successCount } = await updateOfficialSkillsBatch(chosen)
    if (successCount === 0) return false
    lastSignature = ''
    await installed.refreshLocalSkillVersionIndex({ bootstrap: true })
    await catalogue.refreshOfficialSkills()
    return true
  }

  const promptInstalledSkillUpdates: SkillInstalling['promptInstalledSkillUpdates'] = async ({
    force = false,
    checkOptions = {},
  } = {}) => {
    if (isChecking || offered.length > 0) return offered
    if (!force && performance.now() - lastCheckAt < CHECK_INTERVAL_MS) return []
    lastCheckAt = performance.now()
    isChecking = true
    try {
      const candidates = await checkInstalledOfficialSkillUpdates(checkOptions)
      const signature = buildSkillUpdatePromptSignature(candidates)
      if (candidates.length === 0 || signature === lastSignature || isDisposed) return candidates
      lastSignature = signature
      offered = candidates
      const isStillWanted = () => candidates.some((skill) => readUpdateState(skill).hasUpdate)
      void takeTurn(
        () => openDialog(() => import('./SkillUpdateDialog.vue'), { candidates, update: updateChosen }),
        isStillWanted,
      ).then(() => {
        offered = []
      })
      return candidates
    } catch (error) {
      console.warn('[quelvar] check installed skill updates failed:', error)
      return []
    } finally {
      isChecking = false
    }
  }

  return {
    updatingSkillKey: readonly(updatingSkillKey),
    checkInstalledOfficialSkillUpdates,
    updateOfficialSkillFromCard,
    updateOfficialSkillsBatch,
    promptInstalledSkillUpdates,
  }
}
