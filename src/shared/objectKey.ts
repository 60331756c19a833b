/** How uploaded objects are named; host and page both upload. */

export function normalizeUploadDir(dir: unknown): string {
  const folder = String(dir ?? '')
    .trim()
    .replace(/^\/+/, '')
  return folder === '' || folder.endsWith('/') ? folder : `${folder}/`
}

export function sanitizeUploadStem(name: unknown): string {
  const stem = String(name ?? '')
    .trim()
    .replace(/\.[^.]*$/, '')
    .toLowerCase()
  return (
    stem
      .replace(/[^a-z0-9_-]+/g, '-')
      .replace(/-{2,}/g, '-')
      .replace(/^-|-$/g, '') || 'file'
  )
}
