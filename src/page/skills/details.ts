/** Which skill the detail dialog shows. What it says follows the catalogue and what is installed. */
import { computed, ref, shallowRef } from 'vue'
import type { SkillRecord, WorkspaceSkillRecord } from '#bridge/skills.ts'
import { useDialogFlag } from '../look/dialogFlag.ts'
import { fetchOfficialSkillDetail } from './catalogueClient.ts'
import { officialIdOf, slugOf } from './identity.ts'
import { buildInstalledSkillKey } from './installedRecords.ts'
import type { InstalledSkillsState } from './installedSkills.ts'
import type { SkillCatalogueState } from './plaza.ts'
import { buildSkillDetail } from './skillDetail.ts'
import type { CatalogueSkill, InstalledSkill, SkillDetail, SkillDialogs } from './slices.ts'

/**
 * Both are the shared states and not copies, so the dialog follows an install or a newly loaded
 * catalogue while it is open.
 */
export interface SkillDetailsNeeds {
  installed: InstalledSkillsState
  catalogue: SkillCatalogueState
}

/**
 * Opening a skill puts it into shown, and activeSkillDetail is derived from there. Closing only
 * lowers the flag and leaves shown as it was.
 */
export function useSkillDetails({ installed, catalogue }: SkillDetailsNeeds) {
  const showSkillDetailDialog = useDialogFlag(() => import('./SkillDetailDialog.vue'))
  // Has to be shallow: a deep ref would hand back a reactive proxy, and the comparison with the
  // opened object after the request would then fail each time.
  const shown = shallowRef<{
    source: SkillDetail['source']
    skill: CatalogueSkill | InstalledSkill | SkillRecord | WorkspaceSkillRecord
  }>()
  // Undefined until a first skill is opened. The catalogue's list is read inside, so a change to
  // it builds the detail anew.
  const activeSkillDetail = computed(
    () =>
      shown.value &&
      buildSkillDetail(shown.value.skill, shown.value.source, {
        officialSkills: catalogue.officialSkills.value,
        installStateOf: installed.buildRecommendedSkillInstallState,
      }),
  )

  const chosenKey = ref('')
  // A chosen key that the current list lacks gives way to the first entry, or to '' for an empty
  // list. The choice itself is kept, so it holds again once the search words no longer hide that
  // skill.
  const selectedInstalledSkillKey = computed(() => {
    const keys = installed.installedSkills.value.map(({ itemKey }) => itemKey)
    return keys.includes(chosenKey.value) ? chosenKey.value : (keys[0] ?? '')
  })

  async function openRecommendedSkillDetail(skill: CatalogueSkill): Promise<void> {
    const opened = { source: 'recommended', skill } as const
    // The dialog opens at once with what the list knew, and the full record replaces it later.
    shown.value = opened
    showSkillDetailDialog.value = true
    const id = officialIdOf(skill)
    // 0 means no number in the catalogue, so there is nothing to ask for.
    if (!id) return
    try {
      const detail = await fetchOfficialSkillDetail(id)
      // The object is new at each opening, so a late answer is dropped when another skill, or the
      // same one again, was opened meanwhile. The slug that the skill already installs under goes
      // before the one in the detail.
      if (shown.value === opened)
        shown.value = {
          ...opened,
          skill: {
            ...skill,
            ...detail,
            installableSlug: slugOf({ slug: skill.installableSlug, installableSlug: detail.slug }),
          },
        }
    } catch (error) {
      console.warn('[quelvar] load official skill detail failed:', error)
    }
  }

  function openInstalledSkillDetail(skill: InstalledSkill | SkillRecord | WorkspaceSkillRecord): void {
    // Entries of the list bring their key. A plain record gets one built from scope, agent and
    // slug by the same rule, so that it selects the same row.
    chosenKey.value = ('itemKey' in skill && skill.itemKey) || buildInstalledSkillKey(skill)
    shown.value = { source: 'installed', skill }
    showSkillDetailDialog.value = true
  }

  /** The skill that the dialog shows may have been removed. */
  function closeSkillDetail(slug: string, isGone: (detail: SkillDetail) => boolean): void {
    // Three things must hold before the dialog closes: it shows an installed skill, the slug is
    // the same, and the caller's check says this very copy is gone. A private copy may outlast the
    // global one.
    const detail = activeSkillDetail.value
    if (detail?.source === 'installed' && detail.installableSlug === slug && isGone(detail))
      showSkillDetailDialog.value = false
  }

  return {
    activeSkillDetail,
    showSkillDetailDialog,
    selectedInstalledSkillKey,
    openRecommendedSkillDetail,
    openInstalledSkillDetail,
    closeSkillDetail,
    // The key is not checked here, as selectedInstalledSkillKey falls back to the first entry for
    // an unknown one.
    selectInstalledSkill: (key: string) => {
      chosenKey.value = key
    },
  } satisfies Partial<SkillDialogs> & Record<string, unknown>
}
export type SkillDetailsState = ReturnType<typeof useSkillDetails>
