import { shallowRef, watch } from 'vue'
import { listen } from '../../look/listen.ts'

const changes = shallowRef(0)

/** After the user has changed a requirement, wherever that was done. */
export const onRequirementChange = (hear: () => unknown) => watch(changes, hear)
export const tellRequirementChange = (): void => {
  changes.value += 1
}

/** A screen that shows requirements hands in how it reads them anew: what the other side has done comes as a notice. */
export function followRequirements(read: () => unknown): void {
  onRequirementChange(read)
  listen(window, 'quelvar:official-notice-system-event', () => void read())
}
