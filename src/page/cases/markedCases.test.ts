import { expect, it } from 'vitest'
import { readCasePage } from './markedCases.ts'

const one = { id: 1 }
it.each([
  [{ records: [one], pageNum: '2', pageSize: 10, total: 25 }, { records: [one], pageNum: 2, pageSize: 10, total: 25, totalPages: 3, hasMore: true }],
  [{ records: [one, null], totalPages: 1 }, { records: [one], pageNum: 1, pageSize: 12, total: 1, totalPages: 1, hasMore: false }],
  [[one], { records: [], pageNum: 1, pageSize: 12, total: 0, totalPages: 0, hasMore: false }],
])('reads the page %j', (data, page) => expect(readCasePage(data, { pageNum: 1, pageSize: 12 })).toEqual(page))
