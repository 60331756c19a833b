import { shallowRef, watch } from 'vue'

const changes = shallowRef(0)

/** A screen that shows requirements hands in how it reads them anew: after one was changed, wherever that was done. */
export const followDemands = (read: () => unknown) => watch(changes, read)
export const tellDemandChange = (): void => {
  changes.value += 1
}
