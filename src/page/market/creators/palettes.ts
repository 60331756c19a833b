const PALETTES = [['#d9e3ea', '#b9cad6'], ['#e5ddcf', '#d0c3ad'], ['#dfe6d5', '#c2cfb3'], ['#f0dcd6', '#dcbdb3'], ['#dcdeea', '#bfc3d9']] as const

/** The ground on which something without a picture stands: always the same one for the same text. */
export function resolveFallbackPalette(text: string): string {
  let hash = 0
  for (let at = 0; at < text.length; at += 1) hash = (Math.imul(hash, 31) + text.charCodeAt(at)) >>> 0
  return `linear-gradient(135deg, ${PALETTES[hash % PALETTES.length]!.join(', ')})`
}
