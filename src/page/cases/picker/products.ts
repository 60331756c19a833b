/** What agents had made in the cloud, as media of a case. */
import { resolveImageNameFromUrl } from '#shared/chat/fileTypes.ts'
import { readText } from '#shared/values.ts'
import { normalizeGenerationTask, type GenerationTask } from '../../files/generationTasks.ts'
import { CAROUSEL, VIDEO } from '../caseFacts.ts'
import { MOST_IMAGES } from '../form/caseForm.ts'

export type ProductKind = 'video' | 'image'
export interface Product extends GenerationTask {
  key: string
  kind: ProductKind
}
export interface ProductChoice {
  mediaType: number
  mediaItems: { url: string; name: string; fileType: string }[]
  coverImage: string
}

const KINDS: Record<string, ProductKind> = { IMAGE_TASK: 'image', VIDEO_TASK: 'video' }

/** A product that does not name its kind is of the kind that was asked for. */
export function readProduct(raw: unknown, asked: ProductKind): Product {
  const task = normalizeGenerationTask(raw)
  return { ...task, key: readText(task.id) || task.taskId || task.ossUrl, kind: KINDS[task.taskType] ?? asked }
}

const STATUS_LABELS: Record<string, string> = {
  PENDING: '等待生成',
  RUNNING: '生成中',
  PROCESSING: '处理中',
  SUCCEEDED: '已生成',
  SETTLED: '已完成',
  FAILED: '生成失败',
  CANCELED: '已取消',
  RELEASED: '已释放',
}
/** What can be had is there, whatever else is told of it. */
export const describeProductStatus = ({ ossUrl, taskStatus, status }: Product): string =>
  ossUrl ? '已生成' : (STATUS_LABELS[taskStatus] ?? STATUS_LABELS[status] ?? (taskStatus || status || '等待生成'))

/** Pictures stand in the order in which they were chosen; of films there is one. */
export function toggleProduct(chosen: readonly Product[], product: Product): Product[] {
  if (!product.ossUrl) return [...chosen]
  const others = chosen.filter(({ key }) => key !== product.key)
  if (others.length < chosen.length) return others
  if (product.kind === 'video') return [product]
  return chosen.length < MOST_IMAGES ? [...chosen, product] : [...chosen]
}

const IMAGE_TYPES: [ending: RegExp, type: string][] = [
  [/\.jpe?g$/, 'image/jpeg'],
  [/\.webp$/, 'image/webp'],
  [/\.gif$/, 'image/gif'],
]

export function buildProductChoice(kind: ProductKind, chosen: readonly Product[]): ProductChoice {
  const isVideo = kind === 'video'
  const mediaItems = chosen.map(({ ossUrl }, at) => {
    const path = URL.parse(ossUrl)?.pathname.toLowerCase() ?? ''
    const fileType = isVideo ? 'video/mp4' : (IMAGE_TYPES.find(([ending]) => ending.test(path))?.[1] ?? 'image/png')
    return {
      url: ossUrl,
      name: resolveImageNameFromUrl(ossUrl, `${isVideo ? '云端视频' : '云端图片'} ${at + 1}`),
      fileType,
    }
  })
  return { mediaType: isVideo ? VIDEO : CAROUSEL, mediaItems, coverImage: isVideo ? '' : (mediaItems[0]?.url ?? '') }
}
