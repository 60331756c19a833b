/** Numbers are written in groups, "138 0013 8000", and pasted like that: blanks don't count, not even against the length. */
export const keepWithoutBlanks = (text: string, most: number): string => text.replace(/\s/g, '').slice(0, most)
