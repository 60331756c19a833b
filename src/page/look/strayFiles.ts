import { listen } from './listen.ts'
import { toast } from './toast.ts'

/** A picture of a page that is dragged counts as a file, too, but brings its markup along. */
const isStray = ({ defaultPrevented, dataTransfer }: DragEvent) =>
  !defaultPrevented && dataTransfer?.types.includes('Files') === true && !dataTransfer.types.includes('text/html')

/**
 * Files that are let go where nothing takes them: beside the conversation, before it is there, or on what came over it
 * in that moment. Their owner would believe that they are on their way. The shell refuses them without a word, at the window.
 */
export function tellOfStrayFiles(): void {
  for (const type of ['dragenter', 'dragover'] as const)
    listen(document, type, (event) => {
      if (isStray(event)) event.preventDefault()
    })
  listen(document, 'drop', (event) => {
    if (!isStray(event)) return
    event.preventDefault()
    toast.warning('文件没有添加，请在对话打开后拖到对话区域')
  })
}
