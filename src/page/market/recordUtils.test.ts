import { expect, it } from 'vitest'
import {
  formatDateDisplay,
  hasMatchingVersionId,
  mapAuditStatusToCreatorLabel,
  mapMarketShelfStatusLabel,
  normalizeAuditStatus,
  normalizeMarketVersionForUi,
  normalizePageNumber,
  resolveSubmissionValue,
  revisionSortValue,
  sortVersionsByCreateTimeDesc,
  splitTags,
  toFiniteNumberOrNull,
  unwrapMarketResult,
  unwrapSubmission,
} from './recordUtils.ts'

it('opens an answer, and tells its failure in the words of the market', () => {
  expect(unwrapMarketResult({ code: '200', data: 7 }, 'x')).toBe(7)
  const fail = (answer: object) => () => unwrapMarketResult(answer, '没有说明')
  expect(fail({ code: 500, msg: '价格不对', message: 'bad price' })).toThrow('价格不对')
  expect(fail({ code: 500, message: 'bad price' })).toThrow('bad price')
  expect(fail({})).toThrow('没有说明')
})

it.each([
  [normalizeAuditStatus(' 2 '), 2],
  [normalizeAuditStatus('x'), undefined],
  [mapAuditStatusToCreatorLabel('2 '), '审核不通过'],
  [mapAuditStatusToCreatorLabel('x'), '审核中'],
  [mapMarketShelfStatusLabel(0), '已下架'],
  [normalizeMarketVersionForUi(' 2.0.1 '), '2.0.1'],
  [normalizeMarketVersionForUi('v2.0.1'), '1.0.0'],
  [normalizeMarketVersionForUi('2.0'), '1.0.0'],
  [normalizePageNumber('2.7'), 2],
  [normalizePageNumber(-1, 3), 3],
  [splitTags(' a,, b '), ['a', 'b']],
  [splitTags([1, ' ']), ['1']],
  [toFiniteNumberOrNull(''), null],
  [toFiniteNumberOrNull('0'), 0],
  [revisionSortValue({ revisionId: '12' }), 12],
  [revisionSortValue({ id: 'x', createTime: 5 }), 5],
  [revisionSortValue({}), 0],
  [formatDateDisplay(253_402_271_999_999), '9999-12-31'],
  [formatDateDisplay('9223372036854775807'), '9223372036854775807'],
  [hasMatchingVersionId({ agentVersionId: 3 }, '3'), true],
  [hasMatchingVersionId({ versionId: 4, agentVersionId: 3 }, 3), false],
  [hasMatchingVersionId({}, 3), true],
])('reads a field as %j', (value, expected) => {
  expect(value).toEqual(expected)
})

it('takes what was submitted before what stood there, also when it was emptied', () => {
  expect(resolveSubmissionValue({ name: '' }, { agentName: '旧名' }, ['agentName', 'name'])).toBe('')
  expect(resolveSubmissionValue({ name: undefined }, { name: null }, ['agentName', 'name'])).toBeNull()
  expect(unwrapSubmission({ a: 1, snapshot: [], content: { a: 2 } }, ['snapshot', 'content'])).toMatchObject({ a: 2 })
  expect(unwrapSubmission([], ['snapshot'])).toBeUndefined()
})

it('sorts versions by time, and leaves those without one behind', () => {
  const versions = [
    { id: 1 },
    { id: 2, createTime: '2026-01-01T00:00:00Z' },
    { id: 3, createTime: 'x' },
    { id: 4, createTime: '2026-02-01T00:00:00Z' },
  ]
  expect(sortVersionsByCreateTimeDesc(versions).map(({ id }) => id)).toEqual([4, 2, 1, 3])
})
