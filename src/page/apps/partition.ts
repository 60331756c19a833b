import { hashText } from '../market/creators/palettes.ts'

/** Each application keeps its cookies and its storage for itself, and finds them again after a restart. */
export function resolvePartition(applicationId: string): string {
  const id = applicationId.trim() || 'application'
  return `persist:quelvar-app-${id.replace(/[^\w-]+/g, '-').slice(0, 64)}-${hashText(id).toString(36)}`
}
