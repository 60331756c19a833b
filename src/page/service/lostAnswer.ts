import { readText } from '#shared/values.ts'
import { expectSession } from '../look/act.ts'
import { RequestError } from './envelope.ts'

/** No answer of the service came, or only that of a proxy that had no patience: the service may have done what it was asked for. */
export const isAnswerLost = (failure: unknown): boolean =>
  failure instanceof RequestError &&
  failure.code === undefined &&
  (failure.status === undefined || failure.status === 408 || failure.status >= 500)

/**
 * Whoever publishes a thing twice may mean it, so an equal one says nothing of the newest attempt. Called before anything is sent, this
 * notes what is there, newest first; the answer reads what has come since. Without a connection it fails, and nobody need wonder.
 */
export async function noteArrivals<Item>(
  readNewest: () => Promise<readonly Item[]>,
  readId: (item: Item) => unknown,
): Promise<() => Promise<Item[]>> {
  const idOf = (item: Item) => readText(readId(item))
  const expectSameUser = expectSession()
  const known = await readNewest().then(
    (items) => new Set(items.map(idOf)),
    (failure: unknown) => {
      if (isAnswerLost(failure) && (failure as RequestError).status === undefined)
        throw new Error((failure as Error).message, { cause: failure })
    },
  )
  expectSameUser()
  return async () => {
    if (!known) throw new Error('Nobody knows what was there before.')
    return (await readNewest()).filter((item) => !known.has(idOf(item)))
  }
}

/**
 * For the failure of something that would be there twice if it were sent again, or that cannot be done a second time, such as a deletion.
 * When only the answer was lost, the service may have done it all the same: `hasArrived` looks. Who cannot be told is sent to `place`,
 * where the user sees for themselves.
 */
export async function expectArrived(
  failure: unknown,
  hasArrived: () => Promise<boolean>,
  place: string,
): Promise<void> {
  if (!isAnswerLost(failure)) throw failure
  const isThere = await hasArrived().catch(() => {
    throw new Error(`没有收到平台的回复。请先在「${place}」中确认是否已完成，再决定是否重试`)
  })
  if (!isThere) throw failure
}
