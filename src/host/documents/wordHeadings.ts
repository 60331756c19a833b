/** Only its styles tell that "Annex: Payments in Shidian" is a heading. The text has no place for that. */
import { listElements, readSetting, readWhole, type XmlElement } from './wordXml.ts'

/** One for each of the nine levels, before the words of a heading. No text that people exchange holds such signs. */
const FIRST_SIGN = 0xfdd0
const LEVELS = 9
const SIGNS = /[\ufdd0-\ufdd8]/g
const SIGN_BEFORE_BLANKS = /([\ufdd0-\ufdd8])(\s+)/g
const MOST_STYLES = 20

/** Word's own styles have these names in every language. */
const STYLE_NAME = /^(?:title|heading ([1-9]))$/i

/** Answers the sign of a heading by its properties, and nothing for other paragraphs. */
export function createHeadingSigns(stylesPart: XmlElement | undefined): (properties: XmlElement) => string {
  const styles = new Map(listElements(stylesPart, 'w:style').map((style) => [style.attribs['w:styleId'], style]))
  function readStyle(id: string | undefined, rest = MOST_STYLES): number | undefined {
    const style = styles.get(id)
    if (!style || rest === 0) return undefined
    const own = readWhole(readSetting(style, 'w:pPr', 'w:outlineLvl'))
    const named = STYLE_NAME.exec(readSetting(style, 'w:name') ?? '')
    return own ?? (named ? Number(named[1] ?? 1) - 1 : readStyle(readSetting(style, 'w:basedOn'), rest - 1))
  }
  return (properties) => {
    const own = readWhole(readSetting(properties, 'w:outlineLvl'))
    const level = own ?? readStyle(readSetting(properties, 'w:pStyle')) ?? LEVELS
    return level < LEVELS ? String.fromCharCode(FIRST_SIGN + level) : ''
  }
}

/** Many headings begin with the break of a page: their signs belong to the line that has words. */
export const placeHeadingSigns = (text: string): string => text.replace(SIGN_BEFORE_BLANKS, '$2$1')
export const dropHeadingSigns = (text: string): string => text.replace(SIGNS, '')
/** Counted from 0, the highest. */
export function readHeadingLevel(line: string): number | undefined {
  const at = line.search(SIGNS)
  return at < 0 ? undefined : line.charCodeAt(at) - FIRST_SIGN
}
