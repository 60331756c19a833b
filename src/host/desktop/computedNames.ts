/**
 * Pictures, sounds, films, style sheets and figures whose names a page's program puts together: `img/${piece.name}.jpg`,
 * 'card_' + i + '.png', `${site}.csv`.
 */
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
const MOST_FILES = 500

const isMedium = (file: string): boolean =>
  /^(?:image|audio|video|text\/css|text\/csv|application\/json)\b/.test(resolvePreviewServerContentType(file))

function readMedia(folder: string, root: string): readonly string[] {
  try {
    return isRealPathInside(root, folder) ? fs.readdirSync(folder).filter(isMedium).slice(0, MOST_FILES) : []
  } catch {
    return []
  }
}

/**
 * Those files alone whose missing part is a number, or stands in the page or its data as a word of its own: others in the
 * folder are none of its readers' business.
 */
export function findComputedNames(page: string, folder: string, root: string): string[] {
  const patterns = new Map(
    COMPUTED.flatMap((pattern) => [...page.matchAll(pattern)])
      .map(([, before = '', behind = '']) => [before, behind.replace(/[?#].*$/, '')] as const)
      // Of the many texts that a program puts together, few are names.
      .filter(([before, behind]) => before.includes('/') || isMedium(`a${behind}`))
      .map((pattern) => [pattern.join('\n'), pattern]),
  )
  const folders = new Map<string, readonly string[]>()
  function listMedia(place: string): readonly string[] {
    if (!folders.has(place))
      folders.set(place, folders.size < MOST_FOLDERS ? readMedia(path.resolve(folder, place), root) : [])
    return folders.get(place)!
  }
  const isWord = (part: string) => ['"', "'", '`'].some((quote) => page.includes(quote + part + quote))
  const names = new Set<string>()
  for (const [before, behind] of patterns.values()) {
    const at = before.lastIndexOf('/') + 1
    const [place, begin] = [before.slice(0, at), before.slice(at)]
    for (const file of listMedia(place)) {
      const part = file.slice(begin.length, file.length - behind.length)
      const isNamed = part && file === begin + part + behind && !names.has(place + file)
      if (isNamed && (/^\d{1,4}$/.test(part) || isWord(part))) names.add(place + file)
    }
  }
  return [...names]
}

/** Runs before the page's own programs, on phones of any age, and leads each of those names to where its file lies now. */
const GUIDE = `function (files) {
  var folder = new URL('.', document.baseURI).href
  // "50%预览.jpg" has a sign that stands for itself.
  function decode(text) {
    return text.replace(/(?:%[0-9a-f]{2})+/gi, function (signs) {
      try { return decodeURIComponent(signs) } catch (error) { return signs }
    })
  }
  function find(source) {
    try {
      var address = new URL(source, folder).href.split(/[?#]/)[0]
      return address.indexOf(folder) === 0 ? files[decode(address.slice(folder.length))] : undefined
    } catch (error) {}
  }
  ;[HTMLImageElement, HTMLMediaElement, HTMLSourceElement, HTMLLinkElement].forEach(function (kind) {
    var name = kind === HTMLLinkElement ? 'href' : 'src'
    var own = Object.getOwnPropertyDescriptor(kind.prototype, name)
    Object.defineProperty(kind.prototype, name, {
      configurable: true,
      enumerable: true,
      get: own.get,
      set: function (source) { own.set.call(this, find(source) || source) },
    })
  })
  var ask = window.fetch
  if (ask) window.fetch = function (source, options) {
    return ask.call(window, (typeof source === 'string' && find(source)) || source, options)
  }
  var begin = XMLHttpRequest.prototype.open
  XMLHttpRequest.prototype.open = function (method, source) {
    arguments[1] = find(source) || source
    return begin.apply(this, arguments)
  }
  // Those that are written as markup.
  addEventListener('error', function (event) {
    var name = event.target.tagName === 'LINK' ? 'href' : 'src'
    var source = event.target.getAttribute && event.target.getAttribute(name)
    var address = source && find(source)
    if (!address) return
    event.stopImmediatePropagation()
    event.target.setAttribute(name, address)
  }, true)
}`
export const drawGuide = (files: Readonly<Record<string, string>>): string =>
  `<script>(${GUIDE})(${JSON.stringify(files).replaceAll('<', String.raw`\u003c`)})</script>`
