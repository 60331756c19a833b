/** Small pictures of a shared page. They travel inside it, so that nobody has to serve them. */
import { describeFileKind } from '../../look/fileKind.ts'
import type { FileTone } from '../../look/fileKind.ts'

/** The colours of the look, which the page does not have. */
const TONES: Record<FileTone, string> = {
  sheet: '#1f7a4d',
  text: '#2b5fa8',
  slides: '#b4531a',
  pdf: '#b5392c',
  web: '#3f4f9e',
  other: '#5a6c7d',
}

const draw = (viewBox: string, drawing: string) =>
  `data:image/svg+xml,${encodeURIComponent(`<svg xmlns="http://www.w3.org/2000/svg" viewBox="${viewBox}">${drawing}</svg>`)}`
const drawLine = (path: string) =>
  draw('0 0 20 20', `<path d="${path}" fill="none" stroke="#42566a" stroke-width="1.5"/>`)

export function drawFileIcon(name: string): string {
  const { label, tone } = describeFileKind(name)
  return draw(
    '0 0 36 42',
    `<rect width="36" height="42" rx="4" fill="${TONES[tone]}"/>
<text x="18" y="25" fill="#fff" font-family="system-ui,sans-serif" font-size="11" font-weight="600" text-anchor="middle">${label}</text>`,
  )
}

export const SHARE_LOCAL_FILE_ACTION_ICON_URLS = {
  preview: drawLine(
    'M2.5 10c1.9-3.3 4.4-5 7.5-5s5.6 1.7 7.5 5c-1.9 3.3-4.4 5-7.5 5s-5.6-1.7-7.5-5zM12.25 10a2.25 2.25 0 1 1-4.5 0a2.25 2.25 0 0 1 4.5 0z',
  ),
  download: drawLine('M10 3.5v9M6.25 9 10 12.75 13.75 9M3.75 16.25h12.5'),
}
