import { normalizeUploadDir, sanitizeUploadStem } from '#shared/objectKey.ts'
import { normalizePublicHttpsUrl } from '#shared/url.ts'
import { readRecord, readText } from '#shared/values.ts'
import type { UnknownRecord } from '#shared/values.ts'
import { RequestError, unwrapResult } from './envelope.ts'
import { isReadable } from './readableFile.ts'
import { request } from './request.ts'

export { normalizePublicHttpsUrl } from '#shared/url.ts'

/** What the maker's service allows for one upload: `host`, `accessId`, `policy`, `signature` and `dir`. */
export type UploadSignature = UnknownRecord

export interface UploadProgress {
  loaded: number
  total: number
  percent: number
  event: ProgressEvent
}

export interface UploadOptions {
  /** What the file is for; the service chooses the folder by it. */
  scene?: string
  /** Further fields of the signature request. */
  signaturePayload?: Record<string, unknown>
  /** Used instead of asking for one. */
  signature?: UploadSignature
  /** The folder when the signature names none. */
  dir?: string
  preserveFileName?: boolean
  useOriginalFileName?: boolean
  /** Kept instead of the file's own name. */
  fileName?: string
  fileStem?: string
  prefix?: string
  extension?: string
  /** Milliseconds that nothing may move, beside what the files underway take on a slow line; 0 for the most that there is. */
  timeout?: number
  signal?: AbortSignal
  onProgress?: (progress: UploadProgress) => void
  successActionStatus?: number
}

export interface UploadResult {
  url: string
  host: string
  key: string
  dir: string
  signature: UploadSignature
}

const PUBLIC_SIGNATURE_PATH = '/api/sys-file/post-signature/public'
const DEFAULT_TIMEOUT_MS = 30_000
/** Slow is not failed: whoever could not send a file in time would fail again with each new attempt. */
const SLOW_BYTES_PER_MS = 50
/** A large file may take hours, but a connection that says nothing for so long is gone. */
const SILENT_MS = 120_000
const EXTENSIONS: Record<string, string> = {
  'image/jpeg': '.jpg',
  'image/png': '.png',
  'image/webp': '.webp',
  'image/gif': '.gif',
  'image/svg+xml': '.svg',
  'video/mp4': '.mp4',
  'video/quicktime': '.mov',
}

/** Puts a file online and answers where everybody can read it. */
export async function uploadFileToOss(file: unknown, options: UploadOptions = {}): Promise<UploadResult> {
  if (!(file instanceof File)) throw new Error('请选择需要上传的文件')
  const signature = readRecord(options.signature ?? (await fetchPublicUploadSignature(options)))
  const host = normalizePublicHttpsUrl(signature.host)
  const [accessId, policy, signed] = [signature.accessId, signature.policy, signature.signature].map(readText)
  const key = buildObjectKey(file, signature, options)
  if (!host || !accessId || !policy || !signed || !key) throw new Error('上传签名信息不完整')
  const url = resolveUploadedUrl(host, key)

  const form = new FormData()
  form.append('key', key)
  form.append('OSSAccessKeyId', accessId)
  form.append('policy', policy)
  form.append('signature', signed)
  form.append('success_action_status', String(options.successActionStatus ?? 200))
  // The storage ignores every field behind the file.
  form.append('file', file, file.name || `upload${getFileExtension(file)}`)
  await postForm(host, form, options)
  return { url, host, key, dir: normalizeUploadDir(signature.dir), signature }
}

async function fetchPublicUploadSignature({
  scene,
  signaturePayload,
  signal,
}: UploadOptions): Promise<UploadSignature> {
  const params = { ...signaturePayload, ...(scene?.trim() && { scene: scene.trim() }) }
  return readRecord(
    unwrapResult(await request.get(PUBLIC_SIGNATURE_PATH, { params, ...(signal && { signal }) }), '获取上传签名失败'),
  )
}

function getFileExtension({ name, type }: File): string {
  return /\.[a-z\d]+$/i.exec(name)?.[0].toLowerCase() ?? EXTENSIONS[type] ?? ''
}

// oxlint-disable-next-line no-control-regex -- these are what must go
const CONTROL_CHARACTERS = /[\u0000-\u001f\u007f]/g

/** A name that cannot lead into another folder. */
function sanitizeObjectFileName(name: string): string {
  return name
    .trim()
    .replace(/[\\/]+/g, '-')
    .replace(CONTROL_CHARACTERS, '')
    .replace(/^\.+$/, '')
    .trim()
}

function buildObjectKey(file: File, signature: UploadSignature, options: UploadOptions): string {
  const folder = normalizeUploadDir(readText(signature.dir) || options.dir)
  if (options.preserveFileName === true || options.useOriginalFileName === true) {
    return folder + (sanitizeObjectFileName(options.fileName || file.name) || `upload${getFileExtension(file)}`)
  }
  const stem = sanitizeUploadStem(options.fileStem || file.name || options.prefix)
  const extension = (options.extension ?? getFileExtension(file)).trim().toLowerCase()
  return `${folder}${stem}-${crypto.randomUUID().replaceAll('-', '')}${extension}`
}

function resolveUploadedUrl(host: string, key: string): string {
  const [place, name] = [host.replace(/\/+$/, ''), key.replace(/^\/+/, '')]
  if (!place || !name) throw new Error('OSS 上传地址无效')
  // Where the address stands in a text, a quote would end it.
  return `${place}/${name.split('/').map(encodeURIComponent).join('/').replaceAll("'", '%27')}`
}

/** Bytes of all uploads that have begun: they share one line. */
let underway = 0

function resolvePatience(timeout: unknown): number {
  const asked = Number(timeout ?? DEFAULT_TIMEOUT_MS)
  const milliseconds = asked >= 0 ? asked : DEFAULT_TIMEOUT_MS
  return Math.min(SILENT_MS, milliseconds ? milliseconds + underway / SLOW_BYTES_PER_MS : SILENT_MS)
}

/** The storage is not the maker's API: it gets none of its tokens. `fetch` reports no progress of what it sends. */
function postForm(address: string, form: FormData, { timeout, signal, onProgress }: UploadOptions): Promise<void> {
  return new Promise((resolve, reject) => {
    const post = new XMLHttpRequest()
    const file = form.get('file') as File
    const abort = () => post.abort()
    const fail = (message: string, status?: number) => () => reject(new RequestError(message, status ? { status } : {}))
    if (signal?.aborted) return fail('请求已取消')()
    signal?.addEventListener('abort', abort, { once: true })
    post.open('POST', address)
    post.setRequestHeader('Accept', 'application/json, text/plain, */*')
    post.addEventListener('load', () =>
      post.status >= 200 && post.status < 300 ? resolve() : fail(`上传失败：HTTP ${post.status}`, post.status)(),
    )
    post.addEventListener('error', async () =>
      fail((await isReadable(file)) ? '网络连接失败，请检查网络后重试' : '文件无法读取。文件夹请先压缩再上传')(),
    )
    post.addEventListener('abort', fail('请求已取消'))
    post.addEventListener('loadend', () => signal?.removeEventListener('abort', abort))
    let silence: ReturnType<typeof setTimeout> | undefined
    const listenOn = () => {
      clearTimeout(silence)
      silence = setTimeout(() => {
        fail('上传超时，请检查网络后重试')()
        post.abort()
      }, resolvePatience(timeout))
    }
    underway += file.size
    listenOn()
    post.addEventListener('loadend', () => {
      clearTimeout(silence)
      underway -= file.size
    })
    post.upload.addEventListener('progress', (event) => {
      listenOn()
      const [loaded, total] = [event.loaded || 0, event.lengthComputable ? event.total : 0]
      const percent = total > 0 ? Math.min(100, Math.round((loaded / total) * 100)) : 0
      onProgress?.({ loaded, total, percent, event })
    })
    post.send(form)
  })
}
