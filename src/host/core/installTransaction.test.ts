import fs from 'node:fs'
import net from 'node:net'
import path from 'node:path'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { createHostFixture, type HostFixture } from '../../../test/hostFixture.ts'
import { clientPaths } from './clientHome.ts'
import { finishBrokenInstalls, runInstall } from './installTransaction.ts'
import { removeLeftovers } from './leftovers.ts'
import { machine, useMachine } from './machine.ts'

let fixture: HostFixture
let place: string
beforeEach(() => {
  fixture = createHostFixture()
  place = path.join(fixture.home, 'skills')
  fs.mkdirSync(path.join(place, 'old'), { recursive: true })
  fs.writeFileSync(path.join(place, 'old', 'file'), 'before')
})
afterEach(() => fixture.release())

const contentOf = (name: string) => fs.readFileSync(path.join(place, name, 'file'), 'utf8')

async function replaceOld(fail: boolean): Promise<void> {
  const target = path.join(place, 'old')
  await runInstall(async (steps) => {
    const fresh = steps.prepareBeside(target)
    fs.writeFileSync(path.join(fresh, 'file'), 'after')
    steps.createFolder(path.join(place, 'made'))
    await steps.putInPlace(fresh, target)
    expect(contentOf('old')).toBe('after')
    if (fail) throw new Error('no')
  })
}

it('puts the new folder in place and leaves nothing else behind', async () => {
  await replaceOld(false)
  expect(contentOf('old')).toBe('after')
  expect(fs.readdirSync(place).sort()).toEqual(['made', 'old'])
})

it('waits where Windows refuses to move a folder that a scanner looks at', async () => {
  const goBack = useMachine({ platform: 'win32' })
  const { renameSync } = fs
  let refusals = 2
  const rename = vi.spyOn(fs, 'renameSync').mockImplementation((from, to) => {
    if (refusals-- > 0) throw Object.assign(new Error('held'), { code: 'EBUSY' })
    renameSync(from, to)
  })
  await replaceOld(false).finally(() => {
    rename.mockRestore()
    goBack()
  })
  expect(contentOf('old')).toBe('after')
})

it('tidies up after clients that were killed, and leaves alone what is theirs or under way', async () => {
  const home = clientPaths().DIRIDUZU_HOME
  const aside = '.weather.old-0123456789ab'
  for (const name of [
    'quelvar.json.part-1-0a1b2c3d',
    'workspaces/a/skills/s/env.json.part-1-0a1b2c3d',
    `skills/${aside}/file`,
    'skills/.mail.new-0123456789ab/file',
    'skills/.news.gone-0123456789ab/file',
    'skills/news/file',
    'diriduzu.json.damaged-2026',
    `workspaces/a/mine.part-${process.pid}-0a1b2c3d`,
  ]) {
    fs.mkdirSync(path.dirname(path.join(home, name)), { recursive: true })
    fs.writeFileSync(path.join(home, name), '')
  }
  const shares = ['brimlet-share-0a1b2c3d4e5f6071.html', 'brimlet-share-1a1b2c3d4e5f6071.html'].map((name) =>
    path.join(machine().tmpDir, name),
  )
  for (const share of shares) fs.writeFileSync(share, '')
  fs.utimesSync(shares[0]!, 0, 0)
  await removeLeftovers(path.join(home, 'data'))
  expect(shares.map((share) => fs.existsSync(share))).toEqual([false, true])
  const left = fs.readdirSync(home, { recursive: true, withFileTypes: true }).filter((entry) => entry.isFile())
  expect(left.map((entry) => path.relative(home, path.join(entry.parentPath, entry.name))).sort()).toEqual([
    'diriduzu.json.damaged-2026',
    'skills/news/file',
    'skills/weather/file',
    `workspaces/a/mine.part-${process.pid}-0a1b2c3d`,
  ])
})

it('is not held up by a leftover that cannot be removed yet', async () => {
  const held = path.join(place, '.mail.gone-0123456789ab')
  fs.mkdirSync(held)
  fs.renameSync(path.join(place, 'old'), path.join(place, '.old.old-0123456789ab'))
  const { rm } = fs.promises
  const removal = vi.spyOn(fs.promises, 'rm').mockImplementation(async (target, options) => {
    if (target === held) throw Object.assign(new Error('held'), { code: 'EBUSY' })
    await rm(target, options)
  })
  await finishBrokenInstalls(place).finally(() => removal.mockRestore())
  expect(contentOf('old')).toBe('before')
  await finishBrokenInstalls(place)
  expect(fs.readdirSync(place)).toEqual(['old'])
})

it.skipIf(process.platform === 'win32')(
  'takes away what a dead browser left, and nothing of one that has run for days',
  async () => {
    const [alive, dead] = ['alive', 'dead'].map((name) =>
      path.join(machine().tmpDir, `org.chromium.Chromium.${name}`),
    ) as [string, string]
    for (const folder of [alive, dead]) fs.mkdirSync(folder)
    const browser = net.createServer((socket) => socket.destroy())
    await new Promise<void>((resolve) => {
      browser.listen(path.join(alive, 'SingletonSocket'), resolve)
    })
    for (const folder of [alive, dead]) fs.utimesSync(folder, 0, 0)
    await removeLeftovers(path.join(fixture.home, 'data')).finally(() => browser.close())
    expect([alive, dead].map((folder) => fs.existsSync(folder))).toEqual([true, false])
  },
)

it('after a failure everything is where it was, and every step back is taken', async () => {
  await expect(replaceOld(true)).rejects.toThrow('no')
  expect(contentOf('old')).toBe('before')
  expect(fs.readdirSync(place)).toEqual(['old'])

  await expect(
    runInstall((steps) => {
      steps.createFolder(path.join(place, 'old'))
      throw new Error('not made by this install')
    }),
  ).rejects.toThrow('not made by this install')
  expect(contentOf('old')).toBe('before')

  const undone: string[] = []
  await expect(
    runInstall((steps) => {
      steps.onFailure(() => {
        undone.push('first')
      })
      steps.onFailure(() => {
        throw new Error('cannot undo')
      })
      steps.onFailure(() => {
        undone.push('last')
      })
      throw new Error('the reason')
    }),
  ).rejects.toThrow('the reason')
  expect(undone).toEqual(['last', 'first'])
})
