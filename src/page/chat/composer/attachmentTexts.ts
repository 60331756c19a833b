import { detectDocumentAttachmentType, formatAttachmentSize } from '#shared/chat/fileTypes.ts'
import type { ChatAttachment } from '#shared/chat/record.ts'
import { units } from '../../text/amounts.ts'
import { isChatAttachmentUploading } from '../attachments/attachmentRecord.ts'

const TYPE_LABELS: Readonly<Record<string, string>> = {
  word: 'DOCX',
  excel: 'Excel',
  pdf: 'PDF',
  doc: 'DOC',
  ppt: 'PPT',
  pptx: 'PPTX',
  md: 'Markdown',
  txt: 'TXT',
  html: 'HTML',
  csv: 'CSV',
}

/** The line under a document's name. */
export function resolveChatAttachmentMeta(attachment: ChatAttachment): string {
  if (isChatAttachmentUploading(attachment)) return attachment.uploadStatusText || '正在上传...'
  const label = TYPE_LABELS[detectDocumentAttachmentType(attachment) || attachment.documentType || ''] ?? '文件'
  return [label, formatAttachmentSize(attachment.size)].filter(Boolean).join(' · ')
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

export const resolveChatAttachmentUploadLabel = ({ uploadStatusText, kind }: ChatAttachment): string =>
  uploadStatusText || (kind === 'document' ? '解析中...' : '上传中...')
