/** The form as the agent market gets it, and what is still wrong with it. */
import type { Lack } from '../../look/lack.ts'
import type { AgentMarketEntry } from '../../market/publishApi.ts'
import { CASH_PRICE } from '../../market/recordUtils.ts'
import { normalizePublicHttpsUrl } from '../../service/ossUpload.ts'
import { extractPlainTextFromRichText, normalizeRichTextHtml } from '../../text/richText.ts'
import { isBespoke, PUBLISH_AGENT_NAME_MAX_LENGTH, type PublishDraft, type PublishForm } from './draft.ts'
import { resolvePricePayload } from './price.ts'
import { PUBLISH_ATTACHMENT_MAX_COUNT } from './uploads.ts'

/** It is optional, and others open it. */
function refuseLink(link: string): string {
  const url = URL.parse(link)
  return !link || /^https?:$/.test(url?.protocol ?? '') ? '' : url ? '对话链接必须是 http 或 https 地址' : '请输入有效的对话链接'
}

/** A picture says something, too. */
const hasMeaningfulRichTextContent = (html: string): boolean => extractPlainTextFromRichText(html).trim() !== '' || /<img\s[^>]*src=/i.test(html)

type Draft = Pick<PublishDraft, 'form' | 'mediaTab' | 'target'>

/** The first thing that the creator has to mend. */
export function findPublishLack({ form, mediaTab, target }: Draft): Lack<keyof PublishForm> | undefined {
  const name = form.name.trim()
  const { text, price, priceType } = resolvePricePayload(form.price, form.priceType)
  const rules: [isBroken: boolean, field: keyof PublishForm, text: string][] = [
    [!name, 'name', '请填写智能体名称'],
    [name.length > PUBLISH_AGENT_NAME_MAX_LENGTH, 'name', `智能体名称不能超过 ${PUBLISH_AGENT_NAME_MAX_LENGTH} 个字符`],
    [!form.intro.trim(), 'intro', '请填写一句话介绍'],
    [!hasMeaningfulRichTextContent(normalizeRichTextHtml(form.description)), 'description', '请填写详细描述'],
    [!isBespoke(form) && !text, 'price', '请填写售价'],
    [!isBespoke(form) && price <= 0, 'price', `${priceType === CASH_PRICE ? '人民币' : '积分'}售价必须大于 0`],
    [mediaTab === 'cover' && !form.coverImage.trim(), 'coverImage', '请上传封面图，或切换到「演示视频」上传视频'],
    [mediaTab === 'video' && !form.videoUrl.trim(), 'videoUrl', '请上传演示视频，或切换到「封面图」上传图片'],
    [isBespoke(form) && !form.relatedDemandId, 'relatedDemandId', '请选择要关联的需求'],
    [target !== undefined && !form.releaseNotes.trim(), 'releaseNotes', '请填写更新内容'],
    [!form.categoryId, 'categoryId', '请选择分类'],
    [refuseLink(form.conversationLink.trim()) !== '', 'conversationLink', refuseLink(form.conversationLink.trim())],
  ]
  const broken = rules.find(([isBroken]) => isBroken)
  return broken && { field: broken[1], text: broken[2] }
}

/** Everything but the package. */
export function buildMarketEntry(draft: Draft, publisherName: string): Omit<AgentMarketEntry, 'packageUrl'> {
  const lack = findPublishLack(draft)
  if (lack) throw new Error(lack.text)
  const { form, mediaTab } = draft
  const { text: _, ...price } = resolvePricePayload(form.price, form.priceType)
  return {
    agentName: form.name.trim(), icon: form.logoUrl.trim(), publisherName: publisherName.trim(), summary: form.intro.trim(), description: normalizeRichTextHtml(form.description), tags: form.tags.join(','),
    coverImage: mediaTab === 'cover' ? form.coverImage.trim() : '', demoVideoUrl: mediaTab === 'video' ? form.videoUrl.trim() : '', ...price,
    visibility: form.visibility, relatedDemandId: form.relatedDemandId, conversationLink: form.conversationLink.trim(),
    attachments: form.attachments.slice(0, PUBLISH_ATTACHMENT_MAX_COUNT).map(({ name, url, fileType, size }) => ({
      name: name.trim(), url: normalizePublicHttpsUrl(url), ...(fileType && { fileType }), ...(size > 0 && { size }),
    })),
    categoryId: form.categoryId,
  }
}
