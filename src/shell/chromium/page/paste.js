// Pastes into the page of an embedded view: many a page reads tables and pictures by itself, what it leaves is written as
// text. False when that has to be done from outside, in a frame of another site.
export function paste({ text, html, files }) {
  let field = document.activeElement
  for (let inner; (inner = field?.shadowRoot?.activeElement ?? field?.contentDocument?.activeElement);) field = inner
  if (!field) return false
  const { DataTransfer, File, ClipboardEvent } = field.ownerDocument.defaultView
  const clipboardData = new DataTransfer()
  if (text) clipboardData.setData('text/plain', text)
  if (html) clipboardData.setData('text/html', html)
  for (const { name, type, bytes } of files)
    clipboardData.items.add(new File([Uint8Array.from(atob(bytes), (sign) => sign.charCodeAt(0))], name, { type }))
  const event = new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true, composed: true })
  return !field.dispatchEvent(event) || field.ownerDocument.execCommand('insertText', false, text)
}
