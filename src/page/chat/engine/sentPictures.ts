import type { ChatAttachment } from '#shared/chat/record.ts'
import { resolveImageAttachmentUrl } from '#shared/chat/fileTypes.ts'
import { launcher } from '../../launcher/launcher.ts'
import { isAgentChatUserImageAttachment } from '../attachments/attachmentRecord.ts'

/** Pictures that were sent can be sent again from the agent's reference pictures. The turn doesn't depend on it. */
export async function recordSentPictures(agentId: string, attachments: readonly ChatAttachment[]): Promise<void> {
  const assets = attachments.filter(isAgentChatUserImageAttachment).map((picture) => ({
    assetId: picture.referenceAssetId?.trim() ?? '',
    dataUrl: '',
    url: resolveImageAttachmentUrl(picture),
    mimeType: picture.mimeType || 'image/png',
    name: picture.name,
    size: picture.size ?? 0,
    timestamp: Date.now(),
    sourceRole: 'user' as const,
  }))
  if (assets.length > 0)
    await launcher()
      .agentChatSessionAssetsUpsert?.(agentId, { assets })
      .catch(() => undefined)
}
