import fs from 'node:fs'
import path from 'node:path'
import { afterEach, beforeEach, expect, it } from 'vitest'
import type { DesktopShell } from '#shell/index.ts'
import { createHostFixture, type HostFixture } from '../../../test/hostFixture.ts'
import { machine } from './machine.ts'
import { deriveApiBaseUrlFallback, resolveApiAddress, resolveRemoteApiBaseUrl } from './makerService.ts'
import { useShell } from './shellAccess.ts'

let fixture: HostFixture
beforeEach(() => {
  fixture = createHostFixture()
})
afterEach(() => fixture.release())
const write = (name: string, text: string) => fs.writeFileSync(path.join(machine().workDir, name), text)

it('finds the address of the service: given, in the environment, in its files, beside the model provider', () => {
  const provider = deriveApiBaseUrlFallback()
  expect(new URL(provider).origin).toBe(provider)

  write('.env.production', 'VITE_API_BASE_URL=\nOTHER=https://other.example\n')
  expect(deriveApiBaseUrlFallback()).toBe(provider)
  write('.env', ' VITE_API_BASE_URL = "https://file.example/api/" \nVITE_API_BASE_URL=https://second.example\n')
  expect(deriveApiBaseUrlFallback()).toBe('https://file.example/api')
  // A released client may be started in any folder, and another project's service must not get the login token.
  useShell({ app: { isPackaged: true } } as DesktopShell)
  expect(deriveApiBaseUrlFallback()).toBe(provider)

  machine().env.VITE_API_BASE_URL = 'https://run.example/'
  expect(deriveApiBaseUrlFallback()).toBe('https://run.example')
  expect(resolveRemoteApiBaseUrl(' https://given.example// ')).toBe('https://given.example')
  expect(['/a', 'a'].map((reference) => resolveApiAddress('https://x.example/base', reference).href)).toEqual([
    'https://x.example/a',
    'https://x.example/base/a',
  ])
})
