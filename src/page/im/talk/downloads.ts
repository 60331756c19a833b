import { onScopeDispose, reactive } from 'vue'
import { expectAnswer } from '../../launcher/expectAnswer.ts'
import { launcher } from '../../launcher/launcher.ts'
import { attempt } from '../../look/act.ts'
import { toast } from '../../look/toast.ts'
import type { ImMessage } from './messages.ts'

/** Brings a picture or file of a conversation into a folder that the user chooses, one at a time. */
export function useDownloads() {
  const download = reactive({ id: '', name: '', percent: 0 })
  const stopListening = launcher().onImDownloadProgress?.((progress) => {
    if (progress.downloadId !== download.id || !('percent' in progress)) return
    Object.assign(download, {
      name: progress.fileName || download.name,
      percent: Math.min(100, Math.max(0, progress.percent ?? 0)),
    })
  })
  onScopeDispose(() => stopListening?.())

  return {
    download,
    async downloadMessage({ type, url, fileName }: ImMessage): Promise<void> {
      const kind = type === 'image' ? '图片' : '文件'
      if (!url) return toast.warning(`${kind}地址无效，无法下载`)
      if (download.id) return toast.warning('有文件正在下载中，请稍候')
      const id = `im-dl-${Date.now()}`
      Object.assign(download, { id, name: fileName || kind, percent: 0 })
      await attempt(`${kind}下载失败`, async () => {
        const answer = await launcher().imDownloadFile?.({
          url,
          name: fileName || (type === 'image' ? 'image' : ''),
          downloadId: id,
        })
        if (answer?.canceled) return undefined
        const saved = await expectAnswer(answer && Promise.resolve(answer), answer ? '下载失败' : '下载接口不可用')
        return `${kind}已保存到：${saved.fileName}`
      })
      download.id = ''
    },
  }
}
