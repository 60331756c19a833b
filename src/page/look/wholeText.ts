import type { Directive } from 'vue'

/** On an `el-input` with a `maxlength`: a text that is too long comes whole when it is pasted, its counter says so, and whoever sends it checks. */
export const vWholeText: Directive<HTMLElement> = { mounted: (field) => field.querySelector('input, textarea')?.removeAttribute('maxlength') }
