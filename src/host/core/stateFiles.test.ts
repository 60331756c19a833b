/*
 * Exercises the writing of state files, the account file, the tolerant JSON parser, failure
 * messages and path checks on real files in a fixture's home, made before each test and released
 * after it. Where Windows behaves differently, a test switches the machine with `useMachine` and
 * calls the function it returned to switch back. Failures are made by killing real processes or by
 * a mocked `renameSync`, so the code under test runs unchanged.
 */
import { spawn } from 'node:child_process'
import fs from 'node:fs'
import path from 'node:path'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { measureComputing } from '../../../test/computingTime.ts'
import { createHostFixture, type HostFixture } from '../../../test/hostFixture.ts'
import { clientPaths, preferQuelAgentHomePath } from './clientHome.ts'
import { messageOf } from './failures.ts'
import { readRuntimeAuthPayload, resolveRuntimeAuthToken, writeRuntimeAuthPayload } from './homeAuth.ts'
import { safeParseJson } from './looseJson.ts'
import { useMachine } from './machine.ts'
import { expandUserHomePath, isPathInsideOrEqual, isRealPathInside } from './paths.ts'
import { replaceStateFile, writeStateFile } from './stateFiles.ts'

let fixture: HostFixture
beforeEach(() => {
  fixture = createHostFixture()
})
afterEach(() => fixture.release())

it('never leaves a torn file, however its writer ends', async () => {
  const file = path.join(fixture.home, 'state.json')
  const texts = ['a', 'b'].map((letter) => JSON.stringify({ text: letter.repeat(400_000) }))
  writeStateFile(file, texts[0]!)
  // The child says 'go' before its first write and then swaps the two texts without end, so a kill
  // can fall into any step of a replacement.
  const script = `import { writeStateFile } from ${JSON.stringify(path.join(import.meta.dirname, 'stateFiles.ts'))}
    const texts = ['a', 'b'].map((letter) => JSON.stringify({ text: letter.repeat(400_000) }))
    process.send('go')
    for (let turn = 0; ; turn++) writeStateFile(${JSON.stringify(file)}, texts[turn % 2])`
  await Promise.all(
    Array.from({ length: 12 }, async (_, run) => {
      const writer = spawn(process.execPath, ['--input-type=module', '--eval', script], {
        stdio: ['ignore', 'ignore', 'inherit', 'ipc'],
      })
      await new Promise((resolve) => {
        writer.once('message', resolve)
      })
      // The waits run from 0 to 77 ms, so that the twelve kills hit different moments.
      await new Promise((resolve) => {
        setTimeout(resolve, run * 7)
      })
      // SIGKILL lets no `finally` run: a partial file may stay behind, but the target must hold
      // one whole text even while other writers go on.
      writer.kill('SIGKILL')
      await new Promise((resolve) => {
        writer.once('exit', resolve)
      })
      expect(texts).toContain(fs.readFileSync(file, 'utf8'))
    }),
  )
  expect(fs.statSync(file).mode & 0o777).toBe(0o600)
})

it('waits for a moment where Windows refuses to replace a file that a scanner holds, and leaves nothing beside it', () => {
  const file = path.join(fixture.home, 'state.json')
  // Taken before the spy is set; otherwise the mock would call itself.
  const { renameSync } = fs
  // The first `refusals` renames fail and later ones are real. The count is also the text written,
  // so the file tells which call got through last.
  const replaceWithRefusals = (refusals: number, isCurrent?: () => boolean) => {
    let left = refusals
    const rename = vi.spyOn(fs, 'renameSync').mockImplementation((from, to) => {
      if (left-- > 0) throw Object.assign(new Error('held'), { code: 'EPERM' })
      renameSync(from, to)
    })
    try {
      replaceStateFile(file, String(refusals), { isCurrent })
    } finally {
      rename.mockRestore()
    }
  }
  // Without Windows there is no second try: a single refusal comes out as it was thrown.
  expect(() => replaceWithRefusals(1)).toThrow('held')
  const goBack = useMachine({ platform: 'win32' })
  replaceWithRefusals(4)
  replaceWithRefusals(3, () => true) // The scanner holds the new text as soon as it lies there.
  // In use is not forbidden, and people know the file by its own name.
  let failure: unknown
  try {
    // Fifty refusals outlast the patience. The file keeps '3' from the call before, and the
    // message names state.json instead of the partial file.
    replaceWithRefusals(50)
  } catch (error) {
    failure = error
  }
  expect(messageOf(failure)).toBe(`文件正被其他程序占用，请关闭后重试：${file}`)
  goBack()
  expect(fs.readFileSync(file, 'utf8')).toBe('3')
  expect(fs.readdirSync(fixture.home)).toEqual(['state.json'])
})

it('keeps the fields of others in the account file, and a damaged file aside', () => {
  const file = clientPaths().QUELVAR_AUTH_PATH
  writeRuntimeAuthPayload({ TOKEN: 'old-token', recommendSkillsList: ['a'] })
  // Loosened on purpose: the next write must bring back 0o600, not take over the mode it finds.
  fs.chmodSync(file, 0o644)
  writeRuntimeAuthPayload({ TOKEN: 'new-token' })
  expect(readRuntimeAuthPayload()).toEqual({ TOKEN: 'new-token', recommendSkillsList: ['a'] })
  expect(fs.statSync(file).mode & 0o777).toBe(0o600)

  fs.writeFileSync(file, '{"TOKEN": "half')
  expect(resolveRuntimeAuthToken()).toBe('')
  writeRuntimeAuthPayload({ API_KEY: 'k' })
  // The outer object is cut off, but the one under "skills" is complete. Only API_KEY may come
  // back, so no inner piece passes for account fields.
  const cut = '{"TOKEN": "mine", "skills": {"installed": {"a": 1}}, "rest'
  fs.writeFileSync(file, cut)
  expect(writeRuntimeAuthPayload({ API_KEY: 'k' })).toEqual({ API_KEY: 'k' })
  // Two different damaged texts leave two copies. Their contents are sorted, so the names don't
  // matter.
  const copies = fs.readdirSync(path.dirname(file)).filter((name) => name.includes('damaged'))
  expect(copies.map((copy) => fs.readFileSync(path.join(path.dirname(file), copy), 'utf8')).sort()).toEqual([
    '{"TOKEN": "half',
    cut,
  ])
})

// Brackets inside strings don't count, and mismatched ones give the fallback. Where the outer
// object never closes, the complete inner one is taken: `{"b": [1]}`.
it.each([
  ['a warning first\n{"a": "}"} and more', { a: '}' }],
  ['[info] started\n[1, 2]', [1, 2]],
  ['{"a": [1}', 'fallback'],
  ['cut: {"a": {"b": [1]}, "c', { b: [1] }],
  ['"[" [ "{" } {"a": "["} ]', { a: '[' }],
  ['', 'fallback'],
])('finds the JSON in %j', (text, expected) => {
  expect(safeParseJson(text, 'fallback')).toEqual(expected)
})

// Trying again from every bracket to the end would take quadratic time with 300,000 repeats. Only
// '[]x]' holds a complete value, the empty list.
it.each(['[', '{"a":', '["[', '[x', '[]x]'])('is soon done with endless %s', (part) => {
  const text = part.repeat(300_000)
  expect(
    measureComputing(() => expect(safeParseJson(`x${text}`, 'fallback')).toEqual(part === '[]x]' ? [] : 'fallback')),
  ).toBeLessThan(3000)
})

it.each([
  [{ code: 'ENOSPC', syscall: 'write' }, '磁盘空间不足，无法写入，请清理磁盘后重试'],
  [{ code: 'EACCES', syscall: 'open', path: '/a/b' }, '当前账户没有访问权限：/a/b'],
  [{ code: 'EACCES' }, 'the original text'],
  [{ code: 'ENOENT', syscall: 'open', path: '/a/b' }, 'the original text'],
])('says %o in words where people can do something about it', (details, expected) => {
  expect(messageOf(Object.assign(new Error('the original text'), details))).toBe(expected)
})

it('Windows: says of a folder with an open document in it that it is in use', () => {
  const goBack = useMachine({ platform: 'win32' })
  const refused = (syscall: string) =>
    Object.assign(new Error('refused'), { code: 'EPERM', syscall, path: 'C:\\writer' })
  // The same EPERM reads differently by its call: a refused rename means in use, a refused open
  // means no permission.
  expect([messageOf(refused('rename')), messageOf(refused('open'))]).toEqual([
    '文件正被其他程序占用，请关闭后重试：C:\\writer',
    '当前账户没有访问权限：C:\\writer',
  ])
  goBack()
})

it('knows what lies inside a folder, by text and by what links lead to', () => {
  const { DIRIDUZU_HOME, LEGACY_DIRIDUZU_HOME } = clientPaths()
  const inside = path.join(DIRIDUZU_HOME, 'workspace')
  fs.mkdirSync(inside, { recursive: true })
  fs.symlinkSync(fixture.home, path.join(inside, 'out'))
  // A shared beginning is not enough, as `x` after the folder's name shows, while '..x' is an
  // ordinary name and doesn't lead upwards.
  expect(
    [inside, DIRIDUZU_HOME, `${DIRIDUZU_HOME}x`, path.join(DIRIDUZU_HOME, '..x'), ''].map((target) =>
      isPathInsideOrEqual(DIRIDUZU_HOME, target),
    ),
  ).toEqual([true, true, false, true, false])
  // 'new/file' doesn't exist yet and still counts as inside; 'out' is a link to the home above, so
  // neither it nor anything below it does.
  expect(['new/file', 'out/file', 'out'].map((name) => isRealPathInside(inside, path.join(inside, name)))).toEqual([
    true,
    false,
    false,
  ])
  // Blanks belong to a folder's name here; trimming them would lead to another folder.
  const blank = path.join(inside, ' a ')
  fs.mkdirSync(blank)
  expect(isRealPathInside(blank, path.join(blank, 'b'))).toBe(true)
  expect(['~', ' ~/a ', '~\\a', '~b', 'a/~'].map(expandUserHomePath)).toEqual([
    fixture.home,
    path.join(fixture.home, 'a'),
    path.join(fixture.home, 'a'),
    '~b',
    'a/~',
  ])
  expect(preferQuelAgentHomePath(path.join(LEGACY_DIRIDUZU_HOME, 'workspace'))).toBe(inside)
})
