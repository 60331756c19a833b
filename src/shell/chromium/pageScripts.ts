import { readFileSync } from 'node:fs'

/** Stands for the page's own `transport` among the values: no text can carry it. */
export const PAGE_VALUE = Symbol('transport')

/** A function from `page/` as text, called with these values there. */
export function callInPage(
  name: 'dialog' | 'embeddedView' | 'paste' | 'transport' | 'window',
  ...args: unknown[]
): string {
  const source = readFileSync(new URL(`./page/${name}.js`, import.meta.url), 'utf8')
  const values = args.map((value) => (value === PAGE_VALUE ? 'transport' : JSON.stringify(value)))
  return `(${source.slice(source.indexOf('export ') + 7).trimEnd()})(${values.join(', ')})`
}
