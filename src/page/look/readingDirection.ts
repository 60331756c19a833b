/** Letters of Arabic, Hebrew and their like. */
export const FROM_RIGHT = /[\u0590-\u08ff\ufb1d-\ufdff\ufe70-\ufefc]/

/** A guest's name turns no Chinese sentence round, and no list of guests. */
export function isReadFromRight(words: string): boolean {
  if (!FROM_RIGHT.test(words)) return false
  const letters = words.match(/\p{L}/gu) ?? []
  return (
    FROM_RIGHT.test(letters[0] ?? '') && letters.filter((letter) => FROM_RIGHT.test(letter)).length > letters.length / 2
  )
}
