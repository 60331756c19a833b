/**
 * The words of the bridge table. A channel is declared once, in the slice of the part that handles it;
 * the page's `launcher`, the host's registration and the types on both sides follow from that line.
 * Only plain data crosses: records, lists, text, numbers, booleans, null and byte buffers.
 */

/** What nearly every request answers. Failures carry their text in `error`. */
export type Answer<Result = unknown> = { success: boolean; error?: string } & Result

type Options = { channel?: string }

/** `Args` is what a caller on the page gives, `Sent` what arrives at the host. */
export type Request<Args extends unknown[], Result, Sent extends unknown[] = Args, FromPage extends boolean = false> = {
  kind: 'request'
  arity: number
  channel?: string
  send?: (...args: Args) => Sent
  /** The handler gets the asking page as its first argument. */
  fromPage: FromPage
  /** Types only; never set. */
  types?: { args: Args; result: Result; sent: Sent }
}
export type Message<Args extends unknown[], Sent extends unknown[] = Args> = {
  kind: 'message'
  arity: number
  channel?: string
  send?: (...args: Args) => Sent
  types?: { args: Args; sent: Sent }
}
export type HostEvent<Payload extends unknown[]> = { kind: 'event'; channel?: string; types?: { payload: Payload } }

/** A request. The number of arguments is checked against their types. */
export const request = <Args extends unknown[], Result>(
  arity: Args['length'],
  options: Options = {},
): Request<Args, Result> => ({ kind: 'request', arity, fromPage: false, ...options })

/** A request whose handler must know which page asks. */
export const pageRequest = <Args extends unknown[], Result>(
  arity: Args['length'],
  options: Options = {},
): Request<Args, Result, Args, true> => ({ kind: 'request', arity, fromPage: true, ...options })

/** A request whose arguments are put into another shape before they are sent. */
export const shapedRequest = <Args extends unknown[], Sent extends unknown[], Result>(
  arity: Args['length'],
  send: (...args: Args) => Sent,
  options: Options = {},
): Request<Args, Result, Sent> => ({ kind: 'request', arity, send, fromPage: false, ...options })

/** Page to host, without an answer. */
export const message = <Args extends unknown[], Sent extends unknown[] = Args>(
  arity: Args['length'],
  options: Options & { send?: (...args: Args) => Sent } = {},
): Message<Args, Sent> => ({ kind: 'message', arity, ...options })

/** Host to page. */
export const hostEvent = <Payload extends unknown[]>(options: Options = {}): HostEvent<Payload> => ({
  kind: 'event',
  ...options,
})

export type Entry = Request<never[], unknown, never[], boolean> | Message<never[], never[]> | HostEvent<never[]>

/** The page that sent a request, as far as its handler may know it. */
export type AskingPage = {
  readonly id: number
  send(channel: string, ...payload: unknown[]): void
  isGone(): boolean
  onGone(listener: () => void): () => void
}

type HandlerOf<E> =
  E extends Request<infer _Args, infer Result, infer Sent, infer FromPage>
    ? FromPage extends true
      ? (page: AskingPage, ...args: Sent) => Result | Promise<Result>
      : (...args: Sent) => Result | Promise<Result>
    : never

/** One handler for each request of a slice. */
export type Handlers<Slice> = {
  [Name in keyof Slice as Slice[Name] extends { kind: 'request' } ? Name : never]: HandlerOf<Slice[Name]>
}

type MemberOf<E> =
  E extends Request<infer Args, infer Result, infer _Sent, infer _FromPage>
    ? (...args: Args) => Promise<Result>
    : E extends Message<infer Args, infer _Sent>
      ? (...args: Args) => void
      : E extends HostEvent<infer Payload>
        ? (listener: (...payload: Payload) => void) => () => void
        : never

/** What the page sees of a slice. */
export type Members<Slice> = { [Name in keyof Slice]: MemberOf<Slice[Name]> }

/** "getDiriDuzuHome" is "launcher:get-diriduzu-home"; events lose their "on". */
export function channelOf(name: string, entry: { kind: string; channel?: string }): string {
  if (entry.channel) return entry.channel
  const phrase = (entry.kind === 'event' ? name.replace(/^on/, '') : name).replace(/(d)iriDuzu/gi, '$1iriduzu')
  return `launcher:${phrase.replace(/[A-Z]/g, (capital, at) => `${at === 0 ? '' : '-'}${capital.toLowerCase()}`)}`
}
