import {
  describeDocumentAttachment,
  detectDocumentAttachmentType,
  getChatAttachmentExtension,
} from '#shared/chat/fileTypes.ts'
import type { ChatAttachment } from '#shared/chat/record.ts'
import { units } from '../../text/amounts.ts'
import { isChatAttachmentUploading } from '../attachments/attachmentRecord.ts'

/** The line under a document's name. */
export function resolveChatAttachmentMeta(attachment: ChatAttachment): string {
  if (isChatAttachmentUploading(attachment)) return attachment.uploadStatusText || '正在上传...'
  return describeDocumentAttachment(attachment)
}

/** For a document of which only a part fits into a message. */
export function describePartlySent({ part, whole }: { part: number; whole: number }) {
  const percent = Math.min(Math.max(Math.round((part / whole) * 100), 1), 99)
  const [all, some] = [whole, part].map((count) => units(Math.round(count / 100) * 100))
  return {
    line: `仅发送约 ${percent}% 的文字`,
    title: `全文约 ${all} 字，一条消息放不下。会按你的问题挑选最相关的约 ${some} 字`,
  }
}

/** What people take for a picture or a document like any other, and no agent can open. */
const READABLE_AS: Readonly<Record<string, readonly string[]>> = {
  JPG: '.heic .heif .hif .cr2 .cr3 .nef .arw .raf .orf .rw2 .dng .psd .ai .tif .tiff'.split(' '),
  PDF: ['.ofd'],
}

/** Of such a file the agent gets the address alone. */
export function describeUnreadable(attachment: Pick<ChatAttachment, 'name' | 'linkOnly'>) {
  if (attachment.linkOnly && detectDocumentAttachmentType(attachment))
    return {
      line: '文件太大，只发送链接',
      title: '超过 20 MB 的文件读不出文字，智能体只能收到它的链接。分成几个文件再添加，智能体就能看到内容',
    }
  const extension = getChatAttachmentExtension(attachment.name)
  const [better] = Object.entries(READABLE_AS).find(([, extensions]) => extensions.includes(extension)) ?? []
  return (
    better && {
      line: `打不开，请转成 ${better}`,
      title: `智能体打不开 ${extension.slice(1).toUpperCase()} 文件，只能收到它的链接。转成 ${better} 再添加，智能体就能看到内容`,
    }
  )
}

export const resolveChatAttachmentUploadLabel = ({ uploadStatusText, kind }: ChatAttachment): string =>
  uploadStatusText || (kind === 'document' ? '解析中...' : '上传中...')
