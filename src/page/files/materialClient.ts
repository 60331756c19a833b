/** The user's online library of pictures, videos and sounds, sorted into groups. Every failure carries a text for the user. */
import { normalizeCloudMaterial, normalizeCloudMaterialAssetType } from '#shared/chat/envelopes/cloudMaterials.ts'
import type { CloudMaterial, CloudMaterialAssetType } from '#shared/chat/record.ts'
import { cutText, isRecord, readList, readNumber, readRecord, readText, type UnknownRecord } from '#shared/values.ts'
import { expectArrived } from '../service/lostAnswer.ts'
import { unwrapResult } from '../service/envelope.ts'
import { uploadFileToOss, type UploadOptions } from '../service/ossUpload.ts'
import { request } from '../service/request.ts'

/** Whatever the service tells is carried along, so that its own ids go back to it as they came. */
export type Material = CloudMaterial & { thirdAssetId: string } & UnknownRecord
export type MaterialGroup = { id: unknown; name: string; isDefault: boolean; sort: number } & UnknownRecord
export interface MaterialPage {
  records: Material[]
  pageNum: number
  pageSize: number
  total: number
  totalPages: number
}
export interface MaterialQuery {
  pageNum?: unknown
  pageSize?: unknown
  groupId?: unknown
  assetType?: unknown
  name?: unknown
}

const MATERIAL_BASE = '/material'
const MATERIAL_UPLOAD_MAX_GB = 1
export const MATERIAL_UPLOAD_MAX_SIZE = MATERIAL_UPLOAD_MAX_GB * 1024 ** 3
export const MATERIAL_UPLOAD_MAX_TEXT = `${MATERIAL_UPLOAD_MAX_GB}GB`
/** Making, changing and deleting reach the outside generation service. */
const MATERIAL_CREATE_TIMEOUT = { timeoutMs: 180_000 }
const MAX_PAGE_SIZE = 100
const MAX_NAME_LENGTH = 64

function readPositiveInteger(value: unknown, fallback = 1): number {
  const number = readNumber(value)
  return number > 0 ? Math.trunc(number) : fallback
}

function buildPath(id: unknown, label: string, folder = ''): string {
  const text = readText(id)
  if (!text) throw new Error(`${label}不能为空`)
  return `${MATERIAL_BASE}${folder}/${encodeURIComponent(text)}`
}
const groupPath = (id: unknown) => buildPath(id, '分组 ID', '/group')
const materialPath = (id: unknown) => buildPath(id, '素材 ID')

const normalizeMaterial = (raw: unknown): Material | undefined => {
  const material = normalizeCloudMaterial(raw)
  if (!material || !isRecord(raw)) return undefined
  return {
    ...raw,
    ...material,
    id: (raw.id ?? material.id) as string,
    groupId: (raw.groupId ?? '') as string,
    thirdAssetId: readText(raw.thirdAssetId),
  }
}

// ---- groups

export async function fetchMaterialGroups(): Promise<MaterialGroup[]> {
  const groups = unwrapResult(await request.get(`${MATERIAL_BASE}/group/list`), '读取素材分组失败')
  return readList(groups)
    .filter(isRecord)
    .map((group) => ({
      ...group,
      id: group.id,
      name: readText(group.name) || '未命名分组',
      isDefault: Boolean(group.isDefault),
      sort: readNumber(group.sort),
    }))
}

export const createMaterialGroup = async (name: string) =>
  unwrapResult(await request.post(`${MATERIAL_BASE}/group`, { name: name.trim() }), '创建素材分组失败')

export const renameMaterialGroup = async (id: unknown, name: string) =>
  unwrapResult(await request.put(groupPath(id), { name: name.trim() }), '重命名素材分组失败')

export const deleteMaterialGroup = async (id: unknown) =>
  unwrapResult(await request.delete(groupPath(id)), '删除素材分组失败')

// ---- materials

export async function fetchMaterialList(query: MaterialQuery = {}): Promise<MaterialPage> {
  const pageNum = readPositiveInteger(query.pageNum)
  const pageSize = Math.min(readPositiveInteger(query.pageSize, 20), MAX_PAGE_SIZE)
  const filters = {
    groupId: readText(query.groupId),
    assetType: normalizeCloudMaterialAssetType(query.assetType),
    name: readText(query.name),
  }
  const params = { pageNum, pageSize, ...Object.fromEntries(Object.entries(filters).filter(([, text]) => text)) }
  const page = readRecord(unwrapResult(await request.get(`${MATERIAL_BASE}/list`, { params }), '读取云端素材失败'))
  const total = Math.max(0, readNumber(page.total))
  const size = readPositiveInteger(page.pageSize, pageSize)
  return {
    records: readList(page.records).flatMap((raw) => normalizeMaterial(raw) ?? []),
    pageNum: readPositiveInteger(page.pageNum, pageNum),
    pageSize: size,
    total,
    totalPages: Math.max(0, readNumber(page.totalPages) || Math.ceil(total / size)),
  }
}

const withGroup = (groupId: unknown) => (readText(groupId) ? { groupId } : {})

async function createMaterial({
  name,
  assetType,
  ossUrl,
  groupId,
}: {
  name: string
  assetType: string
  ossUrl: string
  groupId?: unknown
}) {
  const body = {
    name: name.trim(),
    assetType: normalizeCloudMaterialAssetType(assetType),
    ossUrl: ossUrl.trim(),
    ...withGroup(groupId),
  }
  return normalizeMaterial(
    unwrapResult(await request.post(MATERIAL_BASE, body, MATERIAL_CREATE_TIMEOUT), '素材入库失败'),
  )
}

export async function updateMaterial(
  id: unknown,
  { name = '', groupId }: { name?: string; groupId?: unknown },
): Promise<Material | undefined> {
  const body = { ...(name.trim() && { name: name.trim() }), ...withGroup(groupId) }
  return normalizeMaterial(
    unwrapResult(await request.put(materialPath(id), body, MATERIAL_CREATE_TIMEOUT), '更新素材失败'),
  )
}

export const deleteMaterial = async (id: unknown) =>
  unwrapResult(await request.delete(materialPath(id), MATERIAL_CREATE_TIMEOUT), '删除素材失败')

const ENDINGS: readonly (readonly [CloudMaterialAssetType, RegExp])[] = [
  ['Image', /\.(?:png|jpe?g|gif|webp|bmp|svg|avif|hei[cf])$/],
  ['Video', /\.(?:mp4|mov|m4v|webm|avi|mkv)$/],
  ['Audio', /\.(?:mp3|wav|m4a|aac|ogg|flac)$/],
]

/** Its type tells more than its name. Empty for a file that can't be a material. */
export function inferMaterialAssetType({ name, type }: { name: string; type: string }): CloudMaterialAssetType | '' {
  const byType = normalizeCloudMaterialAssetType(/^\s*(image|video|audio)\//i.exec(type)?.[1])
  return byType || (ENDINGS.find(([, ending]) => ending.test(name.trim().toLowerCase()))?.[0] ?? '')
}

export async function uploadMaterial(
  file: unknown,
  {
    name,
    groupId,
    ...progress
  }: { name?: string; groupId?: unknown } & Pick<UploadOptions, 'onProgress' | 'signal'> = {},
): Promise<Material | undefined> {
  if (!(file instanceof File)) throw new Error('请选择需要上传的素材')
  if (file.size > MATERIAL_UPLOAD_MAX_SIZE) throw new Error(`素材大小不能超过 ${MATERIAL_UPLOAD_MAX_TEXT}`)
  const assetType = inferMaterialAssetType(file)
  if (!assetType) throw new Error('仅支持图片、视频和音频素材')
  const { url } = await uploadFileToOss(file, {
    ...progress,
    scene: 'MATERIAL',
    signaturePayload: { addRandomDir: true },
    preserveFileName: true,
    timeout: 0,
  })
  const material = { name: cutText((name || file.name).trim(), MAX_NAME_LENGTH), assetType, ossUrl: url, groupId }
  return createMaterial(material).catch(async (error: unknown) => {
    let known: Material | undefined
    await expectArrived(
      error,
      async () => {
        const { records } = await fetchMaterialList({ name: material.name, pageSize: MAX_PAGE_SIZE })
        known = records.find(({ ossUrl }) => ossUrl === url)
        return known !== undefined
      },
      'Seedance云端素材',
    )
    return known
  })
}
