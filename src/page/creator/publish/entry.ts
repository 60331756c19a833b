/** The form as the agent market gets it, and what is still wrong with it. */
import type { AgentMarketEntry } from '../../market/publishApi.ts'
import { CASH_PRICE } from '../../market/recordUtils.ts'
import { normalizePublicHttpsUrl } from '../../service/ossUpload.ts'
import { extractPlainTextFromRichText, normalizeRichTextHtml } from '../../text/richText.ts'
import { isBespoke, PUBLISH_AGENT_NAME_MAX_LENGTH, type PublishDraft } from './draft.ts'
import { resolvePricePayload } from './price.ts'
import { PUBLISH_ATTACHMENT_MAX_COUNT } from './uploads.ts'

/** It is optional, and others open it. */
function validateConversationLink(text: string): string {
  const link = text.trim()
  if (!link) return ''
  const url = URL.parse(link)
  if (!url) throw new Error('请输入有效的对话链接')
  if (!/^https?:$/.test(url.protocol)) throw new Error('对话链接必须是 http 或 https 地址')
  return link
}

/** A picture says something, too. */
const hasMeaningfulRichTextContent = (html: string): boolean => extractPlainTextFromRichText(html).trim() !== '' || /<img\s[^>]*src=/i.test(html)

/** Everything but the package. Fails with the first thing that is wrong, in the order of the form. */
export function buildMarketEntry({ form, mediaTab, target }: PublishDraft, publisherName: string): Omit<AgentMarketEntry, 'packageUrl'> {
  const [agentName, summary, description] = [form.name.trim(), form.intro.trim(), normalizeRichTextHtml(form.description)]
  const { text, ...price } = resolvePricePayload(form.price, form.priceType)
  const coverImage = mediaTab === 'cover' ? form.coverImage.trim() : ''
  const demoVideoUrl = mediaTab === 'video' ? form.videoUrl.trim() : ''
  const rules: [isBroken: boolean, text: string][] = [
    [!agentName, '请填写智能体名称'],
    [agentName.length > PUBLISH_AGENT_NAME_MAX_LENGTH, `智能体名称不能超过 ${PUBLISH_AGENT_NAME_MAX_LENGTH} 个字符`],
    [!summary, '请填写一句话介绍'],
    [!hasMeaningfulRichTextContent(description), '请填写详细描述'],
    [!isBespoke(form) && !text, '请填写售价'],
    [!isBespoke(form) && price.price <= 0, `${price.priceType === CASH_PRICE ? '人民币' : '积分'}售价必须大于 0`],
    [mediaTab === 'cover' && !coverImage, '请上传封面图，或切换到「演示视频」上传视频'],
    [mediaTab === 'video' && !demoVideoUrl, '请上传演示视频，或切换到「封面图」上传图片'],
    [isBespoke(form) && !form.relatedDemandId, '请选择要关联的需求'],
    [target !== undefined && !form.releaseNotes.trim(), '请填写更新内容'],
    [!form.categoryId, '请选择分类'],
  ]
  const broken = rules.find(([isBroken]) => isBroken)
  if (broken) throw new Error(broken[1])
  return {
    agentName, icon: form.logoUrl.trim(), publisherName: publisherName.trim(), summary, description, tags: form.tags.join(','), coverImage, demoVideoUrl, ...price,
    visibility: form.visibility, relatedDemandId: form.relatedDemandId, conversationLink: validateConversationLink(form.conversationLink),
    attachments: form.attachments.slice(0, PUBLISH_ATTACHMENT_MAX_COUNT).map(({ name, url, fileType, size }) => ({
      name: name.trim(), url: normalizePublicHttpsUrl(url), ...(fileType && { fileType }), ...(size > 0 && { size }),
    })),
    categoryId: form.categoryId,
  }
}
