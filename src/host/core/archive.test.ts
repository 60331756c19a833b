import { randomBytes } from 'node:crypto'
import fs from 'node:fs'
import path from 'node:path'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import yazl from 'yazl'
import { createHostFixture, type HostFixture } from '../../../test/hostFixture.ts'
import { createZip, extractZip, readZipText } from './archive.ts'
import { useMachine } from './machine.ts'

let fixture: HostFixture
beforeEach(() => {
  fixture = createHostFixture()
})
afterEach(() => fixture.release())

it('unpacks what it packed and nothing outside the folder', async () => {
  const source = path.join(fixture.home, 'source')
  fs.mkdirSync(path.join(source, '空'), { recursive: true })
  fs.writeFileSync(path.join(source, '说明.md'), 'text')
  fs.writeFileSync(path.join(source, 'secret'), 'x')
  const zip = path.join(fixture.home, 'a.zip')
  await createZip(source, zip, (name) => name !== 'secret')
  const target = path.join(fixture.home, 'target')
  await extractZip(zip, target)
  expect(fs.readdirSync(target).sort()).toEqual(['空', '说明.md'].sort())

  const evil = new yazl.ZipFile()
  evil.addBuffer(Buffer.from('x'), 'aa/evil')
  evil.end()
  const parts: Buffer[] = []
  for await (const part of evil.outputStream) parts.push(part as Buffer)
  fs.writeFileSync(zip, Buffer.from(Buffer.concat(parts).toString('latin1').replaceAll('aa/evil', '../evil'), 'latin1'))
  await expect(extractZip(zip, target)).rejects.toThrow()
  expect(fs.existsSync(path.join(fixture.home, 'evil'))).toBe(false)
})

/** As another system packs them: names are bytes, and nothing tells of which kind. */
async function packNamed(...names: string[]): Promise<string> {
  const packed = new yazl.ZipFile()
  for (const [index, name] of names.entries())
    packed.addBuffer(Buffer.from(name), `${index}`.padEnd(Buffer.from(name, 'latin1').length, 'x'))
  packed.end()
  const parts: Buffer[] = []
  for await (const part of packed.outputStream) parts.push(part as Buffer)
  const bytes = names.reduce(
    (all, name, index) => all.replaceAll(`${index}`.padEnd(name.length, 'x'), name),
    Buffer.concat(parts).toString('latin1'),
  )
  const zip = path.join(fixture.home, 'named.zip')
  fs.writeFileSync(zip, Buffer.from(bytes, 'latin1'))
  return zip
}

it('reads the names that a Chinese Windows writes, and gives Windows none that it refuses', async () => {
  const gbk = Buffer.from('bdc5b1be', 'hex').toString('latin1') // 脚本
  const zip = await packNamed(`scripts/${gbk}.py`, Buffer.from('scripts/说明.md').toString('latin1'), 'notes: one?.md')
  const target = path.join(fixture.home, 'target')
  expect(await extractZip(zip, target)).toEqual(['scripts/脚本.py', 'scripts/说明.md', 'notes: one?.md'])
  const goBack = useMachine({ platform: 'win32' })
  expect(await extractZip(zip, target)).toContain('notes_ one_.md')
  // Official papers have such names, and differ only at their end.
  const papers = ['一', '二'].map((part) => `${'关于印发管理办法的通知'.repeat(6)}附件${part}.md`)
  const packed = await packNamed(...papers.map((name) => Buffer.from(name).toString('latin1')))
  expect(await extractZip(packed, target)).toEqual(papers)
  goBack()
})

it.each([
  ['small and packed', 1000, '.txt'],
  ['small and stored', 1000, '.png'],
  ['streamed and packed', 400_000, '.txt'],
  ['streamed and stored', 400_000, '.png'],
])('refuses an archive with one wrong byte in a file that is %s', async (_case, size, ending) => {
  const source = path.join(fixture.home, 'source')
  fs.mkdirSync(source)
  fs.writeFileSync(path.join(source, `file${ending}`), randomBytes(size))
  const zip = path.join(fixture.home, 'a.zip')
  await createZip(source, zip)
  const target = path.join(fixture.home, 'target')
  await extractZip(zip, target)
  const bytes = fs.readFileSync(zip)
  bytes[size >> 1]! ^= 1
  fs.writeFileSync(zip, bytes)
  await expect(extractZip(zip, target)).rejects.toThrow(`压缩包已损坏：file${ending}`)
})

it('unpacks no more than its limit and the disk allow, and reads no endless text', async () => {
  const source = path.join(fixture.home, 'source')
  fs.mkdirSync(source)
  fs.writeFileSync(path.join(source, 'manifest.json'), Buffer.alloc(3 * 2 ** 20))
  const zip = path.join(fixture.home, 'a.zip')
  await createZip(source, zip)
  const target = path.join(fixture.home, 'target')
  await expect(readZipText(zip, 'manifest.json')).rejects.toThrow('manifest.json 超过 1MB')
  await expect(extractZip(zip, target, { maxBytes: 2 ** 21 })).rejects.toThrow('解压后超过 2MB')
  const statfs = vi
    .spyOn(fs.promises, 'statfs')
    .mockResolvedValue({ blocks: 1000, bavail: 10, bsize: 2 ** 20 } as fs.StatsFs)
  await expect(extractZip(zip, target)).rejects.toThrow('磁盘空间不足：解压需要 203MB，目前可用 10MB')
  statfs.mockRestore()
  expect(fs.existsSync(target)).toBe(false)
})
