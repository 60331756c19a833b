/** Only its styles tell that "Annex: Payments in Shidian" is a heading. */
import { signLevel } from './wordSigns.ts'
import { listElements, readSetting, readWhole, type XmlElement } from './wordXml.ts'

const LEVELS = 9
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
    return level < LEVELS ? signLevel(level) : ''
  }
}
