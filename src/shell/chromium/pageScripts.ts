import { readFileSync } from 'node:fs'

/** A function from `page/` as text, called with these values there. */
export function callInPage(name: 'dialog' | 'embeddedView' | 'transport' | 'window', ...args: unknown[]): string {
  const source = readFileSync(new URL(`./page/${name}.js`, import.meta.url), 'utf8')
  return `(${source.slice(source.indexOf('export ') + 7).trimEnd()})(${args.map((value) => JSON.stringify(value)).join(', ')})`
}
