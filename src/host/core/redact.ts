/**
 * Secrets that the host holds. Their owners name them here when they read or make them, and no logged line shows them.
 */
const secrets = new Set<string>()
const SHORTEST_SECRET = 8
const MOST_SECRETS = 200

export function rememberSecret(value: unknown): void {
  if (typeof value !== 'string' || value.trim().length < SHORTEST_SECRET) return
  secrets.add(value.trim())
  if (secrets.size > MOST_SECRETS) secrets.delete(secrets.values().next().value!)
}

const NAMED_SECRET = /\b((?:access_|auth_)?token|satoken|api[_-]?key|password|secret)(=|"?\s*:\s*"?)[^\s"'&#,;}]+/gi
const BEARER = /\b(Bearer)\s+[\w.~+/=-]+/g

export function redactSecrets(text: string): string {
  let shown = text
  for (const secret of secrets) if (shown.includes(secret)) shown = shown.replaceAll(secret, '***')
  return shown.replace(NAMED_SECRET, '$1$2***').replace(BEARER, '$1 ***')
}
