import { isWebAddress, normalizePublicHttpsUrl } from '../../url.ts'
import { isRecord, readFirstText, readList, readNumber, readText, type UnknownRecord } from '../../values.ts'
import type { ChatAttachment, EnvelopeFinding, OrderedAttachment } from '../record.ts'
import { trimBlankLines } from '../text.ts'
import { cloudMaterialFromAttachment, isCloudMaterialAttachment } from './cloudMaterials.ts'
import { appendToTurn, ATTACHMENT_ORDER, buildEnvelope, stripEnvelopes, type ReaderSide } from './frame.ts'

const INSTRUCTION =
  '附件顺序以 ATTACHMENT_ORDER_META.attachments 数组为准；用户提到“第 N 个附件”时，请按 position 对应的顺序理解。'

const resolveKind = ({ kind, linkOnly }: UnknownRecord) =>
  readText(kind) === 'document' || linkOnly === true ? 'document' : 'image'

function resolveAddress({ url, dataUrl }: UnknownRecord, side: ReaderSide): string {
  if (side === 'host') return normalizePublicHttpsUrl(readFirstText(url, dataUrl))
  const data = readText(dataUrl)
  return readText(url) || (isWebAddress(data) ? data : '')
}

function normalizeOrderedAttachment(item: unknown, index: number, side: ReaderSide): OrderedAttachment | undefined {
  if (!isRecord(item)) return undefined
  const kind = resolveKind(item)
  const url = resolveAddress(item, side)
  const name = readText(item.name)
  if (!url && !name) return undefined
  const ofDocument = (value: unknown) => (kind === 'document' ? readText(value) : '')
  return {
    id: readText(item.id) || `ordered-attachment-${index}-${url || name}`,
    position: 0,
    kind,
    linkOnly: item.linkOnly === true,
    name,
    mimeType: readText(item.mimeType),
    size: readNumber(item.size),
    url,
    documentType: ofDocument(item.documentType),
    iconName: ofDocument(item.iconName),
    iconUrl: ofDocument(item.iconUrl),
    referenceAssetId: kind === 'image' ? readText(item.referenceAssetId) : '',
  }
}

const normalizeList = (items: readonly unknown[], side: ReaderSide) =>
  items.flatMap((item, index) => normalizeOrderedAttachment(item, index, side) ?? [])

const numberFromOne = (descriptors: readonly OrderedAttachment[]) =>
  descriptors.map((descriptor, index) => ({ ...descriptor, position: index + 1 }))

/** The list leaves out the materials. "The first picture" may be one of them, so whoever mixes both has their order told whole. */
function describeOrder(attachments: readonly ChatAttachment[]): string {
  if (!attachments.some(isCloudMaterialAttachment)) return INSTRUCTION
  const places = attachments.map((attachment, index) => {
    const material = cloudMaterialFromAttachment(attachment)
    return `${index + 1}. ${material ? `${material.name}（素材 assetsId=${material.assetsId}）` : attachment.name}`
  })
  return `用户的附件和云端素材依次是：${places.join('；')}。用户提到“第 N 个附件”或“第 N 张图”时，请按这个顺序理解。`
}

function buildInjectedChatAttachmentOrderMetadata(attachments: readonly ChatAttachment[]): string {
  const files = attachments.filter((attachment) => !isCloudMaterialAttachment(attachment))
  const descriptors = numberFromOne(normalizeList(files, 'page'))
  if (descriptors.length === 0) return ''
  return buildEnvelope(ATTACHMENT_ORDER, { attachments: descriptors }, [describeOrder(attachments)])
}

/** Takes all attachments of the turn, as the composer shows them. */
export function appendInjectedChatAttachmentOrderMetadata(
  text: string,
  attachments: readonly ChatAttachment[],
): string {
  return appendToTurn(text, buildInjectedChatAttachmentOrderMetadata(attachments), '\n')
}

export interface AttachmentOrderFinding extends EnvelopeFinding {
  cleanText: string
  attachments: OrderedAttachment[]
}

/** Comes before every other reader: the addresses in its metadata would be taken for pictures of the turn. */
export function extractInjectedChatAttachmentOrderPayload(
  text: string,
  side: ReaderSide = 'page',
): AttachmentOrderFinding {
  const found = stripEnvelopes(text, ATTACHMENT_ORDER, '\n')
  if (!found.hasEnvelope) return { hasEnvelope: false, cleanText: text, attachments: [] }
  return {
    hasEnvelope: true,
    cleanText: trimBlankLines(found.text),
    attachments: numberFromOne(
      found.metadata.flatMap((metadata) => normalizeList(readList(metadata.attachments), side)),
    ),
  }
}

/**
 * Two attachments are the same when they share one of these keys. The readers make most addresses secure and encode
 * them, so addresses compare in that form: the same file would show twice otherwise.
 */
function buildMatchKeys(attachment: ChatAttachment | OrderedAttachment): string[] {
  const { id, name, mimeType, size, url, dataUrl, ...rest }: UnknownRecord = { ...attachment }
  const kind = resolveKind(rest)
  const address = normalizePublicHttpsUrl(readFirstText(url, dataUrl))
  return [
    ...(readText(id) ? [`id::${readText(id)}`] : []),
    address ? `${kind}::url::${address}` : [kind, readText(name), readText(mimeType), readNumber(size)].join('::'),
  ]
}

/** Puts the attachments found in a turn into the composer's order; those that the order does not know follow. */
export function mergeAttachmentsByInjectedOrder(
  ordered: readonly OrderedAttachment[],
  candidates: readonly ChatAttachment[],
): ChatAttachment[] {
  if (ordered.length === 0) return [...candidates]

  const candidateKeys = candidates.map(buildMatchKeys)
  // The earliest candidate of a key stands last, so that used ones can be popped.
  const indexesByKey = new Map<string, number[]>()
  for (let index = candidates.length - 1; index >= 0; index -= 1) {
    for (const key of candidateKeys[index]!) indexesByKey.set(key, [...(indexesByKey.get(key) ?? []), index])
  }
  const used = new Set<number>()
  const findUnused = (key: string) => {
    const indexes = indexesByKey.get(key) ?? []
    while (indexes.length > 0 && used.has(indexes.at(-1)!)) indexes.pop()
    return indexes.at(-1) ?? Infinity
  }

  const merged = ordered.map((descriptor, order): ChatAttachment => {
    const index = Math.min(...buildMatchKeys(descriptor).map(findUnused))
    used.add(index)
    const candidate = candidates[index]
    return {
      ...candidate,
      ...descriptor,
      id: descriptor.id || candidate?.id || `ordered-attachment-${order}`,
      position: order + 1,
    }
  })
  const known = new Set(merged.flatMap(buildMatchKeys))
  for (const [index, candidate] of candidates.entries()) {
    const keys = candidateKeys[index]!
    if (used.has(index) || keys.some((key) => known.has(key))) continue
    merged.push(candidate)
    for (const key of keys) known.add(key)
  }
  return merged
}
