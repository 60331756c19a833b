const THEMES = ['blue', 'sky', 'violet', 'emerald', 'amber', 'rose'] as const

/** Everybody without a picture keeps their colour. */
export function resolveUserAvatarThemeBySeed(seed: string): (typeof THEMES)[number] {
  let hash = 0
  for (let at = 0; at < seed.trim().length; at++) hash = (Math.imul(hash, 31) + seed.trim().charCodeAt(at)) | 0
  return THEMES[Math.abs(hash) % THEMES.length]!
}
