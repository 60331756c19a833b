/** The workbench's one picture of what is installed. Every answer of the host that carries the lists replaces them whole. */
import { computed, readonly, ref, shallowRef, watch } from 'vue'
import type { InstalledSkillIndex, InstalledSkillsOverview, PrivateSkillSummary, SkillRecord } from '#bridge/skills.ts'
import { localizeRuntimeMessage } from '../gateway/localize.ts'
import { expectAnswer } from '../launcher/expectAnswer.ts'
import { launcher } from '../launcher/launcher.ts'
import { describeFailure, toast } from '../look/toast.ts'
import type { Onboarding } from '../session/slices.ts'
import { normalizeSkillIdList } from './catalogueClient.ts'
import type { SkillNames } from './identity.ts'
import {
  buildRecommendedSkillInstallState,
  EMPTY_INDEX,
  normalizeInstalledSkillEntry,
  normalizeSkillVersionIndexPayload,
} from './installedRecords.ts'
import type { InstalledSkill, InstalledSkills } from './slices.ts'

/**
 * refreshCatalogue is awaited as part of loading the lists, so the loading sign stays until the
 * catalogue is done too.
 */
export interface InstalledSkillsNeeds {
  completeOnboardingTask: Onboarding['completeOnboardingTask']
  refreshCatalogue(): Promise<unknown>
}

/**
 * The wanted words must already be in lower case. All fields are joined into one text, so words
 * may run from the title into the slug, and empty words match every skill.
 */
const matches = ({ title, slug, intro, description, scopeLabel, agentsUsing }: InstalledSkill, wanted: string) =>
  [title, slug, intro, description, scopeLabel, ...agentsUsing.map(({ displayName, id }) => displayName || id)]
    .filter(Boolean)
    .join(' ')
    .toLowerCase()
    .includes(wanted)

/**
 * The host's answers land in three refs: the global skills, the private summaries and the index.
 * The list on screen, the ids and the install states are computed from these, so one applied
 * answer updates them all.
 */
export function useInstalledSkills({ completeOnboardingTask, refreshCatalogue }: InstalledSkillsNeeds) {
  const globalSkills = shallowRef<readonly SkillRecord[]>([])
  const privateSkillSummaries = shallowRef<readonly PrivateSkillSummary[]>([])
  // Held shallowly, so that the object read back is the very one put in. loadIndex needs this to
  // notice a replacement.
  const localSkillVersionIndex = shallowRef(EMPTY_INDEX)
  const skillKeyword = ref('')
  const skillsLoading = ref(false)
  // Set after a full load and taken back by a failed one, so that the next call without force
  // tries again.
  let areSkillsLoaded = false

  /** What an answer does not carry stays as it is. */
  function applyInstalledSkillsOverview({
    skills,
    privateSkillSummaries: summaries,
    skillVersionIndex,
  }: Partial<InstalledSkillsOverview>): void {
    // An empty array is an answer and clears the list, while a missing one leaves it alone.
    if (Array.isArray(skills)) globalSkills.value = skills
    if (Array.isArray(summaries)) privateSkillSummaries.value = summaries
    if (skillVersionIndex) localSkillVersionIndex.value = normalizeSkillVersionIndexPayload(skillVersionIndex)
  }

  // ---- the index of versions

  const indexFlight = shallowRef<Promise<InstalledSkillIndex>>()

  // Gives back the index in use, even when the host fails: the old one then stays and the failure
  // goes to the console alone.
  async function loadIndex(options: {
    force: boolean
    bootstrap: boolean
    lowPriority: boolean
  }): Promise<InstalledSkillIndex> {
    // Remembered before the request. Each applied index is a new object, so a different one
    // afterwards means that another answer came first.
    const before = localSkillVersionIndex.value
    try {
      const { skillVersionIndex } = await expectAnswer(launcher().skillsVersionIndex?.(options), '读取技能版本索引失败')
      // An install that ended meanwhile has brought a newer one.
      if (localSkillVersionIndex.value === before)
        localSkillVersionIndex.value = normalizeSkillVersionIndexPayload(skillVersionIndex)
    } catch (error) {
      console.warn(
        '[quelvar] load skill version index failed:',
        localizeRuntimeMessage(describeFailure(error, '读取技能版本索引失败')),
      )
    }
    return localSkillVersionIndex.value
  }
  const refreshLocalSkillVersionIndex: InstalledSkills['refreshLocalSkillVersionIndex'] = async ({
    force = false,
    bootstrap = false,
    lowPriority = false,
  } = {}) => {
    // A launcher without this call is no failure, and no loading sign appears.
    if (!launcher().skillsVersionIndex) return localSkillVersionIndex.value
    // Callers that come while a request is under way share it, and the options of the one who
    // started it count. It is cleared at the end, so the next call asks again.
    return (indexFlight.value ??= loadIndex({ force, bootstrap, lowPriority }).finally(() => {
      indexFlight.value = undefined
    }))
  }

  // ---- the lists

  async function ensureSkillsLoaded(force = false): Promise<void> {
    // A call during loading returns at once, even with force, and does not wait for the lists to
    // arrive.
    if (skillsLoading.value || (!force && areSkillsLoaded)) return
    skillsLoading.value = true
    try {
      applyInstalledSkillsOverview(await expectAnswer(launcher().skillsList?.(), '读取技能失败'))
      await refreshCatalogue()
      // Comes last, so that the lists count as loaded only when the catalogue has been refreshed
      // as well.
      areSkillsLoaded = true
    } catch (error) {
      // Empties both lists, but the index of versions stays because it is not named here.
      applyInstalledSkillsOverview({ skills: [], privateSkillSummaries: [] })
      areSkillsLoaded = false
      toast.error(localizeRuntimeMessage(describeFailure(error, '读取技能失败')))
    } finally {
      skillsLoading.value = false
    }
  }

  /** After a change that the host could not finish: nobody knows how far it came. */
  async function rereadInstalledSkills(): Promise<void> {
    // Without such a call in the launcher the whole chain gives undefined. A failure gives the
    // same, as the caller has already told the user of the first one.
    const answer = await launcher()
      .skillsList?.()
      .catch(() => undefined)
    // An answer without success leaves the lists as they were, instead of emptying them.
    if (answer?.success) applyInstalledSkillsOverview(answer)
  }

  // The host's global list can also name skills that are not installed, and these are kept out
  // here.
  const installedGlobalSkills = computed(() => globalSkills.value.filter(({ installed }) => installed))
  // Private skills come before global ones. The scope is given by the list a record stands in,
  // whatever the record says.
  const installedSkills = computed(() => {
    const wanted = skillKeyword.value.trim().toLowerCase()
    return [
      ...privateSkillSummaries.value.map((skill) => normalizeInstalledSkillEntry(skill, { scope: 'agent' })),
      ...installedGlobalSkills.value.map((skill) => normalizeInstalledSkillEntry(skill, { scope: 'global' })),
    ].filter((skill) => matches(skill, wanted))
  })
  // Blank input does not count as a search.
  watch(skillKeyword, (words) => {
    if (words.trim()) completeOnboardingTask('search-skills')
  })

  // Built from the full lists and not from installedSkills, so a search does not make a skill look
  // uninstalled. The sets are made once per change and serve all lookups until the next.
  const places = computed(() => ({
    index: localSkillVersionIndex.value,
    globalSlugs: new Set(installedGlobalSkills.value.map(({ slug }) => slug)),
    privateSlugs: new Set(privateSkillSummaries.value.map(({ slug }) => slug)),
  }))

  /** The catalogue shows these first. */
  const installedOfficialSkillIds = computed(() =>
    normalizeSkillIdList(
      [...localSkillVersionIndex.value.list, ...privateSkillSummaries.value, ...installedGlobalSkills.value].map(
        ({ id }) => id,
      ),
    ),
  )

  // The loading sign goes out read-only, so that ensureSkillsLoaded alone decides when it is on.
  return {
    globalSkills,
    privateSkillSummaries,
    localSkillVersionIndex,
    skillKeyword,
    installedSkills,
    installedOfficialSkillIds,
    skillsLoading: readonly(skillsLoading),
    skillVersionIndexLoading: computed(() => indexFlight.value !== undefined),
    applyInstalledSkillsOverview,
    refreshLocalSkillVersionIndex,
    ensureSkillsLoaded,
    rereadInstalledSkills,
    // Reads the places at each call, so a computed value or a template that uses it follows every
    // install.
    buildRecommendedSkillInstallState: (skill: SkillNames) => buildRecommendedSkillInstallState(places.value, skill),
  } satisfies InstalledSkills & Record<string, unknown>
}
export type InstalledSkillsState = ReturnType<typeof useInstalledSkills>
