/** What the outside service writes for an agent. Its answers come in many shapes, often as JSON inside text. */
import { cutText, isRecord, readFirstText, readRecord, readText, type UnknownRecord } from '#shared/values.ts'

const MOST_DEPTH = 6
const MOST_TAGS = 5
const LONGEST_TAG = 12
const MOST_QUESTIONS = 3

function parseMaybeJson(value: unknown): unknown {
  if (typeof value !== 'string') return value
  const text = value.trim()
  if (!/^(?:\{[\s\S]*\}|\[[\s\S]*\])$/.test(text)) return value
  try {
    return JSON.parse(text)
  } catch {
    return value
  }
}

const TEXT_FIELDS = ['name', 'summary', 'description', 'intro', 'note', 'detail', 'desc']
const TAG_FIELDS = ['tags', 'tag', 'keywords', 'keyword', 'labels', 'label']
const WRAPPERS = ['result', 'results', 'output', 'outputs', 'data']

const looksLikePolishResult = (record: UnknownRecord): boolean =>
  TEXT_FIELDS.some((field) => readText(record[field]) !== '') ||
  TAG_FIELDS.some((field) => [record[field]].flat().some((tag) => readText(tag) !== ''))

function findPolishResult(value: unknown, depth = 0): UnknownRecord | undefined {
  if (depth > MOST_DEPTH) return undefined
  const found = parseMaybeJson(value)
  if (isRecord(found) && looksLikePolishResult(found)) return found
  const inner = Array.isArray(found)
    ? found
    : isRecord(found)
      ? [...WRAPPERS.map((key) => found[key]), ...Object.values(found)]
      : []
  for (const one of inner) {
    const result = findPolishResult(one, depth + 1)
    if (result) return result
  }
  return undefined
}

const distinct = (texts: readonly string[]) => [...new Set(texts.filter(Boolean))]

function readTags(value: unknown): string[] {
  const tags = Array.isArray(value) ? value.map(readText) : readText(value).split(/[,，;；\s]+/)
  return distinct(tags.map((tag) => cutText(tag.trim().replace(/^#+/, ''), LONGEST_TAG))).slice(0, MOST_TAGS)
}

export interface PolishResult {
  name: string
  summary: string
  description: string
  tags: string[]
}

/** Parts that the service left out are empty; undefined when it wrote nothing at all. */
export function extractAgentPublishPolishResult(answer: unknown): PolishResult | undefined {
  const found = findPolishResult(answer)
  if (!found) return undefined
  const result = {
    name: readText(found.name),
    summary: readFirstText(found.summary, found.intro, found.note),
    description: readFirstText(found.description, found.detail, found.desc),
    tags: readTags(TAG_FIELDS.map((field) => found[field]).find((tags) => tags != null)),
  }
  return result.name || result.summary || result.description || result.tags.length > 0 ? result : undefined
}

/** HTML out of a fence, or with its tags written as entities. To be done before the HTML is cleaned: afterwards it would be text. */
export function preprocessPolishedHtml(value: unknown): string {
  const text = String(value ?? '')
    .replace(/^\uFEFF/, '')
    .trim()
  const html = (/^```(?:html)?\s*([\s\S]*?)\s*```$/i.exec(text)?.[1] ?? text).trim()
  if (/<[a-z][\s\S]*>/i.test(html) || !/&lt;\/?[a-z]/i.test(html)) return html
  return html
    .replaceAll('&lt;', '<')
    .replaceAll('&gt;', '>')
    .replaceAll('&quot;', '"')
    .replaceAll('&#39;', "'")
    .replaceAll('&amp;', '&')
}

export interface IntroductionResult {
  name?: string
  note?: string
  style?: string
  questions?: string[]
}

export function extractAgentIntroductionResult(answer: unknown): IntroductionResult | undefined {
  const body = readRecord(answer)
  const found = parseMaybeJson(
    readRecord(readRecord(body.data).outputs).result ?? readRecord(body.outputs).result ?? body.result ?? answer,
  )
  if (!isRecord(found)) return undefined
  const asked = found.question ?? found.questions
  const questions = distinct(
    Array.isArray(asked)
      ? asked.map(readText)
      : readText(asked)
          .split(/[,，\n]+/)
          .map((text) => text.trim()),
  ).slice(0, MOST_QUESTIONS)
  const [name, note, style] = [readText(found.name), readText(found.note), readText(found.style)]
  const result = {
    ...(name && { name }),
    ...(note && { note }),
    ...(style && { style }),
    ...(questions.length > 0 && { questions }),
  }
  return Object.keys(result).length > 0 ? result : undefined
}
