/** HTML that the client writes for others. What stands in it as text or attribute stays text, whatever it holds. */
export interface Markup {
  readonly markup: string
}
type Part = string | Markup | readonly Markup[] | false | undefined

const ENTITIES: Record<string, string> = {
  '&': '&amp;',
  '<': '&lt;',
  '>': '&gt;',
  '"': '&quot;',
  "'": '&#39;',
  '`': '&#96;',
}
export const escapeHtml = (text: string): string => text.replace(/[&<>"'`]/g, (sign) => ENTITIES[sign]!)

function write(part: Part): string {
  if (part === undefined || part === false) return ''
  if (typeof part === 'string') return escapeHtml(part)
  return 'markup' in part ? part.markup : part.map(({ markup }) => markup).join('\n')
}

/** For HTML that is safe already. */
export const asMarkup = (markup: string): Markup => ({ markup })
export const html = (texts: TemplateStringsArray, ...parts: readonly Part[]): Markup =>
  asMarkup(String.raw({ raw: texts }, ...parts.map(write)))
