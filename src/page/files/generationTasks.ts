/** Pictures and films that agents had made in the cloud. The service keeps a result for some days. */
import { readNumber, readRecord, readText, type UnknownRecord } from '#shared/values.ts'
import { unwrapResult } from '../service/envelope.ts'
import { request } from '../service/request.ts'

export interface GenerationTask {
  /** The service's own; a text of digits where a number cannot hold it. */
  id: string | number
  /** The generating service's. */
  taskId: string
  modelVendor: string
  status: string
  taskStatus: string
  taskType: string
  /** Empty while there is no result. */
  ossUrl: string
  createTime: string
}

const GENERATION_BASE = '/llm/video-task'
/** A refresh that finds a task finished fetches the result and stores it before it answers. */
const REFRESH_TIMEOUT = { timeoutMs: 120_000 }

/** Here only `message` is written for people. */
const unwrapTask = (answer: unknown, fallback: string) =>
  readRecord(unwrapResult({ ...readRecord(answer), msg: '' }, fallback))

/** `taskType` is "image" or "video"; without it all kinds come. */
export async function fetchLlmAsyncTaskPage({
  agentId,
  taskType,
  pageNum,
  pageSize,
}: { agentId?: string; taskType?: string; pageNum?: number; pageSize?: number } = {}): Promise<UnknownRecord> {
  const params = {
    ...(agentId?.trim() && { agentId: agentId.trim() }),
    ...(taskType?.trim() && { taskType: taskType.trim() }),
    pageNum: Math.max(1, readNumber(pageNum)),
    pageSize: Math.min(200, Math.max(1, readNumber(pageSize) || 10)),
  }
  return unwrapTask(await request.get(`${GENERATION_BASE}/page`, { params }), '获取云端资源记录失败')
}

export async function refreshLlmAsyncTask(id: unknown): Promise<UnknownRecord> {
  const text = readText(id)
  if (!/^\d+$/.test(text)) throw new Error('任务标识无效')
  return unwrapTask(await request.get(`${GENERATION_BASE}/refresh/${text}`, REFRESH_TIMEOUT), '刷新云端资源失败')
}

export function normalizeGenerationTask(raw: unknown): GenerationTask {
  const { id, taskId, modelVendor, status, taskStatus, taskType, ossUrl, createTime } = readRecord(raw)
  return {
    id: typeof id === 'number' ? id : readText(id),
    taskId: readText(taskId),
    modelVendor: readText(modelVendor),
    ossUrl: readText(ossUrl),
    createTime: readText(createTime),
    status: readText(status).toUpperCase(),
    taskStatus: readText(taskStatus).toUpperCase(),
    taskType: readText(taskType).toUpperCase(),
  }
}

// ── How a task is shown ────────────────────────────────────────────────────

const TASK_STATUS_LABEL_MAP: ReadonlyMap<string, string> = new Map([
  ['PENDING', '排队中'],
  ['RUNNING', '生成中'],
  ['SUCCEEDED', '已成功'],
  ['FAILED', '失败'],
  ['CANCELED', '已取消'],
])
const LIFECYCLE_STATUS_LABEL_MAP: ReadonlyMap<string, string> = new Map([
  ['PENDING', '等待处理'],
  ['PROCESSING', '处理中'],
  ['SETTLED', '已完成'],
  ['RELEASED', '已释放'],
])
const TONES: ReadonlyMap<string, 'success' | 'danger' | 'warning'> = new Map([
  ['SUCCEEDED', 'success'],
  ['SETTLED', 'success'],
  ['FAILED', 'danger'],
  ['CANCELED', 'danger'],
  ['RELEASED', 'danger'],
  ['RUNNING', 'warning'],
  ['PROCESSING', 'warning'],
])

/** The service's own processing tells more than the generation; without it, the generation's status counts. */
export function describeStatus({ status, taskStatus }: Pick<GenerationTask, 'status' | 'taskStatus'>) {
  const lifecycle = LIFECYCLE_STATUS_LABEL_MAP.get(status) ?? status
  const task = TASK_STATUS_LABEL_MAP.get(taskStatus) ?? taskStatus
  return {
    label: lifecycle || task || '--',
    hint: [lifecycle && `处理状态：${lifecycle}`, task && `任务状态：${task}`].filter(Boolean).join('；') || '暂无状态',
    tone: TONES.get(status || taskStatus) ?? 'info',
  } as const
}

/** Nothing more will come of it, whichever of the two says so. */
export const hasFailed = ({ status, taskStatus }: Pick<GenerationTask, 'status' | 'taskStatus'>): boolean =>
  [status, taskStatus].some((one) => TONES.get(one) === 'danger')

export const describeTaskType = (type: string): string =>
  ({ VIDEO_TASK: '视频', IMAGE_TASK: '图片' })[type] ?? (type || '--')

/** The service's time as it stands, without fractions and zone. */
export function formatDateValue(time: string): string {
  const [, day, minutes, seconds = '00'] = /^(\d{4}-\d{2}-\d{2})[T ](\d{2}:\d{2})(?::(\d{2}))?/.exec(time) ?? []
  return day ? `${day} ${minutes}:${seconds}` : time.replace('T', ' ') || '--'
}
