import { expect, it } from 'vitest'
import { resolveOfficialNoticeRedirect } from './noticeRedirect.ts'

it.each([
  [
    { noticeType: 2, redirectPage: '5', redirectParams: { target: '/dashboard/billing' } },
    { target: 'route', path: '/dashboard/billing' },
  ],
  [{ redirect_params: '{"target":"caseDetail","case_id":" 42 "}' }, { target: 'caseDetail', caseId: '42' }],
  [
    { redirectParams: '{"target":"agentDetail","agentId":1923456789012345678}' },
    { target: 'agentDetail', agentId: '1923456789012345678' },
  ],
  [{ noticeType: 2, redirectPage: '5', redirectParams: { target: 'agentDetail' } }, undefined],
  [{ noticeType: 1, redirectPage: '/x', redirectParams: '[]' }, { target: 'creatorCenter' }],
  [
    { noticeType: 2, redirectPage: 'https://a.example' },
    { target: 'agentDetail', agentId: 'https://a.example' },
  ],
  [
    { noticeType: 10, agentMarketId: 7 },
    { target: 'agentDetail', agentId: '7' },
  ],
  [
    { noticeType: 11, redirectPage: '/market/case?caseId=7' },
    { target: 'caseDetail', caseId: '7' },
  ],
  [
    { notice_type: 11, redirectPage: 'k7x9' },
    { target: 'caseDetail', caseId: 'k7x9' },
  ],
  [{ noticeType: 12, redirectPage: '/cases/list' }, undefined],
  [
    { noticeType: 6, redirectPage: '/dashboard/skills' },
    { target: 'route', path: '/dashboard/skills' },
  ],
  [
    { noticeType: 6, redirectPage: 'HTTPS://a.example' },
    { target: 'external', url: 'HTTPS://a.example' },
  ],
  [{}, undefined],
  [null, undefined],
])('%j leads to %j', (notice, redirect) => {
  expect(resolveOfficialNoticeRedirect(notice)).toEqual(redirect)
})
