import type path from 'node:path'
import { machine, pathRulesOf } from '../core/machine.ts'

/** Also what may stand in quotes and brackets, because addresses are written into HTML and CSS. */
const encodeSegment = (segment: string) =>
  encodeURIComponent(segment).replace(/[!'()*]/g, (mark) => `%${mark.charCodeAt(0).toString(16).toUpperCase()}`)
const encodeSegments = (segments: string[]) =>
  segments
    .filter((segment) => segment !== '')
    .map(encodeSegment)
    .join('/')

const isWindowsPath = (rules: path.PlatformPath) => rules.sep === '\\'

/** The place of a file as the path of an address. Windows has drives and network places, which no address path can name by itself. */
export function encodePreviewHttpFilePath(file: string, rules = pathRulesOf(machine().platform)): string {
  const place = rules.resolve(file)
  if (!isWindowsPath(rules)) return `/${encodeSegments(place.split('/'))}`
  const [first = '', ...rest] = place.split('\\').filter((segment) => segment !== '')
  if (place.startsWith('\\\\')) return `/__unc__/${encodeSegments([first, ...rest])}`
  return `/__drive__/${first[0]?.toUpperCase()}/${encodeSegments(rest)}`
}

/** The way back, for a decoded path without its leading slashes. Everything else lies below the root of the preview. */
export function resolvePreviewHttpFilePath(
  requested: string,
  root: string,
  rules = pathRulesOf(machine().platform),
): string {
  if (isWindowsPath(rules)) {
    const drive = /^__drive__\/([a-z])(?:\/(.*))?$/is.exec(requested)
    if (drive) return rules.join(`${drive[1]!.toUpperCase()}:\\`, drive[2] ?? '')
    const network = /^__unc__\/([^/]+)\/([^/]+)(?:\/(.*))?$/s.exec(requested)
    if (network) return rules.join(`\\\\${network[1]}\\${network[2]}\\`, network[3] ?? '')
  }
  return rules.join(root, requested)
}
