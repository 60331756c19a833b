/*
 * Writes the user's preferred skills ahead of a turn's text and reads them back out of it. Writing
 * states the list twice, as envelope metadata and as a sentence in words. Reading takes the
 * envelopes off first, then looks for a sentence in what is left, and takes names from it only
 * when the metadata yields none. Both directions share OPENING and CLOSING, so changing either
 * text makes the sentences in older turns unfindable.
 */
import { isRecord, readList, readText } from '../../values.ts'
import type { EnvelopeFinding, PreferredSkill } from '../record.ts'
import { buildEnvelope, DOCUMENT_CONTEXT, PREFERRED_SKILLS, prependToTurn, stripEnvelopes } from './frame.ts'
import { trimBlankLines } from '../text.ts'
import { mergePreferredSkillLists, normalizePreferredSkill, type SkillLike } from './inlineSentinels.ts'

const OPENING = '（本次请优先使用以下技能：'
const CLOSING = '。若任务匹配，请先用 read 工具读取对应技能的 SKILL.md 再执行；如确实不适用可忽略。）'

type Sentence = { start: number; end: number; list: string }

/** Older turns carry the sentence alone. Its list holds no "）", so each closing text has one place where its sentence can begin. */
function findSentence(text: string, from = 0, to = text.length): Sentence | undefined {
  for (let closing = text.indexOf(CLOSING, from); closing >= 0 && closing < to; closing = text.indexOf(CLOSING, from)) {
    const start = text.indexOf(OPENING, Math.max(from, text.lastIndexOf('）', closing) + 1))
    // Later closing texts search from here or further on, so none of them can have an opening
    // either.
    if (start < 0) break
    const end = closing + CLOSING.length
    if (start < closing) return { start, end, list: text.slice(start + OPENING.length, closing) }
    // The opening found lies behind this closing text and can only belong to a later one, so the
    // search skips ahead.
    from = Math.max(start, end)
  }
  return undefined
}

/** What a document says is nobody's wish. */
function findTypedSentence(text: string): Sentence | undefined {
  const start = text.indexOf(DOCUMENT_CONTEXT.start)
  const end = start < 0 ? -1 : text.indexOf(DOCUMENT_CONTEXT.end, start)
  // Searches before the document, then from its end marker. Without both markers the whole text is
  // searched.
  return end < 0 ? findSentence(text) : (findSentence(text, 0, start) ?? findSentence(text, end))
}

function buildPreferredSkillsInstruction(skills: readonly SkillLike[]): string {
  const items = skills
    .map(normalizePreferredSkill)
    .filter(({ title }) => title)
    .map(({ slug, title }) => (slug && slug !== title ? `「${title}」(${slug})` : `「${title}」`))
  // A slug is written only where it differs from the title: 「PDF」(pdf-tools), but plain 「draw」
  // when both are "draw". Without titled skills the result is empty, and the caller then adds no
  // envelope.
  return items.length > 0 ? `${OPENING}${items.join('、')}${CLOSING}` : ''
}

export function prependPreferredSkillsInstruction(text: string, skills: readonly SkillLike[]): string {
  const instruction = buildPreferredSkillsInstruction(skills)
  if (!instruction) return text
  return prependToTurn(
    buildEnvelope(PREFERRED_SKILLS, { skills: mergePreferredSkillLists(skills) }, [instruction]),
    text,
  )
}

function parseLegacyPreferredSkillNames(list: string): PreferredSkill[] {
  return list
    .split(/[、,，]/)
    .map((piece) => {
      // "「PDF」(pdf-tools)" gives that title and slug. A piece without 「」 fails the match and
      // becomes the title itself, with an empty slug.
      const [, title = piece, slug = ''] = /「([^」]*)」(?:\(([^)]*)\))?/.exec(piece) ?? []
      return { slug: slug.trim(), title: title.trim() }
    })
    .filter(({ slug, title }) => slug || title)
}

export interface PreferredSkillFinding extends EnvelopeFinding {
  text: string
  skills: PreferredSkill[]
}

/** The text comes back unchanged when it names no preferred skills. */
export function extractInjectedPreferredSkillsPayload(text: string): PreferredSkillFinding {
  const found = stripEnvelopes(text, PREFERRED_SKILLS, '')
  const sentence = findTypedSentence(found.text)
  if (!found.hasEnvelope && !sentence) return { hasEnvelope: false, text, skills: [] }

  const skills = found.metadata
    .flatMap((metadata) => readList(metadata.skills).filter(isRecord))
    .map((item) => ({ slug: readText(item.slug), title: readText(item.title) || readText(item.slug) }))
    .filter(({ title }) => title)
  // A bare sentence counts as an envelope too, so callers needn't tell old turns from new ones.
  return {
    hasEnvelope: true,
    text: trimBlankLines(
      sentence ? found.text.slice(0, sentence.start) + found.text.slice(sentence.end).trimStart() : found.text,
    ),
    skills: skills.length > 0 || !sentence ? skills : parseLegacyPreferredSkillNames(sentence.list),
  }
}
