/** The catalogue's skills of one capability, page by page. Whatever comes for an earlier question is dropped. */
import { computed, onScopeDispose, ref, shallowRef, watch, type Ref } from 'vue'
import { singleFlight } from '#shared/async.ts'
import { describeFailure } from '../../look/toast.ts'
import {
  buildInstalledSkillIndex,
  mergeCapabilitySkills,
  type SkillPage,
  type SkillQuery,
} from '../../skills/catalogueClient.ts'
import type { CapabilitySummary, SkillCapability } from '../../skills/catalogueRecords.ts'
import { ByteBoundedLruCache, estimateUtf16Bytes } from '../../text/lru.ts'

export interface CapabilitySkillsNeeds<Skill extends object> {
  agentId: Readonly<Ref<string>>
  installedSkills: Readonly<Ref<readonly Skill[]>>
  /** False when the list could not be read. */
  loadInstalledSkills(options: { force: boolean; silent: boolean }): Promise<boolean>
  fetchCapabilities(query: object, options: { signal: AbortSignal }): Promise<CapabilitySummary | null>
  fetchSkills(query: SkillQuery, options: { signal: AbortSignal }): Promise<SkillPage>
}

const PAGE_SIZE = 24
const CACHE_TTL = 60_000
const TYPING_PAUSE_MS = 250
const EMPTY_PAGE: SkillPage = {
  records: [],
  total: 0,
  pageNum: 0,
  pageSize: PAGE_SIZE,
  hasMore: false,
  capabilitySummary: null,
}

const isFresh = (at: number) => performance.now() - at < CACHE_TTL

export function useCapabilitySkills<Skill extends object>({
  agentId,
  installedSkills,
  loadInstalledSkills,
  fetchCapabilities,
  fetchSkills,
}: CapabilitySkillsNeeds<Skill>) {
  const capabilities = shallowRef<readonly SkillCapability[]>([])
  const capabilitiesLoading = ref(false)
  const capabilitiesError = ref('')
  const activeCode = ref('')
  const keyword = ref('')
  const page = shallowRef(EMPTY_PAGE)
  const activity = ref<'' | 'loading' | 'refreshing' | 'loadingMore'>('')
  const error = ref('')
  const installedIndex = computed(() => buildInstalledSkillIndex(installedSkills.value))
  const cache = new ByteBoundedLruCache<{ at: number; page: SkillPage }>({
    maxEntries: 12,
    maxBytes: 2 * 1024 * 1024,
    sizeOf: (entry, key) => estimateUtf16Bytes(key) + estimateUtf16Bytes(JSON.stringify(entry)),
  })

  // ---- capabilities

  let revision = 0
  let appliedAt = -Infinity
  const disposal = new AbortController()

  function applySummary(summary: CapabilitySummary | null): void {
    // A request that is under way knows less than this.
    revision += 1
    capabilities.value = summary?.items ?? []
    appliedAt = performance.now()
    capabilitiesError.value = ''
    if (activeCode.value && !capabilities.value.some(({ code }) => code === activeCode.value)) close()
  }
  const requestCapabilities = singleFlight(async () => {
    const begun = revision
    const isWanted = () => begun === revision && !disposal.signal.aborted
    capabilitiesLoading.value = true
    capabilitiesError.value = ''
    try {
      const summary = await fetchCapabilities({}, { signal: disposal.signal })
      if (isWanted()) applySummary(summary)
    } catch (failure) {
      if (isWanted()) capabilitiesError.value = describeFailure(failure, '读取创作技能分类失败')
    } finally {
      capabilitiesLoading.value = false
    }
  })
  let isRequesting = false
  async function loadCapabilities({ force = false } = {}): Promise<void> {
    if (disposal.signal.aborted || (!isRequesting && !force && isFresh(appliedAt))) return
    isRequesting = true
    await requestCapabilities().finally(() => {
      isRequesting = false
    })
  }

  // ---- pages

  let query = new AbortController()
  let typing: ReturnType<typeof setTimeout> | undefined
  let hasFailedOnMore = false
  /** As they were when the first page was asked for, so that the pages fit together. */
  let installedIds: number[] = []

  function cancelQuery(): void {
    clearTimeout(typing)
    query.abort()
    query = new AbortController()
    activity.value = ''
  }

  async function loadPage({ more = false, force = false }): Promise<void> {
    const [code, agent, words, { signal }] = [activeCode.value, agentId.value, keyword.value.trim(), query]
    if (!code || !agent) return
    const isWanted = () => !signal.aborted
    if (more) activity.value = 'loadingMore'
    error.value = ''
    hasFailedOnMore = more
    try {
      if (!more) {
        const isReady = await loadInstalledSkills({ force, silent: true })
        if (!isWanted()) return
        if (!isReady) throw new Error('读取已安装技能失败，请重试')
        installedIds = [...installedIndex.value.ids]
      }
      const key = JSON.stringify([agent, code, words, installedIds])
      const known = more || force ? undefined : cache.get(key)
      if (known && isFresh(known.at)) {
        page.value = known.page
        activity.value = known.page.records.length > 0 ? 'refreshing' : 'loading'
      }
      const answer = await fetchSkills(
        {
          capabilityCode: code,
          keyword: words,
          pageNum: more ? page.value.pageNum + 1 : 1,
          pageSize: PAGE_SIZE,
          installedIds,
        },
        { signal },
      )
      if (!isWanted()) return
      const records = mergeCapabilitySkills(more ? page.value.records : [], answer.records)
      page.value = { ...answer, records, hasMore: answer.hasMore && answer.records.length > 0 }
      if (more) return
      cache.set(key, { at: performance.now(), page: page.value })
      if (words) return
      if (answer.capabilitySummary) applySummary(answer.capabilitySummary)
      else void loadCapabilities({ force })
    } catch (failure) {
      if (isWanted()) error.value = describeFailure(failure, '读取技能失败，请重试')
    } finally {
      if (isWanted()) activity.value = ''
    }
  }

  function startQuery({ delay = 0, force = false, preserve = false } = {}): void {
    cancelQuery()
    if (!activeCode.value || !agentId.value) return
    if (!preserve) page.value = EMPTY_PAGE
    error.value = ''
    activity.value = page.value.records.length > 0 ? 'refreshing' : 'loading'
    if (delay > 0)
      typing = setTimeout(() => {
        void loadPage({ force })
      }, delay)
    else void loadPage({ force })
  }

  function open(code: string): void {
    activeCode.value = ''
    keyword.value = ''
    activeCode.value = code
    startQuery()
  }
  function close(): void {
    cancelQuery()
    activeCode.value = ''
  }
  async function loadMore(): Promise<void> {
    if (!activity.value && page.value.hasMore && (!error.value || hasFailedOnMore)) await loadPage({ more: true })
  }

  // At once: by the next frame a request for the old word or agent might have been answered.
  watch(
    () => keyword.value.trim(),
    () => {
      if (activeCode.value) startQuery({ delay: TYPING_PAUSE_MS })
    },
    { flush: 'sync' },
  )
  watch(agentId, close, { flush: 'sync' })
  onScopeDispose(() => {
    cancelQuery()
    disposal.abort()
    cache.clear()
  })

  return {
    capabilities,
    capabilitiesLoading,
    capabilitiesError,
    activeCode,
    keyword,
    page,
    error,
    installedIndex,
    loading: computed(() => activity.value === 'loading'),
    refreshing: computed(() => activity.value === 'refreshing'),
    loadingMore: computed(() => activity.value === 'loadingMore'),
    loadCapabilities,
    open,
    close,
    loadMore,
    refresh() {
      cache.clear()
      startQuery({ force: true, preserve: true })
      if (keyword.value.trim()) void loadCapabilities({ force: true })
    },
    retry: () => (hasFailedOnMore ? void loadMore() : startQuery({ force: true, preserve: true })),
    invalidate: () => cache.clear(),
  }
}
