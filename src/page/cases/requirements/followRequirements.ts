import { shallowRef, watch } from 'vue'

const changes = shallowRef(0)

/** A screen that shows requirements hands in how it reads them anew: after one was changed, wherever that was done. */
export const followRequirements = (read: () => unknown) => watch(changes, read)
export const tellRequirementChange = (): void => {
  changes.value += 1
}
