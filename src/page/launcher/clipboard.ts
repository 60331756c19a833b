/** The system's clipboard: through the host, else as the browser allows it. */
import { launcher } from './launcher.ts'

export async function readClipboardText(): Promise<string> {
  const { readClipboardText: read } = launcher()
  return (await (read ? read() : navigator.clipboard?.readText())) ?? ''
}

/** False when the text did not get there. */
export async function writeClipboardText(text: string): Promise<boolean> {
  const { writeClipboardText: write } = launcher()
  if (write) return ((await write(text)) as boolean) !== false
  try {
    if (!navigator.clipboard) return copyByCommand(text)
    await navigator.clipboard.writeText(text)
    return true
  } catch {
    return copyByCommand(text)
  }
}

/** A kind of its own, for people who read words as they are typed. Other programs don't see it. */
export const TYPED_TEXT = 'text/x-quelvar-typed'

/** The same with its looks, as programs for writing take it: there a table stays one. */
export async function writeFormattedText(text: string, html: string, typed: string): Promise<boolean> {
  let isPut = false
  const put = (event: ClipboardEvent): void => {
    event.preventDefault()
    event.stopImmediatePropagation()
    event.clipboardData?.setData('text/plain', text)
    event.clipboardData?.setData('text/html', html)
    event.clipboardData?.setData(TYPED_TEXT, typed)
    isPut = event.clipboardData !== null
  }
  addEventListener('copy', put, { capture: true })
  const isCopied = copySelection()
  removeEventListener('copy', put, { capture: true })
  return (isCopied && isPut) || writeClipboardText(text)
}

/** What is selected, as the keyboard copies it. */
export function copySelection(): boolean {
  try {
    return document.execCommand('copy')
  } catch {
    return false
  }
}

/** All that a paste would bring by the keyboard: text, its looks, a picture. */
export async function readClipboard(): Promise<DataTransfer> {
  const content = new DataTransfer()
  // Without the permission only the text can be read.
  for (const item of (await navigator.clipboard?.read?.().catch(() => [])) ?? []) {
    for (const type of item.types.filter((each) => each === 'text/html' || each.startsWith('image/'))) {
      const data = await item.getType(type)
      if (type === 'text/html') content.setData(type, await data.text())
      else content.items.add(new File([data], `image.${type.slice(6)}`, { type }))
    }
  }
  const text = await readClipboardText()
  if (text) content.setData('text/plain', text)
  return content
}

/** The way of old: a field out of sight that is selected and copied. */
function copyByCommand(text: string): boolean {
  const field = document.createElement('textarea')
  field.value = text
  field.readOnly = true
  field.style.cssText = 'position: fixed; left: -9999px; opacity: 0'
  document.body.append(field)
  field.select()
  const isCopied = document.execCommand('copy')
  field.remove()
  return isCopied
}
