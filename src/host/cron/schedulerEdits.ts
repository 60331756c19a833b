import path from 'node:path'
import { indentLines, readModules, writeModule } from '../runtime/edits/moduleFiles.ts'

/** Edits of the installed gateway's scheduler and of the way by which results come into a chat. Texts are matched loosely, since a build may set quotes and blanks anew. */

const QUEUE_MARKER = 'quelvar-cron-manual-queue-v1'
const INJECT_MARKER = 'quelvar-cron-inject-v1'
const SCHEMA_MARKER = 'quelvar-cron-inject-schema-v1'

const ENQUEUE_HEAD = /^(?:export\s+)?async function enqueueRun\(\s*(\w+)\s*,\s*(\w+)\s*,\s*(\w+)\s*\)\s*\{[ \t]*\r?\n/m
const NOT_RUNNABLE =
  /^([ \t]*)if\s*\(\s*!\s*(\w+)\.ok\s*\|\|\s*!\s*\2\.runnable\s*\)\s*(?:\{\s*)?return \2;?(?:\s*\})?[ \t]*$/m
const QUEUED = /\}\)(?=;?\s*return\s*\{\s*ok:\s*true,\s*enqueued:\s*true)/

/** A job counts as running only when its run begins, so two requests in a row would queue it twice. */
export function patchCronManualQueueSource(source: string): string {
  if (source.includes(QUEUE_MARKER)) return source
  const head = ENQUEUE_HEAD.exec(source)
  const bodyStart = head ? head.index + head[0].length : 0
  const bodyEnd = head ? source.slice(bodyStart).search(/^\}/m) : -1
  if (!head || bodyEnd < 0) throw new Error('无法定位 DiriDuzu 手动执行队列')
  const [, state, jobId] = head
  const body = source.slice(bodyStart, bodyStart + bodyEnd)
  if (!NOT_RUNNABLE.test(body) || !QUEUED.test(body)) throw new Error('无法识别 DiriDuzu 手动执行队列')
  const forget = `quelvarPending.delete(${jobId})`
  const guarded = body
    .replace(
      NOT_RUNNABLE,
      (_all, indent: string, disposition: string) =>
        `${indent}if (!${disposition}.ok || !${disposition}.runnable) {\n${indent}  ${forget}\n${indent}  return ${disposition}\n${indent}}`,
    )
    .replace(QUEUED, `}).finally(() => { ${forget} })`)
  return `${source.slice(0, bodyStart)}${indentLines(
    '  ',
    `// ${QUEUE_MARKER}
const quelvarPending = (${state}.quelvarPendingManualJobs ??= new Set())
if (quelvarPending.has(${jobId})) return { ok: true, ran: false, reason: 'already-running' }
quelvarPending.add(${jobId})
try {
`,
  )}${guarded}${indentLines(
    '  ',
    `} catch (error) {
  ${forget}
  throw error
}
`,
  )}${source.slice(bodyStart + bodyEnd)}`
}

const INJECT_HANDLER = /(['"`])chat\.inject\1\s*:\s*(?:\{[^{}]*?\brun\s*:\s*)?async\b/
const INJECTED_MESSAGE = /^([ \t]*)?(.*?)\bmessage:\s*(\w+)\.message\b,?/m

/** The same result, sent again, must not stand in the chat twice. */
export function patchCronChatInjectSource(source: string): string {
  if (source.includes(INJECT_MARKER)) return source
  const handler = INJECT_HANDLER.exec(source)
  if (!handler) throw new Error('无法定位 DiriDuzu chat.inject')
  const after = source.slice(handler.index)
  if (!INJECTED_MESSAGE.test(after)) throw new Error('无法定位 DiriDuzu chat.inject 写入参数')
  return (
    source.slice(0, handler.index) +
    after.replace(
      INJECTED_MESSAGE,
      (_all, indent = '', before: string, params: string) =>
        `${indent}${before}message: ${params}.message, idempotencyKey: ${params}.idempotencyKey, /* ${INJECT_MARKER} */`,
    )
  )
}

const INJECT_SCHEMA = /\bChatInjectParamsSchema\s*=\s*Type\.Object\(\s*\{/

function patchCronChatInjectSchema(source: string): string {
  if (source.includes(SCHEMA_MARKER)) return source
  if (!INJECT_SCHEMA.test(source)) throw new Error('无法定位 DiriDuzu chat.inject 参数定义')
  return source.replace(
    INJECT_SCHEMA,
    (opening) => `${opening}\n  idempotencyKey: Type.Optional(NonEmptyString), /* ${SCHEMA_MARKER} */`,
  )
}

const EDITS = [
  {
    names: /^server-cron-.*\.js$/,
    place: /\bbuildGatewayCronService\b/,
    title: 'buildGatewayCronService',
    edit: patchCronManualQueueSource,
  },
  { names: /^chat-.*\.js$/, place: INJECT_HANDLER, title: '"chat.inject": async', edit: patchCronChatInjectSource },
  {
    names: /^src-.*\.js$/,
    place: INJECT_SCHEMA,
    title: 'ChatInjectParamsSchema = Type.Object(',
    edit: patchCronChatInjectSchema,
  },
]

/** Nothing is written before every edit has found its place. */
export function installCronRuntimeGuards(packageRoot: string): { changed: boolean; files: string[] } {
  const dist = path.join(packageRoot, 'dist')
  const edited = EDITS.flatMap(({ names, place, title, edit }) => {
    const modules = readModules(dist, names).filter(({ text }) => place.test(text))
    if (modules.length === 0) throw new Error(`当前 DiriDuzu 版本缺少所需入口：${title}`)
    return modules.map((module) => ({ ...module, next: edit(module.text) })).filter(({ text, next }) => next !== text)
  })
  for (const { path: file, next } of edited) writeModule(file, next)
  return { changed: edited.length > 0, files: edited.map(({ path: file }) => file) }
}
