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

/** For whoever lets files leave this machine. */
export const knownSecrets = (): string[] => [...secrets]

// Names are matched from the telling word on, whatever stands before it: "OPENAI_API_KEY", "appSecret". Numbers of tokens are no secret.
// A value may stand in quotes, which are escaped where a record was written into a text of another one.
const NAME = String.raw`(?:key|token(?!s)|secret|passw(?:or)?d)[\w-]{0,40}`
const VALUE = String.raw`(?:"(?:[^"\\]|\\.)*"?|'(?:[^'\\]|\\.)*'?|\\+["'][^"'\\]*|[^\s"'\\&#,;}]+)`
const NAMED_SECRET = new RegExp(String.raw`(${NAME}\\*["']?\s{0,4}[=:]\s{0,4})${VALUE}`, 'gi')
const COMMAND_OPTION = new RegExp(String.raw`(--[\w-]{0,40}?${NAME}\s{1,4})(?!-)${VALUE}`, 'gi')
// "config set gateway.auth.token …": the value may be of several words, and nothing else stands behind it.
const CONFIG_VALUE = new RegExp(
  String.raw`(\bconfig\s{1,4}set\s[^\r\n]{0,200}?(?:key|token(?!s)|secret|passw(?:or)?d)[^\s]{0,80}\s)[^\r\n]+`,
  'gi',
)
const CREDENTIALS = /\b(Bearer\s+|Basic\s+(?=[a-z]*[A-Z\d+/=]))[\w.~+/=-]+/g

export function redactSecrets(text: string): string {
  let shown = text
  for (const secret of secrets) if (shown.includes(secret)) shown = shown.replaceAll(secret, '***')
  return shown
    .replace(CREDENTIALS, '$1***')
    .replace(NAMED_SECRET, '$1***')
    .replace(COMMAND_OPTION, '$1***')
    .replace(CONFIG_VALUE, '$1***')
}
