/** What people send along by a messenger. The channel's plugin saves it in the agent's workspace, and the message names the place as the channel writes such things. */
export interface ReceivedFile {
  path: string
  name: string
}

const NAMED =
  /!\[image\]\((?<picture>[^\n]*?[\\/]received[\\/][^\\/\n)]+|没能下载：[^\n)]*)\)|<(?:file|audio|video|sticker) key="(?<file>[^"\n]+)"(?: name="(?<name>[^"\n]*)")?[^<>"\n]*(?:"[^"\n]*"[^<>"\n]*)?\/>/g
/** Everything else was typed by somebody. */
const SAVED = /^(?:[a-z]:)?[\\/].*[\\/]received[\\/][\w-]{8}-([^\\/]+)$/i

export function takeReceivedFiles(text: string): { text: string; files: ReceivedFile[] } {
  const files: ReceivedFile[] = []
  const take = (whole: string, ...match: unknown[]): string => {
    const { picture, file, name = '' } = match.at(-1) as Record<'picture' | 'file' | 'name', string | undefined>
    const path = picture ?? file ?? ''
    const savedName = SAVED.exec(path)?.[1]
    const ownName = name.replaceAll('&quot;', '"')
    // The plugin's own words when the platform did not hand it over.
    if (path.startsWith('没能下载：')) return `${ownName || '图片'}${path}`
    if (!savedName) return whole
    files.push({ path, name: ownName || savedName })
    return ''
  }
  const lines = text.split('\n').map((line) => [line, line.replace(NAMED, take)] as const)
  // Nothing else stood on such a line.
  return {
    text: lines
      .filter(([before, rest]) => rest.trim() || !before.trim())
      .map(([, rest]) => rest)
      .join('\n'),
    files,
  }
}
