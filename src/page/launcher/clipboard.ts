import { launcher } from './launcher.ts'

/** The last resort: a field that nobody sees, copied as if by hand. */
function copyThroughField(text: string): boolean {
  const field = document.createElement('textarea')
  field.value = text
  field.readOnly = true
  field.style.cssText = 'position:fixed;left:-9999px;top:0;opacity:0'
  document.body.append(field)
  field.select()
  const isCopied = document.execCommand('copy')
  field.remove()
  return isCopied
}

/** Fails when the text is not on the clipboard afterwards. */
export async function writeClipboardText(text: string): Promise<void> {
  const { writeClipboardText: writeOnHost } = launcher()
  const { clipboard } = navigator as Partial<Navigator>
  const isCopied = writeOnHost ? await writeOnHost(text) as boolean : clipboard ? await clipboard.writeText(text).then(() => true) : copyThroughField(text)
  if (isCopied === false) throw new Error('The clipboard refused the text')
}

export async function readClipboardText(): Promise<string> {
  const { readClipboardText: readOnHost } = launcher()
  return String(await (readOnHost ? readOnHost() : (navigator as Partial<Navigator>).clipboard?.readText()) ?? '')
}
