import type MarkdownIt from 'markdown-it'
import { BACKTICK } from './backticks.ts'
import { FORMULA, isOpenFormula } from './formulas.ts'

const BEFORE = '\\s"\'`(<【（「“:：、，,；;*|'
/** "取$\eta=0.78$，则…" names no folder "取$". */
const NO_FORMULA = `(?!${FORMULA})`
const SIGN = NO_FORMULA + '(?!https?:\\/\\/)(?:[^\\s`*"\'<>|()[\\]]|\\([^\\s()]*\\))'
const FOLDER_SIGN = '[^\\s`*"\'<>|()[\\]:\\\\/]'
const NAME = `(?:${NO_FORMULA}[^${BEFORE}()[\\]\\\\/])+`
/** "\\\\nas\\_old\\a.xls", "shop\\_build\\a.dll": whoever keeps underscores from being marks writes no backslash before letters. */
const LETTER = '(?=[a-z\\d\\u4e00-\\u9fff])'
const WINDOWS_PATH = `(?:\\\\{2}${LETTER}${NAME}\\\\(?=[^\\s\\\\])|\\\\{0,2}${NAME}(?:\\\\{1,2}${NAME})*?\\\\${LETTER})`
const PATH = [
  `(?<![^${BEFORE}])(?:/(?![/\\s])(?:(?!\\\\)${SIGN})*|(?:[a-z]:[\\\\/]|%\\w{1,40}%\\\\|~[\\\\/]|(?:[^${BEFORE}\\\\/]+[\\\\/])*createContent[\\\\/]|${WINDOWS_PATH})(?:${SIGN})*)`,
  // "C:\Program Files (x86)\*.tmp"
  `(?:(?: (?:${FOLDER_SIGN}|\\([^\\s()]*\\))+){1,3}\\\\(?:${SIGN})*)*`,
  // Names may hold blanks: a word with another folder still belongs to them, and so does the ending of a document.
  `(?: ${FOLDER_SIGN}+[\\\\/](?:${SIGN})*)*`,
  `(?:(?: ${FOLDER_SIGN}+){1,6}?(?<=\\.(?:html?|mdx?|markdown|docx?|xlsx?|pptx?|pdf|csv|txt))(?!\\w))?`,
].join('')
/** The target of a link or picture ends with the file's ending: "![主图](createContent/主图 B款(新).png)". On the web, only a blank needs that. */
const TARGET =
  '(?<=\\]\\()(?<target>(?!(?!https?:[^\\s)]+ )[a-z][a-z\\d+.-]+:|//|#)(?:[^<>"\\n()]|\\([^<>"\\n()]*\\)){1,400}?\\.[a-z]\\w{0,7})(?=\\))'
/** These keep a sign from being a mark, in the middle of a line or at its head. "TEMP\*.log" are files, "/\*\/" looks for one, and "¯\_" is an arm. */
const ESCAPE = String.raw`\\(?!\([^\w\s()\u4e00-\u9fff][^()\s]{0,8}\)\/)[*_~\x60[\]()|$<>#%&\n](?<![\w.)\]]\\\*(?=\.[\w*])|\/\\\*(?=\/)|¯\\_)|\\[-+](?<=^[ \t]*..)|\\[.)](?<=^[ \t]*\d{1,9}..)`
/** "LIKE '%\\_%'" looks for the sign itself. */
const PATTERN = String.raw`['"](?=[^'"\n]{0,99}%)[^'"\n]{0,99}\\_[^'"\n]{0,99}['"]`
const VERBATIM_OR_PATH = new RegExp(
  `(${BACKTICK}|(\`+)[^\`]+\\2|${FORMULA}|${ESCAPE})|${TARGET}|${PATTERN}|${PATH}|\\\\{1,2}`,
  'gim',
)

/**
 * Marks of markdown are signs like all others in a path: "C:\.config\a--b.md", "/src/__init__/a..b.md". So is a backslash that
 * keeps no mark from being one: "\\server\文件", "\d+\.\d", `msgstr "\"是\""`.
 */
export function usePaths({ core }: MarkdownIt): void {
  core.ruler.before('inline', 'paths', ({ tokens, env }) => {
    for (const token of tokens) {
      if (token.type !== 'inline' || !/[\\/]|\]\(/.test(token.content) || isOpenFormula(token.content, env)) continue
      token.content = token.content.replace(VERBATIM_OR_PATH, (text, ...found) => {
        if (found[0]) return text
        // Between these, blanks and brackets are signs of the path, too.
        return (found.at(-1) as { target?: string }).target
          ? `<${text.replaceAll('\\', '\\\\')}>`
          : text.replace(/[\\_.~+(-]/g, '\\$&')
      })
    }
  })
}
