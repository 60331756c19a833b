/** Pictures, sounds and films whose names a page's program puts together: `img/${piece.name}.jpg`, 'card_' + i + '.png'. */
import fs from 'node:fs'
import path from 'node:path'
import { isRealPathInside } from '../core/paths.ts'
import { resolvePreviewServerContentType } from './contentTypes.ts'

/** What stands before and behind the part that a program fills in. */
const COMPUTED = [
  /["'`]([^"'`\n<>$(]{0,200})\$\{[^}\n]{1,100}\}([^"'`\n<>$]{0,100})["'`]/g,
  /["'`]([^"'`\n<>$(]{0,200})["'`]\s{0,9}\+[^"'`;\n]{1,100}\+\s{0,9}["'`]([^"'`\n<>$]{0,100})["'`]/g,
  /["'`]([^"'`\n<>$(]{1,200}\/)["'`]\s{0,9}\+()(?=[^"'`;\n]{1,100}[;,)\n])/g,
]
const MOST_FOLDERS = 20
const MOST_FILES = 2000

/**
 * Those files alone whose missing part is a number, or stands in the page or its data as a word of its own: others in the
 * folder are none of its readers' business.
 */
export function findComputedNames(page: string, folder: string, root: string): string[] {
  const names = new Set<string>()
  const listed = new Map<string, readonly string[]>()
  function list(place: string): readonly string[] {
    if (!listed.has(place) && listed.size < MOST_FOLDERS)
      try {
        const inside = path.resolve(folder, place)
        listed.set(place, isRealPathInside(root, inside) ? fs.readdirSync(inside).slice(0, MOST_FILES) : [])
      } catch {
        listed.set(place, [])
      }
    return listed.get(place) ?? []
  }
  const isWord = (part: string) => ['"', "'", '`'].some((quote) => page.includes(quote + part + quote))
  for (const [, before = '', behind = ''] of COMPUTED.flatMap((pattern) => [...page.matchAll(pattern)])) {
    const at = before.lastIndexOf('/') + 1
    const [place, begin, end] = [before.slice(0, at), before.slice(at), behind.replace(/[?#].*$/, '')]
    for (const file of list(place)) {
      const part = file.slice(begin.length, file.length - end.length)
      const isNamed = part && file === begin + part + end && (/^\d{1,4}$/.test(part) || isWord(part))
      if (isNamed && /^(?:image|audio|video)\//.test(resolvePreviewServerContentType(file))) names.add(place + file)
    }
  }
  return [...names]
}

/** Runs before the page's own programs, on phones of any age, and leads each of those names to where its file lies now. */
const GUIDE = `function (files) {
  var folder = new URL('.', document.baseURI).href
  function find(source) {
    try {
      var address = new URL(source, folder).href.split(/[?#]/)[0]
      return address.indexOf(folder) === 0 ? files[decodeURIComponent(address.slice(folder.length))] : undefined
    } catch (error) {}
  }
  ;[HTMLImageElement, HTMLMediaElement, HTMLSourceElement].forEach(function (kind) {
    var own = Object.getOwnPropertyDescriptor(kind.prototype, 'src')
    Object.defineProperty(kind.prototype, 'src', {
      configurable: true,
      enumerable: true,
      get: own.get,
      set: function (source) { own.set.call(this, find(source) || source) },
    })
  })
  // Those that are written as markup.
  addEventListener('error', function (event) {
    var source = event.target.getAttribute && event.target.getAttribute('src')
    var address = source && find(source)
    if (!address) return
    event.stopImmediatePropagation()
    event.target.setAttribute('src', address)
  }, true)
}`
export const drawGuide = (files: Readonly<Record<string, string>>): string =>
  `<script>(${GUIDE})(${JSON.stringify(files).replaceAll('<', String.raw`\u003c`)})</script>`
