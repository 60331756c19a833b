/** For `@keydown.tab` of what covers everything else: the key goes round its own buttons. */
export function keepFocus(event: KeyboardEvent): void {
  const buttons = [...(event.currentTarget as HTMLElement).querySelectorAll<HTMLButtonElement>('button:not(:disabled)')]
  const at = buttons.indexOf(document.activeElement as HTMLButtonElement)
  event.preventDefault()
  buttons.at((at + (event.shiftKey ? -1 : 1)) % buttons.length)?.focus()
}
