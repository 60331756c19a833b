/** The system's clipboard: through the host, else as the browser allows it. */
import { launcher } from './launcher.ts'

export async function readClipboardText(): Promise<string> {
  const { readClipboardText: read } = launcher()
  return (await (read ? read() : navigator.clipboard?.readText())) ?? ''
}

/** False when the text did not get there. */
export async function writeClipboardText(text: string): Promise<boolean> {
  const { writeClipboardText: write } = launcher()
  if (write) return await write(text) as boolean !== false
  try {
    if (!navigator.clipboard) return copyByCommand(text)
    await navigator.clipboard.writeText(text)
    return true
  } catch {
    return copyByCommand(text)
  }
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
