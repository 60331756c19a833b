import { createHash } from 'node:crypto'
import { drawFace } from './faces.ts'

const escapeText = (text: string) => text.replace(/[<>&"]/g, (sign) => `&#${sign.charCodeAt(0)};`)

/** Numbers from 0 to 1 that belong to the seed. */
function chances(seed: string): (index: number) => number {
  const hash = createHash('sha256').update(seed).digest()
  return (index) => hash[index % hash.length]! / 255
}

const tone = (hue: number, light: number, strength = 48) => `hsl(${Math.round(hue) % 360} ${strength}% ${light}%)`

const svg = (width: number, height: number, body: string) =>
  `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 ${width} ${height}" width="${width}" height="${height}">${body}</svg>`

const gradient = (hue: number, light = 62) =>
  `<defs><linearGradient id="g" x1="0" y1="0" x2="1" y2="1"><stop stop-color="${tone(hue, light + 8)}"/><stop offset="1" stop-color="${tone(hue + 38, light - 10)}"/></linearGradient></defs>`

/** A rounded tile with one sign on it. */
function tile(seed: string, sign: string): string {
  const hue = chances(seed)(0) * 360
  const mark = sign
    ? `<text x="80" y="84" fill="#fff" font-family="system-ui,'PingFang SC','Microsoft YaHei','Noto Sans CJK SC',sans-serif" font-size="${sign.length > 1 ? 48 : 76}" font-weight="600" text-anchor="middle" dominant-baseline="central">${escapeText(sign)}</text>`
    : '<path d="M80 38l11 31 31 11-31 11-11 31-11-31-31-11 31-11z" fill="#fff"/>'
  return svg(160, 160, `${gradient(hue, 56)}<rect width="160" height="160" rx="36" fill="url(#g)"/>${mark}`)
}

/** A quiet landscape, with a title when one is given. What a picture is higher than a screen is sky. */
function cover(seed: string, title: string, height = 450): string {
  const chance = chances(seed)
  const hue = chance(0) * 360
  const hill = (index: number, top: number) =>
    `<path d="M0 ${top + chance(index) * 70}C${160 + chance(index + 1) * 120} ${top - 60} ${300 + chance(index + 2) * 120} ${top + 130} 800 ${top + chance(index + 3) * 50}V450H0z" fill="${tone(hue + index * 9, 52 - index * 5, 48)}"/>`
  const words = title
    ? `<text x="56" y="92" fill="#fff" font-family="system-ui,'PingFang SC','Microsoft YaHei','Noto Sans CJK SC',sans-serif" font-size="42" font-weight="600">${escapeText(title.slice(0, 16))}</text>`
    : ''
  return svg(
    800,
    height,
    `${gradient(hue, 74)}<rect width="800" height="${height}" fill="url(#g)"/>
<circle cx="${480 + chance(4) * 220}" cy="${90 + chance(5) * 60}" r="${34 + chance(6) * 22}" fill="#fff" opacity=".82"/>
<g transform="translate(0 ${height - 450})">${hill(1, 230)}${hill(3, 290)}${hill(5, 350)}</g>${words}`,
  )
}

/** "static/<kind>/<name>.svg?t=<text>"; the pictures need no files, since each follows from its name. */
export function picture(key: string, text: string): string | undefined {
  const [, kind, name] = /^static\/([a-z]+)\/([\w-]+)\.svg$/.exec(key) ?? []
  if (!kind || !name) return undefined
  if (kind === 'avatars')
    return svg(40, 40, drawFace(name, chances(name))).replace(' width="40" height="40">', ' width="240" height="240">')
  // People show posters and films, pages and plans.
  if (kind === 'covers')
    return cover(
      name,
      text,
      name.startsWith('case-') ? [450, 1000, 600, 800][Math.floor(chances(name)(7) * 3.99)] : undefined,
    )
  return tile(name, [...text].slice(0, 2).join(''))
}
