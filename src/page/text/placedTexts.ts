import { writePlacedTexts, type PlacedText } from '#shared/raisedSigns.ts'

/** Words that stand over the line, and under it. */
const RAISED = 'sup, [style*="vertical-align:super"], [style*="vertical-align: super"]'
const LOWERED = 'sub, [style*="vertical-align:sub"], [style*="vertical-align: sub"]'

export function listPlacedTexts(page: Node): (PlacedText & { node: Text })[] {
  const walker = document.createTreeWalker(page, NodeFilter.SHOW_TEXT)
  const texts: (PlacedText & { node: Text })[] = []
  while (walker.nextNode()) {
    const node = walker.currentNode as Text
    if (!node.data.trim()) continue
    const isIn = (places: string) => Boolean(node.parentElement?.closest(places))
    const place = isIn(RAISED) ? 'over' : isIn(LOWERED) ? 'under' : undefined
    texts.push({ node, text: node.data, place })
  }
  return texts
}

/** "5²" would be 52 wherever no words stand over the line. Programs for writing keep those that have no sign of their own. */
export function writePlacedSigns(page: Node, keepsOthers = false): void {
  const texts = listPlacedTexts(page)
  for (const [at, signs] of writePlacedTexts(texts).entries()) {
    const { node, text } = texts[at]!
    if (signs === text || (keepsOthers && signs.length !== text.length)) continue
    node.data = signs
    const place = node.parentElement!.closest(`${RAISED}, ${LOWERED}`)
    place?.replaceWith(...place.childNodes)
  }
}
