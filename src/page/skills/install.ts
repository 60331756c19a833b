/** The one road by which a screen gets a skill installed. */
import { onScopeDispose, readonly, ref } from 'vue'
import type { PlacedSkill, SkillPackageResult } from '#bridge/skills.ts'
import { resolveAgentName } from '../agents/agentFace.ts'
import type { ActiveAgent, AgentList } from '../agents/slices.ts'
import { localizeRuntimeMessage } from '../gateway/localize.ts'
import { expectAnswer } from '../launcher/expectAnswer.ts'
import { launcher } from '../launcher/launcher.ts'
import { askToConfirm } from '../look/confirm.ts'
import { describeFailure, toast } from '../look/toast.ts'
import type { Onboarding } from '../session/slices.ts'
import { useUserStore } from '../session/user.ts'
import type { useActiveAgentSkills } from './activeAgentSkills.ts'
import { fetchOfficialSkillDetail, fetchOfficialSkills, recordSkillDownload } from './catalogueClient.ts'
import { findOfficialSkill, officialIdOf, slugOf } from './identity.ts'
import type { InstalledSkillsState } from './installedSkills.ts'
import { buildInstallRequest, mergeSkillInstallPayload, type InstallPayload } from './payload.ts'
import type { SkillCatalogueState } from './plaza.ts'
import type { CatalogueSkill, SkillTarget } from './slices.ts'

/**
 * What the installer works with. The agents come through a function, so that the list is read when
 * a name is needed and not when the installer is set up.
 */
export interface SkillInstallNeeds {
  agent: Pick<ActiveAgent, 'activeAgentId'>
  agents: () => AgentList['agents']['value']
  activeSkills: Pick<ReturnType<typeof useActiveAgentSkills>, 'applyActiveAgentSkills' | 'loadActiveAgentSkills'>
  installed: InstalledSkillsState
  catalogue: SkillCatalogueState
  completeOnboardingTask: Onboarding['completeOnboardingTask']
  /** Packages that were dropped on the composer are being installed. */
  isInstallingDropped(): boolean
}

/** What stands in for a name while none is known. */
const RESOLVING = '__resolving__'
/**
 * Also tells the local import, when it ends, whether the mark in installingSkill is still its own.
 */
const LOCAL_PACKAGE = '__local_package__'

const MOST_NAMES = 3
/**
 * For five skills it gives the first three names and then '等 5 个'. With three or fewer nothing is
 * added.
 */
const listNames = (skills: Partial<PlacedSkill>[]) =>
  skills
    .slice(0, MOST_NAMES)
    .map(({ title, slug }) => title || slug || '新技能')
    .join('、') + (skills.length > MOST_NAMES ? `等 ${skills.length} 个` : '')

/**
 * Two ways lead to the host: executeSkillInstall for skills of the catalogue and
 * installLocalSkillPackage for a file. Both mark installingSkill while they run and pass the
 * answer to applyInstallAnswer, which updates the lists.
 */
export function useSkillInstall({
  agent: { activeAgentId },
  agents,
  activeSkills,
  installed,
  catalogue,
  completeOnboardingTask,
  isInstallingDropped,
}: SkillInstallNeeds) {
  const user = useUserStore()
  const installingSkill = ref('')
  let isDisposed = false
  // The host goes on with its work after the screen is gone. The flag is read after waiting, so
  // that no message or question appears for a screen that has been left.
  onScopeDispose(() => {
    isDisposed = true
  })

  /** Completes what is known of a skill from the catalogue; the first source with its record decides. */
  async function resolveSkillInstallPayload(skill: CatalogueSkill): Promise<InstallPayload> {
    // A listed record with a package needs no request. One without a package is passed over, since
    // the detail or the search may still bring the address.
    const listed = findOfficialSkill(catalogue.officialSkills.value, skill)
    if (listed?.packageUrl) return mergeSkillInstallPayload(skill, listed)
    const id = officialIdOf(skill)
    if (id) {
      try {
        const detail = await fetchOfficialSkillDetail(id)
        // The record joins the catalogue's list, where findOfficialSkill can meet it the next
        // time.
        catalogue.rememberOfficialSkills([detail])
        return mergeSkillInstallPayload(skill, detail)
      } catch (error) {
        // A failed request does not end the install, as the search below may still find the skill.
        console.warn('[quelvar] load official skill detail for install failed:', error)
      }
    }
    // The slug is tried before the title, and empty words are left out. Each search has its own
    // try, so a failure of the first still lets the second run.
    for (const keyword of [slugOf(skill), skill.title].filter(Boolean)) {
      try {
        const { records } = await fetchOfficialSkills({ keyword })
        catalogue.rememberOfficialSkills(records)
        // A search can bring skills that merely resemble the wanted one, so a record has to match
        // by id, slug, package or, failing those, title.
        const found = findOfficialSkill(records, skill)
        if (found) return mergeSkillInstallPayload(skill, found)
      } catch (error) {
        console.warn('[quelvar] search official skill for install failed:', error)
      }
    }
    // Nothing was found, so the payload holds just what the caller knew. It may lack a package
    // address, which executeSkillInstall checks before it asks the host.
    return mergeSkillInstallPayload(skill)
  }

  /** Brings what the host has changed to all screens. */
  async function applyInstallAnswer({
    scope,
    agentId = '',
    agentSkills,
    ...overview
  }: Partial<SkillPackageResult>): Promise<void> {
    // Comes before the return below: the shared lists change whichever agent the install was for.
    installed.applyInstalledSkillsOverview(overview)
    // The skills of an agent that is not active are not on display, so there is nothing more to
    // refresh.
    if (scope === 'agent' && agentId !== activeAgentId.value) return
    // A list for the active agent is used as it came. After a global install, or without such a
    // list, the agent's skills are loaded again, provided an agent is active.
    if (scope === 'agent' && agentSkills) activeSkills.applyActiveAgentSkills(agentId, agentSkills)
    else if (activeAgentId.value) await activeSkills.loadActiveAgentSkills()
  }

  /** Fails with the host's reason. Undefined when a skill of the user's own has the same name and shall stay. */
  async function sendInstallRequest(
    payload: InstallPayload,
    target: SkillTarget,
    failure = '安装失败',
  ): Promise<Partial<SkillPackageResult> | undefined> {
    // keepOwn tells the host whether a skill of the user's own with the same name must stay. The
    // rest of the request is the same both times.
    const send = (keepOwn: boolean) =>
      expectAnswer(
        launcher().skillsInstallPackage?.({ ...buildInstallRequest(payload, target, user.llmApiKey), keepOwn }),
        failure,
      )
    // The first try spares the user's own skill. Only an answer that names one in ownSkill leads
    // to the question, and only a yes sends the request again with keepOwn false.
    const answer = await send(true)
    if (!answer.ownSkill) return answer
    const text = `这里已有您自己的技能“${answer.ownSkill}”，它与技能市场的“${payload.title}”使用同一个标识。覆盖后，您自己的内容无法恢复。`
    // The wait for the user can be long. If the screen went away in the meantime, even a yes
    // overwrites nothing.
    return (await askToConfirm({ title: '覆盖自己的技能', text, confirmText: '覆盖', danger: true })) && !isDisposed
      ? send(false)
      : undefined
  }

  function describeTarget({ scope, agentId = '' }: SkillTarget): string {
    // Without a name the agent's id is shown, and without an id the words for the current agent.
    const agent = agents().find(({ id }) => id === agentId)
    return scope === 'agent' ? `${resolveAgentName(agent) || agentId || '当前智能体'} 的私有技能` : '全局技能'
  }

  // True means that the host has installed the skill, even if the screen is gone by then. False
  // covers a refusal, a missing package, a failure and a user who kept their own skill.
  async function executeSkillInstall(skill: CatalogueSkill, target: SkillTarget): Promise<boolean> {
    // Nothing is awaited between this check and the mark set below, so a second click cannot slip
    // in between.
    if (installingSkill.value || isInstallingDropped()) {
      toast.info('已有技能正在安装，请稍后再试')
      return false
    }
    if (user.pointsExhausted) {
      toast.warning('剩余积分不足，暂时无法安装技能')
      return false
    }
    // The mark must not be empty, or a skill without a slug would leave the way open for a second
    // install while its record is being looked up.
    installingSkill.value = skill.installableSlug || skill.slug || RESOLVING
    try {
      // A skill that already has both package and slug goes straight on, without the catalogue
      // being asked.
      const payload =
        skill.packageUrl && slugOf(skill) ? mergeSkillInstallPayload(skill) : await resolveSkillInstallPayload(skill)
      if (isDisposed) return false
      if (!payload.installableSlug || !payload.packageUrl) {
        toast.info('该技能暂未提供安装包，请稍后重试')
        return false
      }
      // The catalogue may have brought a slug or changed it, so the mark now names what is really
      // being installed.
      installingSkill.value = payload.installableSlug
      const answer = await sendInstallRequest(payload, target)
      // No answer means that the user kept their own skill: false, and no message. An answer for a
      // screen that is gone is still true, but nothing is shown.
      if (!answer || isDisposed) return answer !== undefined
      await applyInstallAnswer(answer)
      completeOnboardingTask('install-skill')
      toast.success(`${answer.overwritten ? '已覆盖安装到' : '已添加到'}${describeTarget(target)}：${payload.title}`)
      // Not awaited: the install is done, and its result does not wait for the download to be
      // counted.
      void recordSkillDownload(payload.id)
      return true
    } catch (error) {
      if (!isDisposed) toast.error(localizeRuntimeMessage(describeFailure(error, '安装失败')))
      return false
    } finally {
      // Runs on every way out of the try, the early returns included, so the next install can
      // start.
      installingSkill.value = ''
    }
  }

  // With takeOtherFile the host may answer that the file holds no skill, and the file then goes
  // back to the caller. Without it, mayHoldNone is not sent.
  async function installLocalSkillPackage(
    filePath: string,
    target: SkillTarget = {},
    takeOtherFile?: () => void,
  ): Promise<boolean> {
    const localFilePath = filePath.trim()
    // A blank path ends here, before the mark is set.
    if (!localFilePath) return false
    installingSkill.value = LOCAL_PACKAGE
    try {
      const { scope = 'global', agentId = '' } = target
      const answer = await expectAnswer(
        launcher().skillsInstallPackage?.({
          localFilePath,
          llmApiKey: user.llmApiKey,
          scope,
          agentId,
          ...(takeOtherFile && { mayHoldNone: true }),
        }),
        '安装失败',
      )
      // The file turned out to be something else. The caller takes it over and no message is
      // shown, but the result is false because nothing was installed.
      if (answer.holdsNone) {
        takeOtherFile?.()
        return false
      }
      // The import itself succeeded, so the answer is true although nobody is there to be told.
      if (isDisposed) return true
      // One package may bring several skills: the answer is the first and others holds the rest.
      // If one of three was there before, kept has one and added two. A group without members is
      // undefined, so its message is left out.
      const { kept, added } = Object.groupBy([answer, ...(answer.others ?? [])], ({ alreadyInstalled }) =>
        alreadyInstalled ? 'kept' : 'added',
      )
      if (kept) toast.warning(`技能 ${listNames(kept)} 已经存在，内容没有改动。要替换它，请先删除`)
      if (added) toast.success(`已导入技能：${listNames(added)}`)
      await applyInstallAnswer(answer)
      completeOnboardingTask('install-skill')
      return true
    } catch (error) {
      if (isDisposed) return false
      toast.error(localizeRuntimeMessage(describeFailure(error, '导入技能失败')))
      // The first of several skills may be there all the same.
      await installed.rereadInstalledSkills()
      return false
    } finally {
      // Clears its own mark only. A slug that another install has put there meanwhile stays until
      // that one ends.
      if (installingSkill.value === LOCAL_PACKAGE) installingSkill.value = ''
    }
  }

  return {
    installingSkill: readonly(installingSkill),
    resolveSkillInstallPayload,
    sendInstallRequest,
    executeSkillInstall,
    installLocalSkillPackage,
    installRecommendedSkillGlobally: (skill: CatalogueSkill) => executeSkillInstall(skill, { scope: 'global' }),
    // The active agent is looked up at the time of the call. An empty id, whether given or looked
    // up, brings the warning and no install.
    async installRecommendedSkillToAgent(skill: CatalogueSkill, agentId = activeAgentId.value): Promise<boolean> {
      if (agentId) return executeSkillInstall(skill, { scope: 'agent', agentId })
      toast.warning('请先选择一个智能体')
      return false
    },
  }
}
export type SkillInstallState = ReturnType<typeof useSkillInstall>
