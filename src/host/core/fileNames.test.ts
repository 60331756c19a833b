import { expect, it } from 'vitest'
import { cleanFileName, lastNameOf } from './fileNames.ts'
import { useMachine } from './machine.ts'

it.each([
  ['/a/b%3Fc.exe', 'b_c.exe'],
  ['/100%.exe', '100%.exe'],
  ['/a%2F..%2F..%2Fevil.exe', 'evil.exe'],
  ['/x/%2e%2e%2f..', 'file'],
  ['/', 'file'],
  ['/C%3A%5Cx%00.', 'C_x_'],
])('names the file of %s', (address, name) => {
  expect(cleanFileName(lastNameOf(new URL(address, 'https://x')), 'file')).toBe(name)
})

it('keeps names as long as every disk takes them, with their extension', () => {
  const name = cleanFileName(`${'长'.repeat(300)}.tar.gz`, 'file')
  expect(name).toMatch(/^长+\.gz$/)
  expect(Buffer.byteLength(name)).toBeLessThanOrEqual(200)
})

it('writes nothing to a device of Windows, where it would be gone', () => {
  const names = ['aux.md', 'Con', 'console.log']
  const clean = () => names.map((name) => cleanFileName(name, 'file'))
  expect(clean()).toEqual(names)
  const goBack = useMachine({ platform: 'win32' })
  expect(clean()).toEqual(['aux_.md', 'Con_', 'console.log'])
  goBack()
})
