import { readRecord } from '#shared/values.ts'
import { attempt } from '../../look/act.ts'
import { openDialog } from '../../look/openDialog.ts'
import { fetchAgentMarketDetail } from '../agentMarketApi.ts'
import {
  appendAgentEvaluation,
  createAgentEvaluation,
  findAgentEvaluation,
  replyAgentEvaluation,
  updateAgentEvaluation,
  type ReviewForm,
} from '../evaluationApi.ts'
import type { Review } from '../evaluationRecords.ts'
import { refreshMarket } from '../followMarket.ts'
import { expectArrived } from '../../service/lostAnswer.ts'
import type { ReviewMode } from './reviewForm.ts'

export interface ReviewRequest {
  marketAgentId: string
  mode: ReviewMode
  /** The one that is changed, added to or answered. */ review?: Review | undefined
}

const SENT: Record<ReviewMode, string> = {
  followUp: '追评已提交',
  reply: '回复已提交',
  edit: '评价已更新',
  review: '评价已提交',
}
function send({ marketAgentId, mode, review }: ReviewRequest, form: ReviewForm): Promise<unknown> {
  if (mode === 'followUp') return appendAgentEvaluation(review?.id, form.content)
  if (mode === 'reply') return replyAgentEvaluation(review?.id, form.content)
  return mode === 'edit'
    ? updateAgentEvaluation(review?.id, form)
    : createAgentEvaluation({ agentId: marketAgentId, ...form })
}

/** Each of these can be said once: when that is no longer so, the service has it. */
async function hasArrived({ marketAgentId, mode, review }: ReviewRequest): Promise<boolean> {
  if (mode === 'review') return readRecord(await fetchAgentMarketDetail(marketAgentId)).canEvaluate === false
  const now = review && (await findAgentEvaluation(marketAgentId, review.id))
  return mode === 'followUp' ? Boolean(now?.followUp) : mode === 'reply' && Boolean(now?.creatorReply)
}

/** Lets the user review an agent, or say something to a review that is there. Screens that follow the market (`followMarket`) then show it. */
export function openReviewDialog(request: ReviewRequest): void {
  const { mode, review } = request
  void openDialog(() => import('./AgentReviewDialog.vue'), {
    mode,
    review,
    async send(form: ReviewForm) {
      const isSent = await attempt('提交评价失败', async () => {
        await send(request, form).catch((error: unknown) => expectArrived(error, () => hasArrived(request), '用户评价'))
        return SENT[mode]
      })
      // Also after a failure, which may come from what is no longer true.
      void refreshMarket()
      return isSent
    },
  })
}
