import { watch } from 'vue'

/** What the user has tried counts however it came about: here, by an agent, or in an earlier session. */
export function noteOnboardingFacts(
  facts: Readonly<Record<string, () => boolean>>,
  complete: (taskId: string) => unknown,
): void {
  for (const [taskId, isDone] of Object.entries(facts))
    watch(
      isDone,
      (holds) => {
        if (holds) complete(taskId)
      },
      { immediate: true },
    )
}
