import type { Onboarding } from './slices.ts'
import { useUserStore } from './user.ts'

const CONSOLE_ONBOARDING_VERSION = 'console-onboarding-v1'

/** First steps that the client remembers for the user. */
export function useOnboarding(): Onboarding {
  const user = useUserStore()
  user.ensureOnboardingState(CONSOLE_ONBOARDING_VERSION)
  return {
    completeOnboardingTask: (taskId) => user.completeOnboardingTask(taskId, CONSOLE_ONBOARDING_VERSION),
    // The guided tour is switched off.
    restartOnboardingTour() {},
  }
}
