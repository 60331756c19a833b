import { computed, onScopeDispose, ref, shallowRef, watch } from 'vue'
import { fetchApplicationCategories, fetchApplicationMarketList } from '../../../apps/applicationApi.ts'
import type { Application, CategoryLabels } from '../../../apps/records.ts'
import { useApplicationWorkspaceStore } from '../../../apps/workspaceStore.ts'
import { usePages } from '../../../look/pages.ts'

const TYPING_MS = 280

/** Applications that the user has subscribed to, and the one that is shown: its address names it. */
export function useSubscribedApplications(route: {
  applicationId: () => string
  selectApplication: (id: string | undefined) => void
}) {
  const workspace = useApplicationWorkspaceStore()
  const keyword = ref('')
  const searched = ref('')
  let typing: ReturnType<typeof setTimeout> | undefined
  watch(keyword, (text) => {
    clearTimeout(typing)
    typing = setTimeout(() => {
      searched.value = text.trim()
    }, TYPING_MS)
  })
  onScopeDispose(() => clearTimeout(typing))

  let categoryLabels: Promise<CategoryLabels> | undefined
  /** The list does without them, and asks again with its next page. */
  const readLabels = () =>
    (categoryLabels ??= fetchApplicationCategories().then(
      (all) => Object.fromEntries(all.map(({ code, label }) => [code, label])),
      () => {
        categoryLabels = undefined
        return {}
      },
    ))
  const list = usePages(
    '读取已授权应用失败',
    async (word: string, pageNum, signal) =>
      fetchApplicationMarketList(
        { subscribed: true, keyword: word, pageNum },
        { categoryLabels: await readLabels(), signal },
      ),
    () => searched.value,
    { keepsOld: true },
  )
  watch(
    () => workspace.subscriptionRevision,
    (revision) => {
      if (revision) void list.again()
    },
  )

  /** What is known of the shown one since its own page was read. */
  const shown = shallowRef<Application>()
  const applications = computed(() => {
    const known = new Map(list.records.map((application) => [application.appId, application]))
    const missing = searched.value
      ? []
      : [workspace.activeApplication, shown.value].filter(
          (one): one is Application => one?.subscribed === true && !known.has(one.appId),
        )
    const listed = shown.value && known.get(shown.value.appId)
    if (listed) known.set(listed.appId, { ...listed, ...shown.value, category: listed.category })
    return [
      ...new Map([...missing, ...known.values()].map((application) => [application.appId, application])).values(),
    ].filter(({ subscribed }) => subscribed)
  })

  /** One that the list does not hold is known by its id alone. */
  const selected = computed(() => {
    const id = route.applicationId()
    return applications.value.find(({ appId }) => appId === id) ?? (id ? { id, appId: id } : undefined)
  })
  // Somebody has to be chosen; a search moves on to what it found.
  watch(
    () => [list.isLoading, searched.value, applications.value[0]?.appId, route.applicationId()],
    ([isLoading, word, first, id]) => {
      if (isLoading || !first) return
      if (!id || (word && !applications.value.some(({ appId }) => appId === id))) route.selectApplication(String(first))
    },
  )

  return { keyword, searched, list, shown, applications, selected }
}
