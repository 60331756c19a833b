import { randomUUID } from 'node:crypto'
import fs from 'node:fs'
import http from 'node:http'
import https from 'node:https'
import path from 'node:path'
import { pipeline } from 'node:stream/promises'
import { normalizeUploadDir, sanitizeUploadStem } from '#shared/objectKey.ts'
import { normalizePublicHttpsUrl } from '#shared/url.ts'
import { endWhenIdle, HttpError, readText, requestJsonWithOptions } from './httpClient.ts'
import { resolveRuntimeAuthToken } from './homeAuth.ts'
import { buildApiAuthHeaders, resolveApiAddress, resolveRemoteApiBaseUrl } from './makerService.ts'
import { isPlainObject } from './stateFiles.ts'

export { normalizePublicHttpsUrl } from '#shared/url.ts'

export type OssSignature = {
  host?: string
  accessId?: string
  policy?: string
  signature?: string
  dir?: string
  [field: string]: unknown
}
export type OssUploadOptions = {
  apiBaseUrl?: string
  token?: string
  scene?: string
  dir?: string
  fileStem?: string
  extension?: string
  /** Names the upload, for whoever must know its name before. */
  objectId?: string
  successActionStatus?: number | string
  timeoutMs?: number
}
export type OssUploadResult = { host: string; key: string; dir: string; url: string; signature: OssSignature }

const MIME_TYPES: Record<string, string> = {
  '.md': 'text/markdown',
  '.markdown': 'text/markdown',
  '.mdx': 'text/markdown',
  '.pdf': 'application/pdf',
  '.docx': 'application/vnd.openxmlformats-officedocument.wordprocessingml.document',
  '.xlsx': 'application/vnd.openxmlformats-officedocument.spreadsheetml.sheet',
  '.xls': 'application/vnd.ms-excel',
  '.zip': 'application/zip',
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.webp': 'image/webp',
  '.svg': 'image/svg+xml',
  '.html': 'text/html',
  '.htm': 'text/html',
  '.mp4': 'video/mp4',
  '.mov': 'video/quicktime',
}

const textOf = (value: unknown) => (value == null ? '' : String(value).trim())

const resolveUploadFileMimeType = (filePath: string) =>
  MIME_TYPES[path.extname(filePath).toLowerCase()] ?? 'application/octet-stream'
export const createUploadObjectId = () => randomUUID().replaceAll('-', '')

/** Every upload gets a key of its own, so two uploads of one file never meet. */
function buildOssObjectKey(signatureDir: unknown = '', filePath = '', options: OssUploadOptions = {}): string {
  const extension = (options.extension ?? path.extname(filePath)).trim().toLowerCase()
  const stem = sanitizeUploadStem(options.fileStem || path.basename(filePath, path.extname(filePath)) || 'file')
  return `${normalizeUploadDir(textOf(signatureDir) || options.dir)}${stem}-${options.objectId || createUploadObjectId()}${extension}`
}

async function fetchPublicOssSignature(options: OssUploadOptions = {}): Promise<OssSignature> {
  const baseUrl = resolveRemoteApiBaseUrl(options.apiBaseUrl)
  if (!baseUrl) throw new Error('缺少远程 API 地址')
  const address = resolveApiAddress(baseUrl, '/api/sys-file/post-signature/public')
  const scene = textOf(options.scene)
  if (scene) address.searchParams.set('scene', scene)
  const answer = await requestJsonWithOptions(address.href, {
    headers: buildApiAuthHeaders(resolveRuntimeAuthToken(options.token)),
  })
  const { code, data, msg, message } = (answer ?? {}) as Record<string, unknown>
  if (Number(code) !== 200 || !isPlainObject(data))
    throw new Error(textOf(msg) || textOf(message) || '获取上传签名失败')
  return data
}

/** A name inside the quotes of a form header, written as browsers write it. */
const quoteFormName = (name: string) => name.replaceAll('"', '%22').replaceAll('\r', '%0D').replaceAll('\n', '%0A')

/** Sends a local file to the maker's object storage, straight from disk, and answers its public address. */
export async function uploadLocalFileToOss(filePath = '', options: OssUploadOptions = {}): Promise<OssUploadResult> {
  const source = filePath.trim()
  if (source === '' || !fs.existsSync(source)) throw new Error('待上传文件不存在')
  const signature = await fetchPublicOssSignature(options)
  const host = normalizePublicHttpsUrl(signature.host).replace(/\/+$/, '')
  const key = buildOssObjectKey(signature.dir, source, options)
  const fields = {
    key,
    OSSAccessKeyId: textOf(signature.accessId),
    policy: textOf(signature.policy),
    signature: textOf(signature.signature),
    success_action_status: textOf(options.successActionStatus ?? 200),
  }
  if (!host || Object.values(fields).includes('')) throw new Error('上传签名信息不完整')
  await postForm(host, fields, source, options.timeoutMs ?? 30_000)
  return {
    host,
    key,
    dir: normalizeUploadDir(signature.dir),
    url: normalizePublicHttpsUrl(`${host}/${key.replace(/^\/+/, '')}`),
    signature,
  }
}

async function postForm(
  host: string,
  fields: Record<string, string>,
  filePath: string,
  idleTimeoutMs: number,
): Promise<void> {
  const boundary = `----brimlet-${createUploadObjectId()}`
  const part = (header: string) => `--${boundary}\r\nContent-Disposition: form-data; ${header}\r\n`
  const head = Buffer.from(
    [
      ...Object.entries(fields).map(([name, value]) => `${part(`name="${name}"`)}\r\n${value}\r\n`),
      `${part(`name="file"; filename="${quoteFormName(path.basename(filePath))}"`)}Content-Type: ${resolveUploadFileMimeType(filePath)}\r\n\r\n`,
    ].join(''),
  )
  const tail = Buffer.from(`\r\n--${boundary}--\r\n`)
  const { size } = fs.statSync(filePath)
  const url = new URL(host)

  const answer = await new Promise<http.IncomingMessage>((resolve, reject) => {
    let isAnswered = false
    const upload = (url.protocol === 'https:' ? https : http).request(
      url,
      {
        method: 'POST',
        headers: {
          Accept: 'application/json, text/plain, */*',
          'Content-Type': `multipart/form-data; boundary=${boundary}`,
          'Content-Length': head.length + size + tail.length,
        },
      },
      (message) => {
        isAnswered = true
        resolve(message)
      },
    )
    endWhenIdle(upload, idleTimeoutMs, 'OSS 上传超时')
    upload.on('error', reject)
    // A store that refuses answers before it has read the whole file: its reason counts, not the line that it closed.
    const fail = (error: Error) =>
      void setImmediate(() => {
        if (!isAnswered) upload.destroy(error)
      })
    sendParts(upload, head, filePath, size, tail).catch(fail)
  })
  const text = await readText(answer)
  const status = answer.statusCode ?? 500
  if (status >= 200 && status <= 299) return
  // Stores explain themselves in XML, which is no sentence for a user.
  throw new HttpError(
    'status',
    text.trim().startsWith('<') || text === '' ? `OSS 上传失败，HTTP ${status}` : text,
    status,
  )
}

async function sendParts(
  upload: http.ClientRequest,
  head: Buffer,
  filePath: string,
  size: number,
  tail: Buffer,
): Promise<void> {
  upload.write(head)
  if (size > 0) {
    // `end` bounds the read, so a file that grows meanwhile cannot outrun the announced length.
    const bytes = fs.createReadStream(filePath, { end: size - 1 })
    await pipeline(bytes, upload, { end: false })
    if (bytes.bytesRead < size) throw new Error('待上传文件在上传时被改动，请重试')
  }
  upload.end(tail)
}
