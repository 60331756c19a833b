/*
 * Carries the cloud materials that a user picked between three forms: material records, composer
 * attachments, and an envelope of metadata appended to the text of a turn. Whatever the source, it
 * is first brought into one material record, and the id decides whether it counts at all. Writing
 * an envelope and reading it back both keep one material for each id. The reader's side decides
 * how much of a record survives: the page goes through the full normalizing, the host through a
 * narrower one.
 */
import { isWebAddress, normalizePublicHttpsUrl } from '../../url.ts'
import { isRecord, readFirstText, readList, readText, type UnknownRecord } from '../../values.ts'
import type { ChatAttachment, CloudMaterial, CloudMaterialAssetType, EnvelopeFinding } from '../record.ts'
import { trimBlankLines } from '../text.ts'
import { appendToTurn, buildEnvelope, CLOUD_MATERIALS, stripEnvelopes, type ReaderSide } from './frame.ts'

const ASSET_TYPES: ReadonlyMap<string, CloudMaterialAssetType> = new Map([
  ['image', 'Image'],
  ['video', 'Video'],
  ['audio', 'Audio'],
])
const MIME_TYPES: Record<CloudMaterialAssetType, string> = {
  Image: 'image/png',
  Video: 'video/mp4',
  Audio: 'audio/mpeg',
}

export function normalizeCloudMaterialAssetType(value: unknown): CloudMaterialAssetType | '' {
  // Letter case does not matter, so `VIDEO` gives `Video`. An unknown type gives an empty string,
  // which lets callers put `Image` in its place.
  return ASSET_TYPES.get(readText(value).toLowerCase()) ?? ''
}

/** The first id that is present at all decides, even when it is empty. */
function readId(...candidates: unknown[]): string {
  // Null and undefined are passed over, but an empty string ends the search. The id `0` stands for
  // no id.
  const id = readText(candidates.find((candidate) => candidate != null))
  return id === '0' ? '' : id
}

const nameMaterial = (id: string, ...names: unknown[]) => readFirstText(...names) || `云端素材 ${id}`

/** A material as the library, a record or a composer attachment describes it. */
export function normalizeCloudMaterial(material: unknown, { allowPlainId = true } = {}): CloudMaterial | undefined {
  if (!isRecord(material)) return undefined
  const { cloudMaterialId, materialId, assetsId, assetId, id: plainId, groupId } = material
  // The order is the precedence. The plain `id` comes last and can be shut out, since on an
  // attachment it names the attachment and not the material.
  const id = readId(cloudMaterialId, materialId, assetsId, assetId, allowPlainId ? plainId : undefined)
  if (!id) return undefined
  return {
    id,
    assetsId: id,
    name: nameMaterial(id, material.name, material.materialName),
    assetType:
      normalizeCloudMaterialAssetType(
        readFirstText(material.cloudMaterialAssetType, material.assetType, material.type),
      ) || 'Image',
    status: readFirstText(material.status, material.cloudMaterialStatus),
    groupId: readId(groupId),
    groupName: readText(material.groupName),
    ossUrl: readFirstText(material.ossUrl, material.url),
    createTime: readText(material.createTime),
    updateTime: readText(material.updateTime),
  }
}

export function isCloudMaterialAttachment(attachment: object): boolean {
  const { cloudMaterialId, materialId } = attachment as UnknownRecord
  // The plain `id` is left out on purpose: ordinary attachments have one too and would all pass
  // for materials.
  return readId(cloudMaterialId, materialId) !== ''
}

export function buildCloudMaterialAttachment(source: unknown): ChatAttachment | undefined {
  const material = normalizeCloudMaterial(source)
  if (!material) return undefined
  // The attachment's own id has a prefix, so `cloudMaterialId` is what leads back to the material.
  // Group id and times are not carried, and a material rebuilt from the attachment lacks them.
  return {
    id: `cloud-material-${material.id}`,
    kind: 'cloud-material',
    cloudMaterialId: material.id,
    cloudMaterialAssetType: material.assetType,
    cloudMaterialStatus: material.status,
    cloudMaterialGroupName: material.groupName,
    name: material.name,
    mimeType: MIME_TYPES[material.assetType],
    size: 0,
    dataUrl: '',
    url: material.ossUrl,
  }
}

export function cloudMaterialFromAttachment(attachment: object): CloudMaterial | undefined {
  if (!isCloudMaterialAttachment(attachment)) return undefined
  const source = attachment as UnknownRecord
  // The fields are picked by hand so that those with the `cloudMaterial` prefix win over general
  // ones, and `url`, where the attachment keeps the address, over `ossUrl`.
  return normalizeCloudMaterial(
    {
      cloudMaterialId: source.cloudMaterialId ?? source.materialId,
      name: source.name,
      assetType: readFirstText(source.cloudMaterialAssetType, source.assetType),
      status: readFirstText(source.cloudMaterialStatus, source.status),
      groupName: readFirstText(source.cloudMaterialGroupName, source.groupName),
      ossUrl: readFirstText(source.url, source.ossUrl),
    },
    { allowPlainId: false },
  )
}

function keepFirstOfEachId(materials: readonly (CloudMaterial | undefined)[]): CloudMaterial[] {
  const byId = new Map<string, CloudMaterial>()
  for (const material of materials) {
    // The first record of an id stays as it is, even when a later one holds more; nothing is
    // merged. The result follows the order of first appearance.
    if (material && !byId.has(material.id)) byId.set(material.id, material)
  }
  return [...byId.values()]
}

/** A picture that the turn also names as a material shows once, as the material. */
export function withoutMaterialPictures(
  attachments: readonly ChatAttachment[],
  materials: readonly CloudMaterial[],
): ChatAttachment[] {
  const pictures = new Set(
    materials
      .filter(({ assetType, ossUrl }) => assetType === 'Image' && ossUrl)
      .map(({ ossUrl }) => normalizePublicHttpsUrl(ossUrl)),
  )
  // A copy here as well, so the caller gets an array of its own either way.
  if (pictures.size === 0) return [...attachments]
  return attachments.filter(({ url, dataUrl }) => !pictures.has(normalizePublicHttpsUrl(readFirstText(url, dataUrl))))
}

/** Materials and composer attachments as material records, one for each id. */
function normalizeCloudMaterialReferences(items: readonly unknown[]): CloudMaterial[] {
  return keepFirstOfEachId(
    items.map((item) =>
      isRecord(item) && isCloudMaterialAttachment(item)
        ? cloudMaterialFromAttachment(item)
        : normalizeCloudMaterial(item),
    ),
  )
}

function buildInjectedCloudMaterialMetadata(items: readonly unknown[]): string {
  // Duplicates are gone before the lines are numbered. An `ossUrl` that is no web address leaves
  // no key in the metadata, not even an empty one.
  const materials = normalizeCloudMaterialReferences(items).map(({ assetsId, name, assetType, ossUrl }) => ({
    assetsId,
    name,
    assetType,
    ...(isWebAddress(ossUrl) && { ossUrl }),
  }))
  if (materials.length === 0) return ''
  return buildEnvelope(
    CLOUD_MATERIALS,
    { referenceMode: 'assetsId', assetsId: materials.map(({ assetsId }) => assetsId), materials },
    [
      '用户已选择下列云端素材。',
      '调用素材或生视频能力时，必须传本系统素材 assetsId，不要传 thirdAssetId；ossUrl 仅用于预览和理解素材内容，不能替代 assetsId。',
      ...materials.map(
        ({ assetsId, name, assetType, ossUrl }, index) =>
          `素材${index + 1}：assetsId=${assetsId}，名称=${name}，类型=${assetType}${ossUrl ? `，ossUrl=${ossUrl}` : ''}`,
      ),
    ],
  )
}

export function appendInjectedCloudMaterialMetadata(text: string, items: readonly unknown[]): string {
  return appendToTurn(text, buildInjectedCloudMaterialMetadata(items), '\n')
}

/** The host keeps what the envelope tells, no more, and with a secure address. */
function normalizeInjectedCloudMaterial(item: unknown): CloudMaterial | undefined {
  if (!isRecord(item)) return undefined
  // The host accepts just these two id fields, and status, group and times are dropped even when
  // the envelope has them.
  const id = readId(item.assetsId, item.id)
  if (!id) return undefined
  return {
    id,
    assetsId: id,
    name: nameMaterial(id, item.name),
    assetType: normalizeCloudMaterialAssetType(item.assetType) || 'Image',
    ossUrl: normalizePublicHttpsUrl(readFirstText(item.ossUrl, item.url)),
  }
}

/**
 * An envelope can be found and `materials` still be empty, when none of its entries has an id.
 */
export interface CloudMaterialFinding extends EnvelopeFinding {
  cleanText: string
  materials: CloudMaterial[]
}

/** The text comes back unchanged when it holds no cloud material envelope. */
export function extractInjectedCloudMaterialPayload(text: string, side: ReaderSide = 'page'): CloudMaterialFinding {
  const found = stripEnvelopes(text, CLOUD_MATERIALS, '\n')
  if (!found.hasEnvelope) return { hasEnvelope: false, cleanText: text, materials: [] }
  // Entries of several envelopes form one list, so the first of an id wins across them too. An
  // envelope without a `materials` list still yields its ids: a bare `7` becomes an `Image` named
  // `云端素材 7`.
  const items = found.metadata.flatMap(({ materials, assetsId }) =>
    Array.isArray(materials) ? materials : readList(assetsId).map((id) => ({ assetsId: id })),
  )
  return {
    hasEnvelope: true,
    cleanText: trimBlankLines(found.text),
    materials:
      side === 'page'
        ? normalizeCloudMaterialReferences(items)
        : keepFirstOfEachId(items.map(normalizeInjectedCloudMaterial)),
  }
}
