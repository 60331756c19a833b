/** What paragraphs and runs do not say themselves, their styles say. */
import { findElement, listElements, readSetting, type XmlElement } from './wordXml.ts'

const MOST_STYLES = 20

/** What is switched on mostly says so by being there. */
function readValue(parent: XmlElement | undefined, names: readonly string[]): string | undefined {
  const setting = findElement(parent, ...names)
  return setting && (setting.attribs['w:val'] ?? 'on')
}

/** Reads a setting of a `w:p` or a `w:r`, such as 'w:rPr', 'w:sz'. */
export type SettingReader = (element: XmlElement, ...names: [string, ...string[]]) => string | undefined

export function createSettingReader(stylesPart: XmlElement | undefined): SettingReader {
  const all = listElements(stylesPart, 'w:style')
  const styles = new Map(all.map((style) => [style.attribs['w:styleId'], style]))
  const standard = all.find(
    ({ attribs }) => attribs['w:type'] === 'paragraph' && /^(?:1|true|on)$/.test(attribs['w:default'] ?? ''),
  )
  return (element, ...names) => {
    const isParagraph = element.name === 'w:p'
    const named = isParagraph ? readSetting(element, 'w:pPr', 'w:pStyle') : readSetting(element, 'w:rPr', 'w:rStyle')
    let value = readValue(element, names)
    let style = styles.get(named) ?? (isParagraph ? standard : undefined)
    for (let rest = MOST_STYLES; value === undefined && style && rest > 0; rest -= 1) {
      value = readValue(style, names)
      style = styles.get(readSetting(style, 'w:basedOn'))
    }
    const defaults = isParagraph ? findElement(stylesPart, 'w:docDefaults', `${names[0]}Default`) : undefined
    return value ?? readValue(defaults, names)
  }
}
