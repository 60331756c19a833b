import { readFileSync } from 'node:fs'
import type { UpdateInformation } from '../index.ts'

/** One release in the feed: an archive with the whole application, and the digest that it must have. */
export type FeedRelease = UpdateInformation & { address: string; sha512: string }

/** The outer lines "name: value" of a YAML file; a value that is a text of several lines comes whole. */
export function readYamlFields(text: string): Record<string, string> {
  const fields: Record<string, string> = {}
  for (const [, name = '', first = '', rest = ''] of text
    .replaceAll('\r', '')
    .matchAll(/^(\w+):[ \t]*(.*)((?:\n(?:[ \t].*)?)*)/gm)) {
    const isBlock = /^[|>][-+\d]*$/.test(first)
    fields[name] = isBlock
      ? rest
          .replace(/^\n/, '')
          .replace(/^[ \t]+/gm, '')
          .trim()
      : first.trim().replace(/^(["'])(.*)\1$/, '$2')
  }
  return fields
}

export function readFeedSettings(configFile: string): { url: string; channel: string; cacheName: string } {
  const { url = '', channel = 'latest', updaterCacheDirName = '' } = readYamlFields(readFileSync(configFile, 'utf8'))
  if (url === '' || !/^[\w.-]+$/.test(updaterCacheDirName))
    throw new Error('The configuration of the updates names no feed')
  return { url: url.replace(/\/*$/, '/'), channel, cacheName: updaterCacheDirName }
}

export async function fetchRelease({ url, channel }: { url: string; channel: string }): Promise<FeedRelease> {
  const answer = await fetch(new URL(`${channel}-mac.yml`, url), {
    cache: 'no-store',
    signal: AbortSignal.timeout(30_000),
  })
  if (!answer.ok) throw new Error(`The feed of updates answered with status ${answer.status}`)
  const {
    version = '',
    path = '',
    sha512 = '',
    releaseName = '',
    releaseNotes = '',
  } = readYamlFields(await answer.text())
  if (version === '' || path === '' || sha512 === '') throw new Error('The feed of updates describes no release')
  return { version, releaseName, releaseNotes, address: new URL(path, url).href, sha512 }
}

/** Numbers count as numbers; a version with a tag comes before the same one without. */
export function isNewerVersion(candidate: string, current: string): boolean {
  const split = (version: string) => {
    const [numbers = '', ...tags] = version
      .trim()
      .replace(/^v|\+.*$/gi, '')
      .split('-')
    return { numbers: numbers.split('.').map(Number), tags: tags.length > 0 ? tags.join('-').split('.') : ['~'] }
  }
  const [left, right] = [split(candidate), split(current)]
  const compare = (a: string | number = '', b: string | number = '') =>
    String(a).localeCompare(String(b), 'en', { numeric: true })
  for (let at = 0; at < 3; at++)
    if ((left.numbers[at] || 0) !== (right.numbers[at] || 0)) return (left.numbers[at] || 0) > (right.numbers[at] || 0)
  if (left.tags[0] === '~' || right.tags[0] === '~') return left.tags[0] === '~' && right.tags[0] !== '~'
  for (let at = 0; at < Math.max(left.tags.length, right.tags.length); at++) {
    const order = compare(left.tags[at], right.tags[at])
    if (order !== 0) return order > 0
  }
  return false
}
