import { hashText } from '../market/creators/palettes.ts'

/** Each application keeps its cookies and its storage for itself, and finds them again after a restart. */
export function resolvePartition(applicationId: string): string {
  const id = applicationId.trim() || 'application'
  return `persist:quelvar-app-${id.replace(/[^\w-]+/g, '-').slice(0, 64)}-${hashText(id).toString(36)}`
}

const FIRST_USER = 'quelvar:applicationUser:'
/**
 * Of several people on one machine, each has a storage of their own: a diary is read and written over by nobody else.
 * The plain one stays with the first.
 */
export function resolveOwnPartition(applicationId: string, accountId: string): string {
  const partition = resolvePartition(applicationId)
  const own = `${partition}-${hashText(accountId).toString(36)}`
  try {
    const first = localStorage.getItem(FIRST_USER + partition)
    if (first === null) localStorage.setItem(FIRST_USER + partition, accountId)
    return (first ?? accountId) === accountId ? partition : own
  } catch {
    return own
  }
}
