/** What a creator is about to publish. Every opening of the form has a record of its own, which nothing else writes. */
import { markRaw, reactive } from 'vue'
import type { AgentRecord } from '#bridge/agents.ts'
import { readText } from '#shared/values.ts'
import { resolveAgentName, resolveAgentPicture } from '../../agents/agentFace.ts'
import { BESPOKE_CATEGORY } from '../../market/agentMarketApi.ts'
import { resolveFileNameFromUrl, type MarketAttachment } from '../../market/marketAttachments.ts'
import { isPublishedEntryOf } from '../../market/publishedAgents.ts'
import type { PublishedAgent } from '../../market/publishedEntries.ts'
import { POINTS_PRICE } from '../../market/recordUtils.ts'
import { resolveExternalBrowserUrl } from '../../text/externalLink.ts'
import { normalizeRichTextHtml } from '../../text/richText.ts'
import { normalizePriceByType, resolveNormalizedPriceType, type PriceType } from './price.ts'

export const PUBLISH_AGENT_NAME_MAX_LENGTH = 10
/** What is made for one requirement belongs to no shelf. */
export const BESPOKE_ID = String(BESPOKE_CATEGORY.id)

export interface PublishForm {
  logoUrl: string
  name: string
  intro: string
  /** Rich text. */
  description: string
  releaseNotes: string
  tags: string[]
  /** As typed. */
  price: string
  priceType: PriceType
  visibility: 'PUBLIC' | 'SPECIFIC_REQUIREMENT'
  relatedDemandId: string
  conversationLink: string
  attachments: MarketAttachment[]
  coverImage: string
  videoName: string
  videoUrl: string
  categoryId: string
}

export type Upload = 'logo' | 'cover' | 'video' | 'descriptionImage' | 'attachment'

/** What was written for one agent. */
interface Sheet {
  form: PublishForm
  /** The form as it was filled, in JSON. */
  filled: string
  mediaTab: 'cover' | 'video'
  uploads: Record<Upload, boolean>
}

export interface PublishDraft extends Sheet {
  /** What is in the market already and gets a new version. */
  readonly target?: PublishedAgent['updateTarget']
  readonly allowsCash: boolean
  step: 1 | 2
  /** The agent of this machine that is packed. */
  agentId: string
  /** The agent that the form was filled for. */
  filledFor: string
  /** What was written for others before this one was chosen. */
  readonly others: Map<string, Sheet>
  isSubmitting: boolean
  /** Why the last submission did not get through. */
  failure: string
  /** The form is on the screen. Taking it off ends nothing that runs. */
  isShown: boolean
  /** Ends what is still going up for a form that nobody will send. */
  readonly end: AbortController
}

/** Anew each time: its lists are written to. */
const emptyForm = (): PublishForm => ({
  logoUrl: '', name: '', intro: '', description: '', releaseNotes: '', tags: [], price: '', priceType: POINTS_PRICE, visibility: 'PUBLIC', relatedDemandId: '',
  conversationLink: '', attachments: [], coverImage: '', videoName: '', videoUrl: '', categoryId: '',
})

function emptySheet(): Sheet {
  const form = emptyForm()
  return { form, filled: JSON.stringify(form), mediaTab: 'cover', uploads: { logo: false, cover: false, video: false, descriptionImage: false, attachment: false } }
}

export interface DraftRequest { agents: readonly AgentRecord[]; allowsCash: boolean; agentId?: string; entry?: PublishedAgent }

export function createPublishDraft({ agents, allowsCash, agentId = '', entry }: DraftRequest): PublishDraft {
  return reactive({
    ...(entry && { target: entry.updateTarget }),
    ...emptySheet(), allowsCash, step: 1, agentId: resolveInitialSelectedAgentId({ agents, agentId, ...(entry && { entry }) }), filledFor: '', others: new Map(),
    isSubmitting: false, failure: '', isShown: true, end: markRaw(new AbortController()),
  })
}

/** A new version is made from the agent that was published. When that is not on this machine, nobody chooses another one by accident. */
export function resolveInitialSelectedAgentId({ agents, agentId = '', entry }: Omit<DraftRequest, 'allowsCash'>): string {
  if (entry) return agents.find(({ id }) => isPublishedEntryOf(id, entry))?.id ?? ''
  return (agents.find(({ id }) => id.trim() === agentId.trim()) ?? agents[0])?.id ?? ''
}

/** A picture that only this machine can open is none to buyers, and its path tells who is at home here. */
const publicPicture = (address: string): string => (/^https?:\/\//i.test(address) ? resolveExternalBrowserUrl(address) : '')

/** The form is the agent's that was chosen. What was written for it is there again, also after a look at another one. */
export function fillDraft(draft: PublishDraft, agent: AgentRecord): void {
  const { filledFor, form, filled, mediaTab, uploads } = draft
  if (filledFor === agent.id) return
  if (filledFor) draft.others.set(filledFor, { form, filled, mediaTab, uploads })
  Object.assign(draft, draft.others.get(agent.id) ?? beginSheet(draft, agent), { filledFor: agent.id, failure: '' })
}

function beginSheet({ target, allowsCash }: PublishDraft, agent: AgentRecord): Sheet {
  const sheet = emptySheet()
  const logoUrl = publicPicture(resolveAgentPicture(agent))
  Object.assign(sheet.form, target ? readTarget(target, allowsCash) : { name: resolveAgentName(agent) })
  sheet.form.logoUrl ||= logoUrl
  if (target?.demoVideoUrl && !target.coverImage) sheet.mediaTab = 'video'
  return { ...sheet, filled: JSON.stringify(sheet.form) }
}

/** What the market shows today. */
function readTarget(target: PublishedAgent['updateTarget'], allowsCash: boolean): PublishForm {
  const priceType = resolveNormalizedPriceType(target.priceType, allowsCash)
  // 99 yuan are not 99 points.
  const isSameUnit = priceType === resolveNormalizedPriceType(target.priceType, true)
  const form: PublishForm = {
    logoUrl: publicPicture(target.icon), name: target.name, intro: target.summary, description: normalizeRichTextHtml(target.description), releaseNotes: target.releaseNotes,
    tags: [...target.tags], priceType, price: isSameUnit ? normalizePriceByType(String(target.price), priceType, { keepTrailingDot: false }) : '',
    visibility: target.visibility, relatedDemandId: readText(target.relatedDemandId), conversationLink: target.conversationLink, attachments: [...target.attachments],
    coverImage: target.coverImage, videoUrl: target.demoVideoUrl, videoName: resolveFileNameFromUrl(target.demoVideoUrl), categoryId: readText(target.categoryId),
  }
  chooseVisibility(form, form.visibility, form.relatedDemandId)
  return form
}

/** Something would have to be written, chosen or uploaded once more. */
export const hasWork = (draft: PublishDraft): boolean =>
  [draft, ...draft.others.values()].some(({ form, filled, uploads }) => JSON.stringify(form) !== filled || Object.values(uploads).includes(true))

export const isBespoke = ({ visibility }: PublishForm): boolean => visibility === 'SPECIFIC_REQUIREMENT'

/** Whoever ordered the agent has paid for it with their requirement. */
export function chooseVisibility(form: PublishForm, visibility: PublishForm['visibility'], relatedDemandId = ''): void {
  if (visibility === 'SPECIFIC_REQUIREMENT') Object.assign(form, { visibility, relatedDemandId, price: '0', priceType: POINTS_PRICE, categoryId: BESPOKE_ID })
  else {
    const wasBespoke = form.categoryId === BESPOKE_ID
    Object.assign(form, { visibility, relatedDemandId: '', ...(wasBespoke && { categoryId: '', price: '' }) })
  }
}
