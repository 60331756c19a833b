import sprite from './icons.svg?raw'

/** Puts the symbols of `Iconfont` into the document; they must be there before the first screen is drawn. */
export function mountIconSprite(): void {
  document.body.insertAdjacentHTML('beforeend', sprite)
}

/** The reference of a symbol: "jia" and "icon-jia" both give "#icon-jia". */
export function resolveIconReference(name: string, prefix: string): string {
  const id = name.trim()
  const family = prefix.trim()
  if (id === '' || id.startsWith('#')) return id
  return family === '' || id.startsWith(`${family}-`) ? `#${id}` : `#${family}-${id}`
}
