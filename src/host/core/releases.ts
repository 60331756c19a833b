/** What was opened and must be closed when its owner stops. Closing runs backwards and goes on after a failure. */
export function createReleases() {
  const releases: Array<() => void> = []
  return {
    add(release: () => void) { releases.push(release) },
    run() { for (const release of releases.splice(0).reverse()) ignoreFailure(release) },
  }
}

export function ignoreFailure(step: () => void): void {
  try {
    step()
  } catch {
    // The next step matters more than this one's reason.
  }
}

export const messageOf = (error: unknown, fallback = ''): string =>
  ((error instanceof Error ? error.message : typeof error === 'string' ? error : '').trim() || fallback)
