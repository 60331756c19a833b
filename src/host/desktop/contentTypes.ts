import path from 'node:path'

const PREVIEW_SERVER_MIME_BY_EXT: ReadonlyMap<string, string> = new Map(
  Object.entries({
    '.html .htm': 'text/html; charset=utf-8',
    '.css': 'text/css; charset=utf-8',
    '.js .mjs': 'text/javascript; charset=utf-8',
    '.json .map': 'application/json; charset=utf-8',
    '.svg': 'image/svg+xml',
    '.png': 'image/png',
    '.jpg .jpeg': 'image/jpeg',
    '.gif': 'image/gif',
    '.webp': 'image/webp',
    '.ico': 'image/x-icon',
    '.bmp': 'image/bmp',
    '.avif': 'image/avif',
    '.woff': 'font/woff',
    '.woff2': 'font/woff2',
    '.ttf': 'font/ttf',
    '.otf': 'font/otf',
    '.eot': 'application/vnd.ms-fontobject',
    '.mp4 .m4v': 'video/mp4',
    '.webm': 'video/webm',
    '.mov': 'video/quicktime',
    '.avi': 'video/x-msvideo',
    '.mp3': 'audio/mpeg',
    '.wav': 'audio/wav',
    '.ogg': 'audio/ogg',
    '.m4a': 'audio/mp4',
    '.aac': 'audio/aac',
    '.flac': 'audio/flac',
    '.pdf': 'application/pdf',
    '.md .markdown': 'text/markdown; charset=utf-8',
    '.csv': 'text/csv; charset=utf-8',
    '.txt': 'text/plain; charset=utf-8',
    '.wasm': 'application/wasm',
  }).flatMap(([extensions, type]) => extensions.split(' ').map((extension) => [extension, type] as const)),
)

export const resolvePreviewServerContentType = (file: string): string =>
  PREVIEW_SERVER_MIME_BY_EXT.get(path.extname(file).toLowerCase()) ?? 'application/octet-stream'
