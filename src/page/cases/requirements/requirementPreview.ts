import { renderChatMarkdown } from '../../text/markdown.ts'
import { extractPlainTextFromRichText } from '../../text/richText.ts'
import type { Requirement } from './records.ts'

/** Many begin with the first heading of the form that the AI writes, which says nothing here. */
const FIRST_HEADING = /^(?:#{1,6} *)?(?:\*\*|__)? *1 *[.、] *业务背景 *\/ *起因 *(?:[:：] *)?(?:\*\*|__)? *[:：]?\s*/

/** What a card tells of a requirement: its description without marks, in one line. */
export const previewRequirement = ({ demandDescription }: Requirement): string =>
  extractPlainTextFromRichText(
    renderChatMarkdown(demandDescription.replace(/\r\n?/g, '\n').trim().replace(FIRST_HEADING, '')),
  )
    .replace(/\s+/g, ' ')
    .trim()
