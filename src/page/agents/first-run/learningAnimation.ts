/** While somebody is being hired, books fly to them. One round lasts 5.8 s and begins anew for as long as it takes. */

const ROUND_SECONDS = 5.8
/**
 * Seconds between the starts of two books: with eight, the last sets out at 7 × 0.16 = 1.12.
 */
const BOOK_PAUSE = 0.16
/**
 * Seconds from a book's start to its blow. The flight itself lasts 1.92, so the face begins to
 * answer while the book is still fading into it.
 */
const ARRIVES_AFTER = 1.48

const SINE_IN_OUT = 'cubic-bezier(0.37, 0, 0.63, 1)'
const CUBIC_OUT = 'cubic-bezier(0.33, 1, 0.68, 1)'
const QUAD_OUT = 'cubic-bezier(0.5, 1, 0.89, 1)'
const QUART_IN = 'cubic-bezier(0.5, 0, 0.75, 0)'

/** Where each book stands around the face, how it leans, and its colours: cover, pages, spine, bookmark, shadow. */
export const LEARNING_BOOKS = [
  { direction: -135, lean: -24, colours: ['#2b6b67', '#eef1f4', '#1e4d4a', '#ebe948', '#06202a'] },
  { direction: -90, lean: -8, colours: ['#b5583c', '#f6efe6', '#84402b', '#ffffff', '#2a0f08'] },
  { direction: -45, lean: 18, colours: ['#4a5a8c', '#eef1f4', '#354166', '#f0dcd6', '#0d1530'] },
  { direction: 0, lean: 12, colours: ['#c9973a', '#f8f7ee', '#98712a', '#14283b', '#33240a'] },
  { direction: 45, lean: 28, colours: ['#3f5d52', '#eef1f4', '#2c423a', '#e7b84b', '#0b1f17'] },
  { direction: 90, lean: -6, colours: ['#8a3d45', '#f6efe6', '#652c33', '#d9e3ea', '#26080c'] },
  { direction: 135, lean: -20, colours: ['#5b7f9c', '#eef1f4', '#425c72', '#ffffff', '#0b1f30'] },
  { direction: 180, lean: 16, colours: ['#7a6a96', '#f3f0f7', '#584c6d', '#ebe948', '#1a1128'] },
] as const

/**
 * There must be three rings, at least one book, and no more books than `LEARNING_BOOKS` has
 * entries, as they are matched by place.
 */
export interface LearningStage {
  avatar: HTMLElement
  core: HTMLElement
  glow: HTMLElement
  impact: HTMLElement
  /** From the inner one to the outer one. */
  rings: readonly HTMLElement[]
  books: readonly HTMLElement[]
}

/**
 * The easing governs the way from this moment to the next one, so on the last moment it has no
 * effect.
 */
type Moment = [seconds: number, state: Keyframe, easing?: string]

/** Plays moments of the round; before the first and after the last of them nothing changes. */
function playRound(element: HTMLElement, moments: readonly Moment[]): Animation {
  // Keyframes want shares of the round: 1.9 s becomes 1.9 / 5.8 ≈ 0.33.
  const frames = moments.map(([seconds, state, easing = 'linear']) => ({
    ...state,
    easing,
    offset: seconds / ROUND_SECONDS,
  }))
  // The first and last states are repeated at the ends of the round, which holds them still there.
  // Moments beyond the round are dropped, so a movement has to end within 5.8 s.
  const all = [
    { ...moments[0]![1], offset: 0 },
    ...frames.filter(({ offset }) => offset > 0 && offset < 1),
    { ...moments.at(-1)![1], offset: 1 },
  ]
  // A first moment at 0 was filtered out above, and its copy has no easing. Putting the frame
  // itself there keeps the easing.
  if (frames[0]!.offset === 0) all[0] = frames[0]!
  return element.animate(all, { duration: ROUND_SECONDS * 1000, iterations: Infinity })
}

/**
 * The way out and the way back take `seconds` each, and the rest of the round is still. The
 * slowest ring just fits: 0.2 + 2 × 2.8 = 5.8.
 */
const thereAndBack = (from: Keyframe, to: Keyframe, seconds: number, start = 0): Moment[] => [
  [start, from, SINE_IN_OUT],
  [start + seconds, to, SINE_IN_OUT],
  [start + 2 * seconds, from],
]

const centreOf = (element: HTMLElement) => {
  const { left, top, width, height } = element.getBoundingClientRect()
  return { x: left + width / 2, y: top + height / 2 }
}

/** Answers how it is stopped. */
export function startLearningAnimation({ avatar, core, glow, impact, rings, books }: LearningStage): () => void {
  // Measured once, in viewport coordinates. If the layout changes later, the books keep flying to
  // the old place until the animation is started anew.
  const target = centreOf(avatar)
  // For eight books these are 1.48, 1.64 and so on up to 2.6.
  const arrivals = books.map((_, at) => at * BOOK_PAUSE + ARRIVES_AFTER)
  const running = [
    playRound(
      avatar,
      thereAndBack({ transform: 'translateY(0) scale(1)' }, { transform: 'translateY(-8px) scale(1.02)' }, 1.9),
    ),
    playRound(
      glow,
      thereAndBack({ transform: 'scale(0.9)', opacity: 0.28 }, { transform: 'scale(1.18)', opacity: 0.52 }, 2.1),
    ),
    ...(
      [
        [0.94, 0.22, 1.08, 0.5, 2.3],
        [1, 0.14, 1.12, 0.34, 2.6],
        [1.06, 0.08, 1.18, 0.2, 2.8],
      ] as const
    ).map(([small, pale, large, clear, seconds], at) =>
      playRound(
        rings[at]!,
        thereAndBack(
          { transform: `scale(${small})`, opacity: pale },
          { transform: `scale(${large})`, opacity: clear },
          seconds,
          at * 0.1,
        ),
      ),
    ),
    playImpacts(
      impact,
      arrivals,
      { transform: 'scale(0.72)', opacity: 0 },
      { transform: 'scale(1)', opacity: 0.2 },
      { transform: 'scale(1.24)', opacity: 0.34 },
    ),
    playImpacts(
      core,
      arrivals,
      { transform: 'scale(1)', boxShadow: '0 8px 24px rgb(0 0 0 / 0.3)' },
      { transform: 'scale(1.02)', boxShadow: '0 8px 32px rgb(60 90 140 / 0.4)' },
      { transform: 'scale(1.04)', boxShadow: '0 8px 44px rgb(90 130 200 / 0.55)' },
    ),
    ...books.map((book, at) => {
      const { x, y } = centreOf(book)
      const [right, down] = [target.x - x, target.y - y]
      const lean = LEARNING_BOOKS[at]!.lean
      // Books to the left of the face turn clockwise on their way, the others against it.
      const turn = right >= 0 ? 1 : -1
      const start = at * BOOK_PAUSE
      // `share` is the part of the way covered: 0 at the book's own place, 1 at the centre of the
      // face. `translate` stands first, so its pixels are not scaled or rotated.
      const fly = (share: number, scale: number, degrees: number, opacity: number): Keyframe => ({
        transform: `translate(${right * share}px, ${down * share}px) scale(${scale}) rotate(${degrees}deg)`,
        opacity,
      })
      // Appears in place, drifts a quarter of the way, then plunges while it shrinks and fades. It
      // stays invisible until the next round.
      return playRound(book, [
        [start, fly(0, 0.94, lean, 0), CUBIC_OUT],
        [start + 0.22, fly(0, 0.94, lean, 1), QUAD_OUT],
        [start + 0.52, fly(0.24, 0.9, lean + 6 * turn, 1), QUART_IN],
        [start + 1.92, fly(1, 0.18, lean + 18 * turn, 0)],
      ])
    }),
  ]
  // Cancelling takes the effects away, so each element falls back to its own styles.
  return () => {
    for (const each of running) each.cancel()
  }
}

/** Books arrive faster than one blow fades: between two of them it only eases off. */
function playImpacts(
  element: HTMLElement,
  arrivals: readonly number[],
  still: Keyframe,
  between: Keyframe,
  hit: Keyframe,
): Animation {
  // Each blow peaks 0.08 s after its arrival, midway to the next: 1.48 still, 1.56 hit, 1.64
  // between, 1.72 hit. After the last arrival at 2.6 it fades out until 3.08.
  const blows = arrivals.flatMap((at, index): Moment[] => [
    [at, index === 0 ? still : between, CUBIC_OUT],
    [at + BOOK_PAUSE / 2, hit, CUBIC_OUT],
  ])
  return playRound(element, [...blows, [arrivals.at(-1)! + 0.48, still]])
}
