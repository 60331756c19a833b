/** Pictures that stand in the composer, unsent. Like the words below them they outlast the session and the client. */
import { onScopeDispose, shallowReactive } from 'vue'
import { createRequestId } from '#shared/gateway/protocol.ts'
import { isRecord, readList, readText } from '#shared/values.ts'
import { expectAnswer } from '../../launcher/expectAnswer.ts'
import { launcher } from '../../launcher/launcher.ts'
import { createPageMemory } from '../../launcher/pageMemory.ts'
import { toast } from '../../look/toast.ts'

export interface PastedImage {
  file: File
  preview: string
  /** Names the host's copy: the memory is written down again and again, and a photo is large. */
  copy: string
  isKept: boolean
}

const readDataUrl = (file: File) =>
  new Promise<string>((resolve, reject) => {
    const reader = new FileReader()
    reader.addEventListener('load', () => resolve(String(reader.result)))
    reader.addEventListener('error', () => reject(reader.error ?? new Error('unreadable')))
    reader.readAsDataURL(file)
  })
function readFile(dataUrl: string, name: string): File {
  const [head = '', base64 = ''] = dataUrl.split(',')
  const bytes = Uint8Array.from(atob(base64), (letter) => letter.charCodeAt(0))
  return new File([bytes], name, { type: /^data:([^;]*)/.exec(head)?.[1] ?? '' })
}

export function usePastedImages(accountId: string) {
  const memory = createPageMemory(`quelvar:pastedImages:${accountId}`)
  /** By conversation: what was pasted for one must not go to the next. */
  const pasted = shallowReactive(new Map<string, readonly PastedImage[]>())
  /** Have left the composer, and are kept until they have arrived: a picture of the screen exists nowhere else. */
  const leaving = new Map<string, readonly PastedImage[]>()
  let isOver = false
  const of = (id: string) => pasted.get(id) ?? []
  const unsent = (id: string) => [...(leaving.get(id) ?? []), ...of(id)]
  const tellHost = async (name: string, text: string) =>
    expectAnswer(launcher().pageTextKeep?.({ name, text }), 'the host has no room for it')

  function note(id: string): void {
    const entries = unsent(id).flatMap(({ file, copy, isKept }) => (isKept ? [{ name: file.name, copy }] : []))
    void memory.keep(id, entries.length > 0 ? entries : undefined)
  }
  const show = (file: File, copy: string, isKept = false): PastedImage => ({
    file,
    copy,
    isKept,
    preview: URL.createObjectURL(file),
  })

  async function keepCopy(id: string, image: PastedImage): Promise<void> {
    try {
      await tellHost(image.copy, await readDataUrl(image.file))
      image.isKept = true
      // It may have been sent meanwhile.
      if (unsent(id).includes(image)) note(id)
      else await tellHost(image.copy, '')
    } catch (error) {
      console.warn('[quelvar] a pasted picture could not be kept:', error)
    }
  }

  async function bringBack(id: string): Promise<void> {
    const left = readList(memory.take(id)).filter(isRecord)
    const images = await Promise.all(
      left.map(async ({ name, copy }) => {
        try {
          const { text } = await expectAnswer(launcher().pageTextLoad?.(readText(copy)), '')
          return { file: readFile(text, readText(name)), copy: readText(copy) }
        } catch {
          return undefined
        }
      }),
    )
    if (isOver) return
    const found = images.filter((image) => image !== undefined)
    pasted.set(id, [...found.map(({ file, copy }) => show(file, copy, true)), ...of(id)])
    // What was pasted meanwhile was noted without them.
    note(id)
    if (found.length < left.length) toast.news('上次粘贴的图片没能恢复，请重新粘贴')
  }
  for (const id of memory.list()) void bringBack(id)

  onScopeDispose(() => {
    isOver = true
    for (const { preview } of [...leaving.values(), ...pasted.values()].flat()) URL.revokeObjectURL(preview)
  })

  return {
    of,
    /** Also those that have left the composer and are on their way. */
    unsent,
    paste(id: string, files: readonly File[]): void {
      const images = files.map((file) => show(file, createRequestId()))
      pasted.set(id, [...of(id), ...images])
      for (const image of images) void keepCopy(id, image)
    },
    remove(image: PastedImage): void {
      URL.revokeObjectURL(image.preview)
      for (const images of [leaving, pasted])
        for (const [id, list] of images) {
          if (!list.includes(image)) continue
          images.set(
            id,
            list.filter((each) => each !== image),
          )
          note(id)
        }
      if (image.isKept) void tellHost(image.copy, '').catch(() => undefined)
    },
    /** What is sent now. Each that arrives is to be removed. */
    takeOut(id: string): readonly PastedImage[] {
      const images = of(id)
      leaving.set(id, images)
      pasted.set(id, [])
      return images
    },
    putBack(id: string): void {
      pasted.set(id, unsent(id))
      leaving.delete(id)
    },
  }
}
