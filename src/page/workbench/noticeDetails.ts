import { openCaseDetail } from '../cases/openCase.ts'
import { openAgentDetail } from '../market/openAgentDetail.ts'
import type { useOfficialNoticeActions } from './noticeActions.ts'

/** What official notices show of the market. A notice that leads elsewhere puts away what the one before has opened, and nothing else. */
export function createNoticeDetails(): NonNullable<Parameters<typeof useOfficialNoticeActions>[0]> {
  let opened = new AbortController()
  function close(): void {
    opened.abort()
    opened = new AbortController()
  }
  return {
    close,
    agentDetail({ agentId }) {
      close()
      openAgentDetail({ id: agentId }, opened.signal)
      return true
    },
    caseDetail({ caseId }) {
      close()
      openCaseDetail({ id: caseId }, { signal: opened.signal })
      return true
    },
  }
}
