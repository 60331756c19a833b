import { shallowRef, watch } from 'vue'

/** What a form lacks: told at the field, which then has the focus. */
export type Lack<Field extends string = string> = { field: Field; text: string }

/**
 * `const lack = useLack(form)`, and `lack.tell({ field: 'name', text: '请填写需求名称' })` in place of sending.
 * `<form-field :lack="lack.of('name')">` round the field shows it until the field changes.
 */
export function useLack<Form extends object>(form: Form) {
  type Field = keyof Form & string
  const told = shallowRef<Lack<Field>>()
  watch(
    () => [told.value, told.value && form[told.value.field]] as const,
    ([lack], [before]) => {
      if (lack === before) told.value = undefined
    },
    { deep: true },
  )
  return {
    /** The same lack is told again when somebody tries again. */
    tell: (lack: Lack<Field>) => {
      told.value = { ...lack }
    },
    of: (field: Field) => (told.value?.field === field ? told.value : undefined),
  }
}
