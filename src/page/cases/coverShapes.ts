import { ByteBoundedLruCache } from '../text/lru.ts'

/** Width by height of covers that were seen, by address: a card that comes back has its height at once. */
const shapes = new ByteBoundedLruCache<number>({ maxEntries: 500 })

export const recallCoverShape = (address: string): number => shapes.get(address) ?? 4 / 3

/** The shape in which the cover is shown: very tall and very wide ones are cropped. */
export function learnCoverShape(address: string, width: number, height: number): number {
  if (width && height) shapes.set(address, Math.min(16 / 9, Math.max(2 / 3, width / height)))
  return recallCoverShape(address)
}
