import { reactive, toRefs, watch } from 'vue'
import { readNumber, readRecord, readText } from '#shared/values.ts'
import { attempt, useAct } from '../../look/act.ts'
import { askToConfirm } from '../../look/confirm.ts'
import { usePages, type Page } from '../../look/pages.ts'
import { expectArrived } from '../../service/lostAnswer.ts'
import { findInPages } from '../../market/marketPages.ts'
import { keepForm } from '../../session/keptForm.ts'
import { useUserStore } from '../../session/user.ts'
import { insertComment, patchComment, readComments, removeComment, type CaseComment } from './comments.ts'

export const MOST_CHARACTERS = 500

/** Whom the next comment answers; `root` is the comment under which it will stand. */
export interface AnsweredComment {
  comment: CaseComment
  root: CaseComment
}

/** Where the comments of one kind of thing live. */
export interface CommentSource {
  /** Of what kind these things are: what is being written about each is kept under this name. */
  kind: string
  texts: { loadFailure: string; postFailure: string; /** Said after a comment went out. */ posted?: string }
  load: (subjectId: string, pageNum: number, signal: AbortSignal) => Promise<Page<object>>
  /** Answers the new comment, if the service tells it. */
  post: (subjectId: string, content: string, answered: AnsweredComment | undefined) => Promise<unknown>
  like: (commentId: string) => Promise<unknown>
  remove?: (commentId: string) => Promise<unknown>
}

/** The comments under one thing, and what the user is about to say there. Nothing changes before the service has agreed. */
export function useComments(
  { kind, texts, load, post, like, remove }: CommentSource,
  subjectId: () => string | undefined,
) {
  const subject = () => subjectId() || undefined
  const list = usePages(
    texts.loadFailure,
    async (id: string, pageNum, signal) => {
      const page = await load(id, pageNum, signal)
      return { ...page, records: readComments(page.records) }
    },
    subject,
  )

  const written = reactive({ draft: '', answered: undefined as AnsweredComment | undefined })
  const keepNow = keepForm(`${kind}-comment:${subject()}`, '', written, () => written.draft.trim() !== '')
  const reset = () => {
    Object.assign(written, { draft: '', answered: undefined })
    keepNow()
  }
  watch(subject, reset)

  /** Shows the list from its beginning. When that cannot be had, what is known stays, changed as it must be; the answer tells why. */
  async function readAgain(id: string, change: (roots: readonly CaseComment[]) => CaseComment[]): Promise<string> {
    const records = change(list.records)
    Object.assign(list, { records, total: Math.max(0, list.total + records.length - list.records.length) })
    await list.again()
    const { failure } = list
    if (subject() === id && list.records.length) list.failure = ''
    return failure
  }
  const refreshing = useAct(texts.loadFailure, async () => {
    const failure = await readAgain(subject() ?? '', (roots) => [...roots])
    if (failure) throw new Error(failure)
  })

  /** There is something new of the user's that says the same. */
  async function hasArrived(id: string, content: string): Promise<boolean> {
    // Without the list from before nobody can tell what is new.
    if (!list.records.length && (list.isLoading || list.failure)) throw new Error(texts.loadFailure)
    const flatten = (roots: readonly CaseComment[]) => roots.flatMap((root) => [root, ...root.replies])
    const known = new Set(flatten(list.records).map((comment) => comment.id))
    const { records } = await load(id, 1, new AbortController().signal)
    return flatten(readComments(records)).some(
      (comment) =>
        !known.has(comment.id) && comment.userId === readText(useUserStore().userId) && comment.content === content,
    )
  }
  const posting = useAct(texts.postFailure, async () => {
    const [id, content, target] = [subject(), written.draft.trim(), written.answered]
    if (!id || !content) return undefined
    if (content.length > MOST_CHARACTERS)
      throw new Error(`最多 ${MOST_CHARACTERS} 个字，现在有 ${content.length} 个，请删减后再发送`)
    const added = readComments([
      await post(id, content, target).catch((error: unknown) =>
        expectArrived(error, () => hasArrived(id, content), '评论'),
      ),
    ])
    if (subject() !== id) return texts.posted
    // Who writes on meanwhile keeps that.
    if (written.draft.trim() === content) reset()
    await readAgain(id, (roots) =>
      added.reduce((known, comment) => insertComment(known, comment, target?.comment.id), [...roots]),
    )
    return texts.posted
  })

  const toggleLike = (comment: CaseComment) =>
    attempt('操作失败', async () => {
      // Only what has changed need be told.
      const { liked, likeCount } = readRecord(await like(comment.id))
      list.records = patchComment(list.records, comment.id, {
        ...(liked !== undefined && { liked: Boolean(liked) }),
        ...(likeCount !== undefined && { likeCount: readNumber(likeCount) }),
      })
    })

  const findFamily = (id: string, commentId: string) =>
    findInPages(
      async (pageNum) => {
        const page = await load(id, pageNum, new AbortController().signal)
        return { ...page, records: readComments(page.records) }
      },
      (root) => [root, ...root.replies].some((known) => known.id === commentId),
    )
  const removing = useAct('删除评价失败', async (comment: CaseComment) => {
    const id = subject()
    const lost = comment.replies.length
      ? `，这条评价下的 ${comment.replies.length} 条回复也会一并删除。`
      : '，确认删除这条评价吗？'
    if (
      !id ||
      !remove ||
      !(await askToConfirm({
        title: '确认删除评价？',
        text: `删除后不可恢复${lost}`,
        confirmText: '确认删除',
        danger: true,
      }))
    )
      return undefined
    await remove(comment.id).catch((error: unknown) =>
      expectArrived(error, async () => !(await findFamily(id, comment.id)), '用户评价'),
    )
    if (subject() === id) await readAgain(id, (roots) => removeComment(roots, comment.id))
    return '评价已删除'
  })

  return reactive({
    list,
    ...toRefs(written),
    refreshing,
    posting,
    removing,
    toggleLike,
    canRemove: Boolean(remove),
    answer: (comment: CaseComment, root: CaseComment) => {
      written.answered = { comment, root }
    },
    answerNobody: () => {
      written.answered = undefined
    },
  })
}
export type Comments = ReturnType<typeof useComments>
