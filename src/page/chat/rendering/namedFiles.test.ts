import { afterEach, expect, it, vi } from 'vitest'
import { findWorkspace } from './namedFiles.ts'

afterEach(() => vi.unstubAllGlobals())

it('finds the file of the colleague whose result is told, though another has one of that name', async () => {
  const colleagues = [
    { id: 'zhou', workspace: '/zhou' },
    { id: 'mei', workspace: '/mei' },
  ]
  vi.stubGlobal('launcher', {
    statLocalPath: async () => ({ exists: true }),
  })
  const find = (reporterId?: string) => findWorkspace('createContent/方案.md', '/main', colleagues, reporterId)
  expect([await find('mei'), await find('zhou'), await find()]).toEqual(['/mei', '/zhou', '/main'])
})
