import { useRouter } from 'vue-router'
import { useApplicationWorkspaceStore } from '../apps/workspaceStore.ts'
import { resolveOfficialNoticeRedirect } from '../im/noticeRedirect.ts'
import type { NoticeRedirect, OfficialNoticeActions } from '../im/noticeRedirect.ts'
import { describeFailure, toast } from '../look/toast.ts'
import { openExternalUrl, resolveWebAddress } from '../text/externalLink.ts'

/** Answers false when its parameters lead nowhere. */
type Acts = {
  [Target in NoticeRedirect['target']]?: (
    redirect: Extract<NoticeRedirect, { target: Target }>,
  ) => boolean | Promise<boolean>
}

/**
 * What the details button of an official notice does. `details` opens what a market shows, and puts it away again when a notice
 * leads elsewhere; everything else that is open stays. A target without a screen is said to be one.
 */
export function useOfficialNoticeActions({
  close,
  ...details
}: Pick<Acts, 'agentDetail' | 'caseDetail'> & { close?(): void } = {}): OfficialNoticeActions {
  const router = useRouter()
  const applications = useApplicationWorkspaceStore()
  /** False for an address of which this build has no screen. */
  async function go(place: { name: string } | string): Promise<boolean> {
    if (router.resolve(place).name === 'Elsewhere') return false
    close?.()
    // Its own screen may lie under the application that is open.
    applications.minimize()
    await router.push(place)
    return true
  }
  const acts: Acts = {
    ...details,
    creatorCenter: router.hasRoute('CreatorCenter') ? () => go({ name: 'CreatorCenter' }) : undefined,
    route: ({ path }) => path.startsWith('/') && go(path),
    async external({ url }) {
      if (!resolveWebAddress(url)) return false
      await openExternalUrl(url, '打开通知详情失败，请稍后重试')
      return true
    },
  }

  const openRedirect: OfficialNoticeActions['openRedirect'] = async (redirect, { notify = true } = {}) => {
    const { target } = redirect
    const act = acts[target] as ((redirect: NoticeRedirect) => boolean | Promise<boolean>) | undefined
    if (!act) {
      if (notify) toast.warning('暂不支持该通知的详情操作')
      return { handled: false, target, reason: 'unsupported-target' }
    }
    try {
      if (await act(redirect)) return { handled: true, target }
      if (notify) toast.warning('通知跳转参数不完整，暂时无法查看详情')
      return { handled: false, target, reason: 'invalid-params' }
    } catch (error) {
      console.warn('[OfficialNotice] 执行通知动作失败', target, error)
      if (notify) toast.error(describeFailure(error, '打开通知详情失败，请稍后重试'))
      return { handled: false, target, reason: 'action-failed', error }
    }
  }
  return {
    openRedirect,
    async openNotice(notice, options) {
      const redirect = resolveOfficialNoticeRedirect(notice)
      if (redirect) return openRedirect(redirect, options)
      if (options?.notify !== false) toast.warning('通知跳转参数不完整，暂时无法查看详情')
      return { handled: false, target: '', reason: 'missing-redirect' }
    },
  }
}
