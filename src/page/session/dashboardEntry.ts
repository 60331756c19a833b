/** Left in page session storage by setup: the workbench, which needs a running gateway, may be entered once. */
export const DASHBOARD_ENTRY_KEY = 'quelvar:allow-dashboard-entry-once'

export function allowDashboardEntry(): void {
  try {
    sessionStorage.setItem(DASHBOARD_ENTRY_KEY, '1')
  } catch {
    // The guard then leads back to setup.
  }
}

export function forbidDashboardEntry(): void {
  try {
    sessionStorage.removeItem(DASHBOARD_ENTRY_KEY)
  } catch {
    // Without page storage there is no allowance either.
  }
}

/** True at most once for each allowance. */
export function consumeDashboardEntryAllowance(): boolean {
  try {
    if (sessionStorage.getItem(DASHBOARD_ENTRY_KEY) !== '1') return false
  } catch {
    return false
  }
  forbidDashboardEntry()
  return true
}
