const FULL = /[\u1100-\u115f\u2e80-\uffdc]/g

/** How wide a text is about, in figures: a Chinese sign takes the room of two. */
export const measureText = (text: string): number => text.length + (text.match(FULL)?.length ?? 0)
