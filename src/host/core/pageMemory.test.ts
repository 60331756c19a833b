import fs from 'node:fs'
import path from 'node:path'
import { expect, it } from 'vitest'
import type { DesktopShell } from '#shell/index.ts'
import { createHostFixture } from '../../../test/hostFixture.ts'
import { keepPageMemory, keepPageText, loadPageMemory, loadPageText } from './pageMemory.ts'
import { useShell } from './shellAccess.ts'

it("keeps texts by name in a file of the user's own, and nothing else that a page may send", () => {
  const host = createHostFixture()
  useShell({ app: { paths: { data: host.home } } } as unknown as DesktopShell)
  expect(loadPageMemory()).toEqual({})
  keepPageMemory({ name: 'turns', text: '{"a":1}' })
  keepPageMemory({ name: '__proto__', text: 'x' })
  keepPageMemory({ name: 'replies', text: 'y' })
  keepPageMemory({ name: 'replies', text: '' })
  for (const wrong of [null, {}, { name: 'a' }, { name: '', text: 'b' }, { name: 'a', text: 'b'.repeat(6_000_000) }])
    expect(() => keepPageMemory(wrong)).toThrow()
  expect(Object.entries(loadPageMemory())).toContainEqual(['turns', '{"a":1}'])
  expect(loadPageMemory()).not.toHaveProperty('replies')
  expect(fs.statSync(path.join(host.home, 'page-memory.json')).mode & 0o777).toBe(0o600)
  // Unreadable is not empty: nothing is written over it.
  const file = path.join(host.home, 'page-memory.json')
  fs.rmSync(file)
  fs.mkdirSync(file)
  expect(() => loadPageMemory()).toThrow()
  expect(() => keepPageMemory({ name: 'turns', text: 'z' })).toThrow()
  host.release()
})

it('keeps long texts as long as the memory names them', () => {
  const host = createHostFixture()
  useShell({ app: { paths: { data: host.home } } } as unknown as DesktopShell)
  keepPageText({ name: 'contract-1', text: '合同\r\n'.repeat(3) })
  keepPageText({ name: 'contract-2', text: 'b' })
  keepPageMemory({ name: 'drafts', text: '{"textFile":"contract-1"}' })
  // It cannot be removed, as a file that a virus scanner holds.
  const held = path.join(host.home, 'page-texts', 'contract-3.txt')
  fs.mkdirSync(held)
  expect(loadPageMemory()).toHaveProperty('drafts')
  fs.rmdirSync(held)
  expect(loadPageText('contract-1')).toBe('合同\r\n'.repeat(3))
  expect(() => loadPageText('contract-2')).toThrow()
  // A power cut left half of the memory: the page still knows what it names.
  fs.writeFileSync(path.join(host.home, 'page-memory.json'), '{"drafts":"{')
  expect(loadPageMemory()).toEqual({})
  expect(loadPageText('contract-1')).toBe('合同\r\n'.repeat(3))
  keepPageText({ name: 'contract-1', text: '' })
  expect(fs.readdirSync(path.join(host.home, 'page-texts'))).toEqual([])
  for (const name of ['../page-memory', '', null]) expect(() => keepPageText({ name, text: 'x' })).toThrow()
  host.release()
})
