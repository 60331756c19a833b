/** How a file is shown: a short word on the colour of its family. */
export type FileTone = 'sheet' | 'text' | 'slides' | 'pdf' | 'web' | 'other'

const TONES: Record<Exclude<FileTone, 'other'>, readonly string[]> = {
  sheet: ['xls', 'xlsx', 'xlsm', 'csv', 'tsv', 'ods'],
  text: ['doc', 'docx', 'odt', 'rtf', 'txt', 'md', 'markdown'],
  slides: ['ppt', 'pptx', 'odp', 'key'],
  pdf: ['pdf'],
  web: ['html', 'htm', 'css', 'js', 'mjs', 'ts', 'json', 'xml', 'yaml', 'yml'],
}
const SHORT: Record<string, string> = {
  xlsx: 'XLS',
  xlsm: 'XLS',
  docx: 'DOC',
  pptx: 'PPT',
  markdown: 'MD',
  jpeg: 'JPG',
}

export function describeFileKind(name: string): { ending: string; label: string; tone: FileTone } {
  const ending = /\.([a-z0-9]{1,8})$/i.exec(name.trim())?.[1]?.toLowerCase() ?? ''
  const tone =
    (Object.keys(TONES) as Array<keyof typeof TONES>).find((family) => TONES[family].includes(ending)) ?? 'other'
  return { ending, tone, label: SHORT[ending] ?? (ending.slice(0, 4).toUpperCase() || '文件') }
}
