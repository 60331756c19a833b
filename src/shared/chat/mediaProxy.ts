/**
 * After a reply that names pictures in MEDIA lines, the gateway may add a second message that carries the same
 * pictures under its own addresses. Without these rules every picture that an agent makes would show twice.
 */
import type { ReaderSide } from './envelopes/frame.ts'
import {
  isGatewayManagedImageUrl,
  isLocalAssistantImageReference,
  isLocalAssistantMediaReference,
  readMediaLineTarget,
} from './media.ts'
import type { ChatMessage, ExternalImage } from './record.ts'

const DIRIDUZU_ASSISTANT_MEDIA_PROXY_DEDUPE_WINDOW_MS = 300_000
const CLOCK_SKEW_MS = 2_000

/** What is left of a reply's text once the lines that only its pictures brought are gone. */
function normalizeAssistantMediaTextForCompare(text: string): string {
  return text
    .split('\n')
    .map((line) => line.trim())
    .filter((line) => line && readMediaLineTarget(line) === undefined && !/^(?:-{3,}|\*{3,}|_{3,})$/.test(line))
    .join('\n')
}

function getGatewayChatExternalImages(message: ChatMessage): ExternalImage[] {
  return message.externalImages.filter(({ url }) => url && isGatewayManagedImageUrl(url))
}

function getNonGatewayChatExternalImages(message: ChatMessage): ExternalImage[] {
  return message.externalImages.filter(({ url }) => url && !isGatewayManagedImageUrl(url))
}

const readTextReferences = (text: string) =>
  /media:/i.test(text) ? text.split('\n').flatMap((line) => readMediaLineTarget(line) ?? []) : []

function getDiriDuzuLocalMediaReferenceCount(message: ChatMessage, side: ReaderSide = 'page'): number {
  const { diriDuzuLocalMediaReferences: references, text } = message
  return (
    references.length ||
    readTextReferences(text).filter((target) => isLocalAssistantMediaReference(target, side)).length
  )
}

function getDiriDuzuLocalImageReferenceCount(message: ChatMessage, side: ReaderSide = 'page'): number {
  const { diriDuzuLocalMediaReferences: references, text } = message
  const targets = references.length > 0 ? references : readTextReferences(text)
  return targets.filter((target) => isLocalAssistantImageReference(target, side)).length
}

function areCloseAssistantMediaTimestamps(source: ChatMessage, later: ChatMessage): boolean {
  if (!source.timestamp || !later.timestamp) return true
  const age = later.timestamp - source.timestamp
  return age >= -CLOCK_SKEW_MS && age <= DIRIDUZU_ASSISTANT_MEDIA_PROXY_DEDUPE_WINDOW_MS
}

function isDuplicateDiriDuzuAssistantMediaProxy(
  source: ChatMessage,
  proxy: ChatMessage,
  side: ReaderSide = 'page',
): boolean {
  if (source.role !== 'assistant' || proxy.role !== 'assistant' || !proxy.diriDuzuAssistantMediaProxy) return false
  const localImages = getDiriDuzuLocalImageReferenceCount(source, side)
  if (!source.diriDuzuMediaImages && localImages === 0) return false
  const copies = getGatewayChatExternalImages(proxy).length
  const images = getNonGatewayChatExternalImages(source).length + localImages
  if (copies === 0 || images < copies || !areCloseAssistantMediaTimestamps(source, proxy)) return false
  const sourceText = normalizeAssistantMediaTextForCompare(source.text)
  const proxyText = normalizeAssistantMediaTextForCompare(proxy.text)
  return !sourceText || !proxyText || sourceText === proxyText
}

/** A reply that arrived a second time as plain text, without its MEDIA lines. */
function isDuplicateDiriDuzuAssistantMediaText(source: ChatMessage, repeat: ChatMessage): boolean {
  if (source.role !== 'assistant' || repeat.role !== 'assistant' || repeat.diriDuzuAssistantMediaProxy) return false
  if (repeat.attachments.length > 0 || repeat.externalImages.length > 0 || repeat.toolKind) return false
  if (!source.diriDuzuMediaImages && getDiriDuzuLocalMediaReferenceCount(source) === 0) return false
  if (getDiriDuzuLocalMediaReferenceCount(repeat) > 0) return false
  const [session, repeatSession] = [source.sessionId?.trim(), repeat.sessionId?.trim()]
  if (session && repeatSession && session !== repeatSession) return false
  const text = normalizeAssistantMediaTextForCompare(source.text)
  return (
    areCloseAssistantMediaTimestamps(source, repeat) &&
    text !== '' &&
    text === normalizeAssistantMediaTextForCompare(repeat.text)
  )
}

const withCopies = new WeakMap<ChatMessage, { copy: ChatMessage; joined: ChatMessage }>()

/**
 * No page can load a picture that a reply names by its path: the gateway's copy becomes the reply's own, beside those that
 * it names by their address. The same two give the same record again, so that nothing is drawn anew.
 */
function takeOverPictures<Message extends ChatMessage>(source: Message, copy: Message, side: ReaderSide): Message {
  const copies = getGatewayChatExternalImages(copy)
  const count = getDiriDuzuLocalImageReferenceCount(source, side)
  if (copies.length === 0 || count === 0 || getGatewayChatExternalImages(source).length > 0) return source
  // It may have copied the others as well.
  const pictures =
    copies.length <= count
      ? copies
      : copies.filter(({ alt }) => !source.externalImages.some((known) => known.alt === alt)).slice(0, count)
  const known = withCopies.get(source)
  if (known?.copy === copy) return known.joined as Message
  const joined = { ...source, externalImages: [...source.externalImages, ...pictures] }
  withCopies.set(source, { copy, joined })
  return joined
}

/** Leaves out what repeats the latest reply with pictures. The host knows the gateway's copies only. */
export function dedupeDiriDuzuAssistantMediaProxyMessages<Message extends ChatMessage>(
  messages: readonly Message[],
  side: ReaderSide = 'page',
): Message[] {
  const countReferences = side === 'page' ? getDiriDuzuLocalMediaReferenceCount : getDiriDuzuLocalImageReferenceCount
  const kept: Message[] = []
  let source: Message | undefined
  let place = -1
  for (const message of messages) {
    if (source && isDuplicateDiriDuzuAssistantMediaProxy(source, message, side)) {
      kept[place] = takeOverPictures(kept[place]!, message, side)
      continue
    }
    if (source && side === 'page' && isDuplicateDiriDuzuAssistantMediaText(source, message)) continue
    if (message.role === 'user') source = undefined
    else if (message.role === 'assistant') {
      const showsImages = message.diriDuzuMediaImages && getNonGatewayChatExternalImages(message).length > 0
      if (showsImages || countReferences(message, side) > 0) {
        source = message
        place = kept.length
      }
    }
    kept.push(message)
  }
  return kept
}
