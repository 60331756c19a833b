import { flushPromises, mount } from '@vue/test-utils'
import { createPinia } from 'pinia'
import { afterEach, describe, expect, it, vi } from 'vitest'
import CertificationView from './certification/CertificationView.vue'
import { checkRealname } from './certification/identity.ts'
import CreatorCenterView from './CreatorCenterView.vue'
import { fetchCreatorCashRewardPage, fetchCreatorOnboardingStatus } from './creatorApi.ts'
import { normalizeCashRewardRows, readIncomeStats } from './earnings.ts'
import { applyPayrollAuth, buildCreatorAccessState, normalizeCreatorBoolean, normalizeCreatorOnboardingRecord, readPayrollAuth } from './onboarding.ts'

const { request } = vi.hoisted(() => ({ request: { get: vi.fn(), post: vi.fn() } }))
vi.mock('../service/request.ts', () => ({ request }))
afterEach(() => { vi.resetAllMocks() })

it('an older service is asked under its shorter address, a lost line is not', async () => {
  request.get.mockRejectedValueOnce(new Error('Not Found')).mockResolvedValueOnce({ code: '200' })
  expect(await fetchCreatorOnboardingStatus()).toBeNull()
  expect(request.get.mock.calls.map(([path]) => path)).toEqual(['/creator/onboarding/status', '/creator/onboarding'])
  request.get.mockRejectedValueOnce(new Error('网络连接失败'))
  await expect(fetchCreatorOnboardingStatus()).rejects.toThrow('网络连接失败')
})

it.each([
  [{ pageNum: '3' }, { list: [{ id: 1 }, 'x'] }, { pageNum: 3, pageSize: 10 }, { records: [{ id: 1 }], total: 1, pageNum: 3 }],
  [{ pageNum: 2.7, pageSize: -5 }, undefined, { pageNum: 2, pageSize: 10 }, { records: [], total: 0, pageNum: 2, pageSize: 10 }],
  [{ pageNum: 'abc' }, { records: [], total: 12, pageNum: 4 }, { pageNum: 1, pageSize: 10 }, { total: 12, pageNum: 4 }],
])('the page %j of cash rewards', async (asked, data, sent, read) => {
  request.post.mockResolvedValue({ code: 200, data })
  expect(await fetchCreatorCashRewardPage(asked)).toMatchObject(read)
  expect(request.post.mock.calls[0]![1]).toEqual(sent)
})

it('is certified once, also by somebody who leaves the form while it is being sent, and finds it as it was', async () => {
  request.get.mockResolvedValue({ code: 200, data: { currentStep: 1 } })
  request.post.mockReturnValue(new Promise(() => {}))
  const screen = mount(CreatorCenterView, { global: { plugins: [createPinia()], stubs: { CreatorDashboard: true, CertificationView: true } } })
  await flushPromises()
  for (const written of ['', '1101']) {
    screen.findComponent({ name: 'CreatorDashboard' }).vm.$emit('requestCertification')
    await flushPromises()
    const form = screen.findComponent(CertificationView)
    expect(form.props('form').idNo).toBe(written)
    form.props('form').idNo = '1101'
    form.vm.$emit('submit', { realName: '周屿', idNo: '1', phone: '1' })
    await flushPromises()
    expect([form.props('submitting'), request.post.mock.calls.length]).toEqual([true, 1])
    form.vm.$emit('back')
    await flushPromises()
  }
})

describe('what the service says of a creator', () => {
  it.each([
    [{ realnameVerified: 'yes' }, 0],
    [{ auditStatus: '1' }, 0],
    [{ realnameVerified: null, auditStatus: 1 }, 1],
    [{ realnameVerified: true, currentStep: 1 }, 1],
    [{ realnameVerified: false, currentStep: '0' }, 0],
    [{ realnameVerified: false, currentStep: null }, 1],
    [{ realnameVerified: true, currentStep: '' }, 0],
    [{ realnameVerified: false, currentStep: 5 }, 1],
  ])('%j is step %i', (answer, step) => { expect(normalizeCreatorOnboardingRecord(answer)?.currentStep).toBe(step) })

  it('nothing but a record is one', () => {
    expect([null, undefined, [], 'x'].map(normalizeCreatorOnboardingRecord)).toEqual([null, null, null, null])
    expect(buildCreatorAccessState(null, ' 13800138000 ')).toEqual({ currentStep: 1, prefillRealName: '', prefillIdNo: '', prefillPhone: '13800138000' })
    expect(readPayrollAuth(null)).toMatchObject({ authStatus: -1, authorized: false, statusHint: '' })
  })

  it('payout news replace what was known, the name stays', () => {
    const before = normalizeCreatorOnboardingRecord({ realnameVerified: true, realName: '周屿', payrollAuthStatus: '3', payrollRejectReason: ' 姓名不一致 ' })!
    expect(readPayrollAuth(before)).toMatchObject({ authStatus: 3, authorized: false, rejectReason: '姓名不一致' })
    const after = applyPayrollAuth(before, { authStatus: '2' })
    expect(readPayrollAuth(after)).toEqual({ authStatus: 2, authorized: true, withdrawClickable: false, qrcodeUrl: '', rejectReason: '', statusHint: '' })
    expect(after).toMatchObject({ currentStep: 0, realName: '周屿' })
  })

  it.each([[2, true, false], [' Y ', false, true], ['maybe', true, true], [null, true, true], ['none', true, false]])('the word %j, else %s, is %s', (value, fallback, read) => {
    expect(normalizeCreatorBoolean(value, fallback)).toBe(read)
  })
})

describe('earnings', () => {
  it.each([
    [{ totalIncome: 120.5, settledIncome: 100 }, ['120.5', '100']],
    [{ settledIncome: 100.1, withdrawableCash: '20.2' }, ['120.3', '20.2']],
    [{ settledIncome: 100 }, ['100', '100']],
    [{ totalIncome: '暂无', cumulativeIncome: 0 }, ['0', '0']],
    [[], ['0', '0']],
  ])('%j is %j in all and to be had', (record, figures) => {
    const { quelSettled, quelWithdrawable } = readIncomeStats(record)
    expect([quelSettled, quelWithdrawable]).toEqual(figures)
  })

  it('rows of rewards', () => {
    const rows = normalizeCashRewardRows([{ orderId: 'A1', creatorShare: 12, status: 2 }, { creatorShare: -5, statusDesc: '已冲正', status: 4 }, { amount: 1234.5678 }, 'x'], 3)
    expect(rows.map(({ id, orderId, amount, isLoss, status }) => [id, orderId, amount, isLoss, status.label, status.tone])).toEqual([
      ['A1', 'A1', '+12', false, '已分账确权', 'success'], ['cash-reward-3-1', '', '−5', true, '已冲正', 'info'], ['cash-reward-3-2', '', '+1,234.568', false, '未知', 'info'],
    ])
  })
})

it.each([
  [{}, 'isAccepted', '请先阅读并同意创作者入驻条款'],
  [{ realName: ' 周 ', idNo: '1' }, 'realName', '请输入正确的姓名'],
  [{ idNo: '110105194912310021', phone: '1' }, 'idNo', '请输入正确的身份证号'],
  [{ idNo: '11010519491231002' }, 'idNo', '请输入正确的身份证号'],
  [{ phone: '12800138000' }, 'phone', '请输入正确的手机号'],
])('with %j a creator hears at %s: %s', (wrong, field, text) => {
  const form = { realName: ' 周屿 ', idNo: ' 11010519491231002x ', phone: '13800138000' }
  expect(checkRealname({ ...form, ...wrong, isAccepted: false })).toEqual({ field, text })
  expect(checkRealname({ ...form, isAccepted: true })).toEqual({ realName: '周屿', idNo: '11010519491231002X', phone: '13800138000' })
})
