import { shallowRef, watch, type Component, type Ref } from 'vue'
import { openDialog } from './openDialog.ts'

/**
 * For a dialog that others may open and close: raising the flag draws it, lowering it lets it go, and a dialog that
 * was closed lowers its flag. The dialog binds the flag as its `v-model`.
 */
export function useDialogFlag(load: () => Promise<{ default: Component }>): Ref<boolean> {
  const isShown = shallowRef(false)
  let isDrawn = false
  watch(
    isShown,
    (isWanted) => {
      if (!isWanted || isDrawn) return
      isDrawn = true
      const ending = new AbortController()
      const loadWanted = async () => {
        const loaded = await load()
        // Lowered before it could be drawn, it would stand there unseen for ever.
        if (!isShown.value) ending.abort()
        return loaded
      }
      void openDialog(loadWanted, {}, ending.signal).then(() => {
        isDrawn = isShown.value = false
      })
    },
    { flush: 'sync' },
  )
  return isShown
}
