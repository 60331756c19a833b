import { markRaw, shallowReactive } from 'vue'
import type { Component } from 'vue'
import { giveLastPressTime } from './doublePress.ts'
import { waitForFrame } from './frames.ts'
import { toast } from './toast.ts'

/**
 * A dialog is a component that emits `answer` at most once, and `closed` when it is off the screen.
 * `openDialog(() => import('./RenameDialog.vue'), { name })` answers what the user said, undefined when they said nothing.
 */
type PropsOf<Dialog> = Dialog extends abstract new (...args: never[]) => { $props: infer Props } ? Props : never
type AnswerOf<Dialog> =
  PropsOf<Dialog> extends { onAnswer?: ((answer: infer Answer) => unknown) | undefined } ? Answer : never
type OwnProps<Dialog> = Omit<
  PropsOf<Dialog>,
  `on${Capitalize<string>}` | 'key' | 'ref' | `ref_${string}` | 'class' | 'style'
>

type OpenDialog = {
  key: number
  dialog: Component
  props: object
  /** Nobody has seen it yet, or only just now. */
  isComingUp: boolean
  settle: (answer?: unknown) => void
  leave: () => void
}

const DOUBLE_CLICK_MS = 500
/** Lists and handlers are made anew with each press. */
const isSame = (one: unknown, other: unknown): boolean =>
  one === other ||
  (typeof one === 'function' && typeof other === 'function') ||
  (Array.isArray(one) &&
    Array.isArray(other) &&
    one.length === other.length &&
    one.every((item, at) => isSame(item, other[at])))
/** Whoever presses twice wants one dialog. */
const isThere = (dialog: Component, props: object): boolean =>
  openDialogs.some(
    (open) => open.isComingUp && open.dialog === dialog && isSame(Object.entries(open.props), Object.entries(props)),
  )

/** Drawn by `DialogOutlet.vue`, which stands in the workbench, so that dialogs reach its slices. */
export const openDialogs = shallowReactive<OpenDialog[]>([])
let opened = 0
/** Raised when all are closed: what is still being loaded then belongs to a workbench that is gone. */
let closings = 0

export async function openDialog<Dialog extends Component>(
  load: () => Promise<{ default: Dialog }>,
  props: OwnProps<Dialog>,
  /** Whoever opened it may take it off the screen again. */
  signal?: AbortSignal,
): Promise<AnswerOf<Dialog> | undefined> {
  let dialog: Dialog
  const before = closings
  try {
    dialog = (await load()).default
  } catch {
    if (before !== closings) return undefined
    toast.error('界面加载失败，请重试')
    return undefined
  }
  if (before !== closings || signal?.aborted || isThere(dialog, props)) return undefined
  return new Promise((resolve) => {
    const entry: OpenDialog = {
      key: ++opened,
      dialog: markRaw(dialog),
      props: props as object,
      isComingUp: true,
      settle(answer) {
        entry.isComingUp = false
        resolve(answer as AnswerOf<Dialog> | undefined)
      },
      leave() {
        resolve(undefined)
        const at = openDialogs.indexOf(entry)
        if (at >= 0) openDialogs.splice(at, 1)
      },
    }
    openDialogs.push(entry)
    // A slow machine may draw for longer than a double click takes, and the second press waits that long.
    void waitForFrame().then(() =>
      setTimeout(() => {
        entry.isComingUp = false
      }, DOUBLE_CLICK_MS),
    )
    signal?.addEventListener('abort', entry.leave)
  })
}

/** For whoever is led on to what lies below them. Whoever opened them learns that nobody answered. */
export function closeDialogs(): void {
  giveLastPressTime()
  closings += 1
  while (openDialogs[0]) openDialogs[0].leave()
}
