import { computed, reactive, shallowRef } from 'vue'
import { listen } from './listen.ts'

/**
 * For what a program writes over people's own words: a step back brings them again. Fields can't do that by themselves, since
 * they begin anew with a text that comes from elsewhere. `form` answers the reactive record that is written to, `isShown` whether
 * people see it.
 */
export function useStepBack<Form extends object>(form: () => Form, isShown = () => true) {
  type Texts = Partial<Form>
  const steps = shallowRef<{ form: Form; before: Texts; after: Texts }[]>([])
  const fieldsOf = (texts: Texts) => Object.keys(texts) as (keyof Form)[]
  const isSame = (one: unknown, other: unknown) => JSON.stringify(one) === JSON.stringify(other)
  const last = computed(() => steps.value.findLast((step) => step.form === form()))
  /** What somebody has changed since is their own again. */
  const untouched = computed(() => (last.value ? fieldsOf(last.value.after).filter((field) => isSame(form()[field], last.value!.after[field])) : []))

  function write(texts: Texts): void {
    const written = form()
    const changed = fieldsOf(texts).filter((field) => !isSame(written[field], texts[field]))
    const pick = (from: Texts) => Object.fromEntries(changed.map((field) => [field, from[field]])) as Texts
    if (changed.length > 0) steps.value = [...steps.value, { form: written, before: pick(written), after: pick(texts) }]
    // Lists may be written to in place.
    Object.assign(written, structuredClone(texts))
  }
  function goBack(): void {
    const step = last.value
    if (!step) return
    for (const field of untouched.value) form()[field] = step.before[field]!
    steps.value = steps.value.filter((one) => one !== step)
  }

  listen(document, 'keydown', (event) => {
    const isUndo = (event.ctrlKey || event.metaKey) && !event.shiftKey && !event.altKey && event.key.toLowerCase() === 'z'
    if (!isUndo || !isShown() || !last.value || untouched.value.length === 0) return
    // What was typed since is taken back by its field, first.
    const { target } = event
    if (target instanceof HTMLElement && target.isContentEditable) {
      const now = JSON.stringify(form())
      setTimeout(() => { if (JSON.stringify(form()) === now) goBack() })
      return
    }
    const isField = target instanceof HTMLInputElement || target instanceof HTMLTextAreaElement
    if (isField && !Object.values<unknown>(last.value.after).includes(target.value)) return
    // The browser would take back what was typed anywhere.
    event.preventDefault()
    goBack()
  }, { capture: true })

  return reactive({ write, goBack, canGoBack: computed(() => untouched.value.length > 0) })
}
