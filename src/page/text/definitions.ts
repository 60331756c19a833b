import type MarkdownIt from 'markdown-it'
import type Token from 'markdown-it/lib/token.mjs'

const LINE = /^\[((?!\^)[^[\]]+)\]:[ \t]*(?:<([^<>]+)>|(\S+))(?:[ \t]+(?:"([^"]*)"|'([^']*)'|\(([^()]*)\)))?[ \t]*$/
const ADDRESS = /^(?:[a-z][a-z\d+.-]+:\/\/|mailto:|[a-z]:[\\/]|~?[\\/]|\.{1,2}\/|#)/i

interface Definition {
  href: string
  title: string
  isUsed: boolean
}
export interface Environment {
  references?: Record<string, Definition>
  /** What refers to an address may stand in a part that was drawn before. */
  isBeingWritten?: boolean
  /** The text ends in the middle of a line. */
  isBreakingOff?: boolean
  /** What stood outside of lists until here, also in a part that was drawn before. */
  above?: readonly string[]
}

/**
 * "[1]: https://…" goes when a link needs it, and only then: writers also begin notes like that, "[注意]: 该门店已停业" or
 * "[1]: 国家统计局年度公报".
 */
export function useDefinitions({ block, core, utils, normalizeLink, validateLink }: MarkdownIt): void {
  block.ruler.at('reference', (state, start, _end, silent) => {
    const env = state.env as Environment
    const line = state.getLines(start, start + 1, state.blkIndent, false).trim()
    const [, name = '', enclosed, bare = '', ...titles] = (line.startsWith('[') && LINE.exec(line)) || []
    const label = utils.normalizeReference(name)
    const href = ADDRESS.test(enclosed ?? bare) ? normalizeLink(enclosed ?? bare) : ''
    if (silent || !href || !validateLink(href) || env.references?.[label]) return false
    const definition: Definition = {
      title: titles.find(Boolean) ?? '',
      isUsed: false,
      get href() {
        this.isUsed = true
        return href
      },
    }
    env.references ??= {}
    env.references[label] = definition
    for (const [type, tag, nesting] of [
      ['paragraph_open', 'p', 1],
      ['inline', '', 0],
      ['paragraph_close', 'p', -1],
    ] as const) {
      Object.assign(state.push(type, tag, nesting), {
        meta: definition,
        map: [start, start + 1],
        ...(nesting === 0 && { content: `\\${line}`, children: [] }),
      })
    }
    state.line = start + 1
    return true
  })
  core.ruler.after('inline', 'definitions', (state) => {
    const { references, isBeingWritten } = state.env as Environment
    const isNeeded = ({ meta }: Token) =>
      (meta as Definition | null)?.isUsed === undefined || !(isBeingWritten || (meta as Definition).isUsed)
    if (references) state.tokens = state.tokens.filter(isNeeded)
  })
}
