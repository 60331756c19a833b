import fs from 'node:fs'
import path from 'node:path'
import { afterEach, beforeEach, expect, it } from 'vitest'
import { createHostFixture, type HostFixture } from '../../../test/hostFixture.ts'
import { runInstall } from './installTransaction.ts'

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

it('after a failure everything is where it was, and every step back is taken', async () => {
  await expect(replaceOld(true)).rejects.toThrow('no')
  expect(contentOf('old')).toBe('before')
  expect(fs.readdirSync(place)).toEqual(['old'])

  const undone: string[] = []
  await expect(runInstall((steps) => {
    steps.onFailure(() => { undone.push('first') })
    steps.onFailure(() => { throw new Error('cannot undo') })
    steps.onFailure(() => { undone.push('last') })
    throw new Error('the reason')
  })).rejects.toThrow('the reason')
  expect(undone).toEqual(['last', 'first'])
})
