/** For steps that must not hold up the next one. */
export function ignoreFailure(step: () => void): void {
  try {
    step()
  } catch {
    // The next step matters more than this one's reason.
  }
}

export const messageOf = (error: unknown, fallback = ''): string =>
  ((error instanceof Error ? error.message : typeof error === 'string' ? error : '').trim() || fallback)
