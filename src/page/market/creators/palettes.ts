const PALETTES = [
  ['#d9e3ea', '#b9cad6'],
  ['#e5ddcf', '#d0c3ad'],
  ['#dfe6d5', '#c2cfb3'],
  ['#f0dcd6', '#dcbdb3'],
  ['#dcdeea', '#bfc3d9'],
] as const

/** The same text gives the same number, on every machine. */
export function hashText(text: string): number {
  let hash = 0
  for (let at = 0; at < text.length; at++) hash = (Math.imul(hash, 31) + text.charCodeAt(at)) >>> 0
  return hash
}

/** The ground on which something without a picture stands: always the same one for the same text. */
export const resolveFallbackPalette = (text: string): string =>
  `linear-gradient(135deg, ${PALETTES[hashText(text) % PALETTES.length]!.join(', ')})`
