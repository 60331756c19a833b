import { detectDocumentAttachmentType, formatAttachmentSize } from '#shared/chat/fileTypes.ts'
import type { ChatAttachment } from '#shared/chat/record.ts'
import { isChatAttachmentUploading } from '../attachments/attachmentRecord.ts'

const TYPE_LABELS: Readonly<Record<string, string>> = {
  word: 'DOCX', excel: 'Excel', pdf: 'PDF', doc: 'DOC', ppt: 'PPT', pptx: 'PPTX', md: 'Markdown', txt: 'TXT', html: 'HTML', csv: 'CSV',
}

/** The line under a document's name. */
export function resolveChatAttachmentMeta(attachment: ChatAttachment): string {
  if (isChatAttachmentUploading(attachment)) return attachment.uploadStatusText || '正在上传...'
  const label = TYPE_LABELS[detectDocumentAttachmentType(attachment) || attachment.documentType || ''] ?? '文件'
  return [label, formatAttachmentSize(attachment.size)].filter(Boolean).join(' · ')
}

export const resolveChatAttachmentUploadLabel = ({ uploadStatusText, kind }: ChatAttachment): string =>
  uploadStatusText || (kind === 'document' ? '解析中...' : '上传中...')
