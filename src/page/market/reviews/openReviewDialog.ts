import { attempt } from '../../look/act.ts'
import { openDialog } from '../../look/openDialog.ts'
import { appendAgentEvaluation, createAgentEvaluation, replyAgentEvaluation, updateAgentEvaluation, type ReviewForm } from '../evaluationApi.ts'
import type { Review } from '../evaluationRecords.ts'
import { refreshMarket } from '../followMarket.ts'
import type { ReviewMode } from './reviewForm.ts'

export interface ReviewRequest { marketAgentId: string; mode: ReviewMode; /** The one that is changed, added to or answered. */ review?: Review | undefined }

async function send({ marketAgentId, mode, review }: ReviewRequest, form: ReviewForm): Promise<string> {
  switch (mode) {
    case 'followUp': await appendAgentEvaluation(review?.id, form.content); return '追评已提交'
    case 'reply': await replyAgentEvaluation(review?.id, form.content); return '回复已提交'
    case 'edit': await updateAgentEvaluation(review?.id, form); return '评价已更新'
    default: await createAgentEvaluation({ agentId: marketAgentId, ...form }); return '评价已提交'
  }
}

/** Lets the user review an agent, or say something to a review that is there. Screens that follow the market (`followMarket`) then show it. */
export function openReviewDialog(request: ReviewRequest): void {
  const { mode, review } = request
  void openDialog(() => import('./AgentReviewDialog.vue'), {
    mode, review,
    async send(form: ReviewForm) {
      const isSent = await attempt('提交评价失败', () => send(request, form))
      // Also after a failure: the service may have it, and only its answer was lost.
      void refreshMarket()
      return isSent
    },
  })
}
