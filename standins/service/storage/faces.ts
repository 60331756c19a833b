/** People in a few strokes, on a grid of 40. */

type Head = { behind?: string; front: string; inkedEdge?: boolean; extra?: string }

const HEADS: Head[] = [
  {
    behind: '<path d="M11 34V17c0-7 4-10.7 9-10.7S29 10 29 17v17z"/>',
    front:
      'M12.8 19.5c0-8 2.7-10.7 7.2-10.7s7.2 2.7 7.2 10.7c-1.2-2.5-1.5-4.5-1.6-6.3-3 1-8.2.9-11.2 0-.1 1.8-.4 3.8-1.6 6.3z',
    extra:
      '<g fill="none" stroke="#2b211d" stroke-width=".9"><circle cx="17" cy="19" r="2.1"/><circle cx="23" cy="19" r="2.1"/><path d="M19.1 19h1.8"/></g>',
  },
  {
    front:
      'M12.5 18.5c-1-7.5 2-11.5 7.7-11.5 4.8 0 8 3.6 7.2 11.5-.8-2.2-1.3-3.6-1.6-5.3-4 .4-7.6-.4-9.9-2.3-.8 2.9-2 4.9-3.4 7.6z',
    inkedEdge: true,
  },
  {
    behind: '<circle cx="20" cy="6.5" r="4"/>',
    front: 'M12.5 19c-.9-8 2.5-11.5 7.5-11.5S28.4 11 27.5 19c-.7-3.7-2.7-6-7.5-7-4.8 1-6.8 3.3-7.5 7z',
    inkedEdge: true,
  },
  {
    front:
      'M12.6 18.5c-.9-8.2 3-11.7 8-11.7 5.2 0 8 3.2 7 11.7-.6-3.2-1.7-5-3.1-6.1-2.6 1.2-7.1 1.1-9 .2-1.5 1.2-2.5 3-2.9 5.9z',
    inkedEdge: true,
    extra: '<path d="M17 31.5l3 4.2 3-4.2 1.5.4L20 39l-4.5-7.1z" fill="#fff"/>',
  },
  {
    behind:
      '<path d="M10.5 25c-1.5-3 .2-5 .2-8 0-7 4.3-10.5 9.3-10.5s9.3 3.5 9.3 10.5c0 3 1.7 5 .2 8-1 2-4 2.5-5 1.5h-9c-1 1-4 .5-5-1.5z"/>',
    front:
      'M12.9 19.5c-.2-3 .6-5.5 2.6-7.3 2 2 6.5 3.3 11.3 3 .4 1.3.5 2.8.3 4.3 1.5-6.5-.8-11.2-7.1-11.2s-8.6 4.7-7.1 11.2z',
  },
  {
    front: 'M13 17c-.6-6.5 2.6-9.2 7-9.2s7.6 2.7 7 9.2c-.5-2.3-1-3.4-1.7-4.3-3.2.8-7.4.8-10.6 0-.7.9-1.2 2-1.7 4.3z',
    inkedEdge: true,
    extra: '<path d="M16 31.2l4 3.3 4-3.3" fill="none" stroke="#d3dbe1" stroke-width="1.1"/>',
  },
]
const GROUNDS = ['#e5ddcf', '#d9e3ea', '#dfe6d5', '#f0dcd6', '#dcd8e6', '#cfdcd9', '#cddbe6']
const COATS = ['#6c7f6a', '#2f6f8f', '#c9664a', '#22384c', '#e7b84b', '#4a5a8c', '#2b6b67', '#b5583c']
const HAIR = ['#2b211d', '#3a2a22', '#4a2d20', '#1d2430', '#6b3f2a', '#10151c']
const SKIN = [
  ['#f3cfb3', '#e3b594'],
  ['#e9bd98', '#d5a27b'],
  ['#dba982', '#c48f68'],
] as const

/** Numbered names, as a row of presets has them, take turns; all others get what belongs to them. */
export function drawFace(name: string, chance: (index: number) => number): string {
  const number = Number(/-(\d+)$/.exec(name)?.[1] ?? Number.NaN)
  const pick = <T>(list: readonly T[], index: number): T =>
    list[
      Number.isNaN(number)
        ? Math.floor(chance(index) * 0.999 * list.length)
        : (number * (index + 1) + index) % list.length
    ]!
  const { behind = '', front, inkedEdge, extra = '' } = pick(HEADS, 0)
  const hair = pick(HAIR, 4)
  const [skin, neck] = pick(SKIN, 1)
  return `<rect width="40" height="40" fill="${pick(GROUNDS, 2)}"/><g fill="${hair}">${behind}</g>
<path d="M5 42c0-8.5 6-12.5 15-12.5S35 33.5 35 42z" fill="${pick(COATS, 2)}"/><path d="M16.5 24h7v6.2c0 1.3-1.6 2.6-3.5 2.6s-3.5-1.3-3.5-2.6z" fill="${neck}"/>
<ellipse cx="20" cy="18.5" rx="6.8" ry="7.9" fill="${skin}"/><path d="${front}" fill="${hair}"${inkedEdge ? ` stroke="${hair}" stroke-width=".7" stroke-linejoin="round"` : ''}/>${extra}`
}
