import type { RatingBadge } from './evaluationRecords.ts'

export interface BadgeArt {
  name: 'verified' | 'featured' | 'hot' | 'new' | 'default'
  /** Drawn behind the card's text. */ icon: string
}

/** The first that one of the badges speaks of. */
const THEMES: readonly (BadgeArt & { words: RegExp })[] = [
  { name: 'verified', icon: 'circle-check', words: /verified|official|认证|官方/ },
  { name: 'featured', icon: 'medal', words: /featured|pick|recommend|精选|推荐/ },
  { name: 'hot', icon: 'trend', words: /hot|popular|trend|热门|热榜|火爆/ },
  { name: 'new', icon: 'bolt', words: /new|fresh|latest|上新|新品|新/ },
  { name: 'default', icon: 'medal', words: /^/ },
]

export function resolveBadgeArtTheme(badges: readonly RatingBadge[]): BadgeArt | undefined {
  const texts = badges.map(({ type, apiType, icon, label }) => [type, apiType, icon, label].join(' ').toLowerCase())
  return THEMES.find(({ words }) => texts.some((text) => words.test(text)))
}
