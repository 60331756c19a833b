/*
 * Derives from the update state whether the entry shows, its progress and its wording, then
 * bundles what the chat card needs. Side bar and card share the texts for finished downloads and
 * differ only before that.
 */
import { computed } from 'vue'
import type { ClientUpdate } from './slices.ts'
import type { useWorkbenchUpdates } from './optionalUpdate.ts'

type Updates = ReturnType<typeof useWorkbenchUpdates>

/** How the spine offers an update that may be put off. */
export function useUpdateEntry(updates: Updates) {
  // A missing or NaN percent becomes 0, and 137 becomes 100. Nothing is rounded.
  const percent = computed(() => Math.min(Math.max(updates.updateDownloadState.percent || 0, 0), 100))
  // Installing is tested first because the downloaded flag may be set at the same time. An empty
  // result lets both labels fall through to the percentage or the offer.
  const readyText = computed(() =>
    updates.updateInstalling.value
      ? '更新中'
      : !updates.updateDownloaded.value
        ? ''
        : updates.supportsCurrentInstallAction.value
          ? '立即更新'
          : '打开目录',
  )
  return {
    updateEntryVisible: computed(
      () =>
        !updates.forceUpdateRequired.value &&
        (updates.showOptionalUpdateEntry.value || updates.updateDownloading.value || updates.updateDownloaded.value),
    ),
    updateProgressValue: percent,
    sidebarUpdateLabel: computed(
      () => readyText.value || (updates.updateDownloading.value ? `下载中 ${percent.value}%` : '发现新版'),
    ),
    optionalUpdateCardActionText: computed(
      () => readyText.value || (updates.updateDownloading.value ? `${percent.value}%` : '去更新'),
    ),
  }
}

/** The card in the chat, for `clientUpdateSlice`. */
export function createClientUpdate(updates: Updates, entry: ReturnType<typeof useUpdateEntry>): ClientUpdate {
  const { optionalUpdateCardVisible, optionalUpdateLatestVersion, dismissOptionalUpdateCard, openOptionalUpdateCard } =
    updates
  return {
    optionalUpdateCardVisible,
    optionalUpdateLatestVersion,
    dismissOptionalUpdateCard,
    optionalUpdateCardActionText: entry.optionalUpdateCardActionText,
    // Drops the promise, as the card's interface expects no result.
    openOptionalUpdateCard: () => void openOptionalUpdateCard(),
  }
}
