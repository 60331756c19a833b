/*
 * Checks how update states turn into the entry's visibility and its two texts, using hand-made
 * refs in place of the real updates object.
 */
import { reactive, ref } from 'vue'
import { expect, it } from 'vitest'
import type { useWorkbenchUpdates } from './optionalUpdate.ts'
import { useUpdateEntry } from './updateEntry.ts'

// Rows with several flags fix the precedence: installing beats downloaded, and downloaded beats
// downloading. The last row shows that a forced update hides the entry while its texts are still
// computed; 137 percent checks the upper limit.
it.each([
  [{}, false, '发现新版', '去更新'],
  [{ showOptionalUpdateEntry: true }, true, '发现新版', '去更新'],
  [{ updateDownloading: true, percent: 137 }, true, '下载中 100%', '100%'],
  [{ updateDownloaded: true, updateDownloading: true }, true, '打开目录', '打开目录'],
  [{ updateDownloaded: true, supportsCurrentInstallAction: true }, true, '立即更新', '立即更新'],
  [{ updateDownloaded: true, updateInstalling: true }, true, '更新中', '更新中'],
  [{ updateDownloading: true, forceUpdateRequired: true }, false, '下载中 0%', '0%'],
])(
  '%j: shown %s as "%s", in the chat as "%s"',
  ({ percent = 0, ...flags }: Record<string, unknown>, isVisible, label, cardText) => {
    const names = [
      'forceUpdateRequired',
      'showOptionalUpdateEntry',
      'updateDownloading',
      'updateDownloaded',
      'updateInstalling',
      'supportsCurrentInstallAction',
    ]
    // Flags that a row leaves out become refs of false, and a missing percent becomes 0.
    const updates = {
      updateDownloadState: reactive({ percent }),
      ...Object.fromEntries(names.map((name) => [name, ref(flags[name] === true)])),
    }
    const entry = useUpdateEntry(updates as unknown as ReturnType<typeof useWorkbenchUpdates>)
    expect([
      entry.updateEntryVisible.value,
      entry.sidebarUpdateLabel.value,
      entry.optionalUpdateCardActionText.value,
    ]).toEqual([isVisible, label, cardText])
  },
)
