/** 32-bit FNV-1a over whole UTF-16 units, in base 36. Stored ids rest on it: it must never change. */
export function hashChatMessageIdentity(text: string): string {
  let hash = 2166136261
  for (let index = 0; index < text.length; index += 1) {
    hash = Math.imul(hash ^ text.charCodeAt(index), 16777619)
  }
  return (hash >>> 0).toString(36)
}
