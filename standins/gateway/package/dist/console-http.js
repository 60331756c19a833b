/*
 * Answers plain HTTP requests with one HTML page or with image files from a folder below the state
 * directory. serveHttp checks the method first, passes paths under the media prefix to sendMedia,
 * and answers 404 for other paths that are not the page. The page is read from disk on each GET,
 * while images are streamed.
 */
import fs from 'node:fs'
import path from 'node:path'
import { resolveStateDir } from './paths-state.js'

export const MEDIA_PREFIX = '/api/chat/media/outgoing/'
export const MEDIA_TYPES = {
  '.png': 'image/png', '.jpg': 'image/jpeg', '.jpeg': 'image/jpeg', '.gif': 'image/gif', '.webp': 'image/webp', '.svg': 'image/svg+xml', '.bmp': 'image/bmp',
}

export const outgoingMediaFolder = () => path.join(resolveStateDir(), 'media', 'outgoing')

/** The console page, and the pictures that agents produced. */
export function serveHttp(request, response) {
  // The path is not percent-decoded, so an escape such as %2F reaches sendMedia as it is and fails
  // the name pattern there.
  const [pathname] = (request.url ?? '/').split(/[?#]/)
  if (request.method !== 'GET' && request.method !== 'HEAD') return void response.writeHead(405, { allow: 'GET, HEAD' }).end()
  if (pathname.startsWith(MEDIA_PREFIX)) return sendMedia(pathname.slice(MEDIA_PREFIX.length), request, response)
  if (pathname !== '/' && pathname !== '/index.html') return void response.writeHead(404).end('not found')
  response.writeHead(200, {
    'content-type': 'text/html; charset=utf-8',
    'cache-control': 'no-store',
    'content-security-policy': "default-src 'none'; style-src 'unsafe-inline'; script-src 'unsafe-inline'; connect-src 'self' ws: wss:; frame-ancestors 'none'",
    'referrer-policy': 'no-referrer',
    'x-content-type-options': 'nosniff',
  })
  response.end(request.method === 'HEAD' ? undefined : fs.readFileSync(new URL('console.html', import.meta.url)))
}

/** Media names are unguessable, and a name is one path segment. */
function sendMedia(name, request, response) {
  const type = MEDIA_TYPES[path.extname(name).toLowerCase()]
  // One dot and no slash are allowed, so "../x.png" and "a.b.png" are refused before a file path
  // is built.
  if (!/^[\w-]+\.\w+$/.test(name) || !type) return void response.writeHead(404).end('not found')
  const stream = fs.createReadStream(path.join(outgoingMediaFolder(), name))
  // Once the headers are out, a 404 is no longer possible; cutting the connection shows the client
  // that the body is incomplete.
  stream.on('error', () => { if (response.headersSent) response.destroy(); else response.writeHead(404).end('not found') })
  // The 200 waits until the file is open, so that a missing file can still be answered with 404.
  stream.on('open', () => {
    response.writeHead(200, { 'content-type': type, 'cache-control': 'private, max-age=31536000, immutable', 'x-content-type-options': 'nosniff', 'access-control-allow-origin': '*', 'content-security-policy': "default-src 'none'; style-src 'unsafe-inline'" })
    // For HEAD the file was opened only to learn that it exists; destroying the stream closes it
    // again.
    if (request.method === 'HEAD') { response.end(); stream.destroy() } else stream.pipe(response)
  })
}
