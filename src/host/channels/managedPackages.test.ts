/*
 * Checks the copying of seeded packages and the repair of the manifest on real files in a
 * fixture's home. The copy tests write a small seed tree, copy it into the managed folder and look
 * at which files lie there and whether the package counts as ready. `useMachine` switches the
 * platform, so the Windows way of copying is tested on other systems too.
 */
import fs from 'node:fs'
import path from 'node:path'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { createHostFixture, type HostFixture } from '../../../test/hostFixture.ts'
import { clientPaths } from '../core/clientHome.ts'
import { useMachine } from '../core/machine.ts'
import { normalizeDiriDuzuManagedNpmManifest } from './managedManifest.ts'
import {
  copyNodeModulesContentsIntoManagedNpm,
  hashFileIfExists,
  isSeededManagedPackageReady,
  listManagedPackageRuntimeEntries,
} from './managedPackages.ts'

let fixture: HostFixture
beforeEach(() => {
  fixture = createHostFixture()
})
afterEach(() => fixture.release())

/**
 * The path helpers are functions because the fixture exists only once `beforeEach` has run.
 */
const seed = () => path.join(fixture.home, 'seed')
const inSeed = (name: string) => path.join(seed(), 'node_modules', name)
/**
 * Without a name this is the managed `node_modules` folder itself.
 */
const managed = (name = '') => path.join(clientPaths().DIRIDUZU_NPM_MODULES_DIR, name)
function write(file: string, content: unknown) {
  fs.mkdirSync(path.dirname(file), { recursive: true })
  fs.writeFileSync(file, typeof content === 'string' ? content : JSON.stringify(content))
}
/**
 * Lists files alone: folders and links do not show up, so an empty folder left behind would go
 * unnoticed.
 */
const listManaged = () =>
  fs
    .readdirSync(managed(), { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map((entry) => path.relative(managed(), path.join(entry.parentPath, entry.name)))
    .sort()

function writeSeed() {
  // Of these four entries `./index.js` alone stays within the package. The others lead out by
  // `../`, by a leading slash and by a drive letter, and must not be listed as runtime entries.
  write(inSeed('@diriduzu/feishu/package.json'), {
    version: '2026.6.1',
    diriduzu: { runtimeExtensions: ['./index.js', '../../outside.js', '/etc/x', 'C:\\x'] },
  })
  write(inSeed('@diriduzu/feishu/diriduzu.plugin.json'), '{"id":"feishu"}')
  write(inSeed('@diriduzu/feishu/index.js'), 'new')
  write(inSeed('@diriduzu/feishu/README.md'), 'read me')
  write(inSeed('line/package.json'), { version: '1.0.0' })
  write(inSeed('line/index.js'), 'line')
  write(inSeed('line/README.md'), 'read me')
  // Neither the command folder nor the link below is a package, which is why the first copy counts
  // two.
  write(inSeed('.bin/tool'), 'x')
  fs.symlinkSync(fixture.home, inSeed('linked'))
}

it('copies whole packages and leaves alone what is there unchanged', async () => {
  writeSeed()
  write(managed('@diriduzu/feishu/old.js'), 'old')
  write(managed('.package-lock.json'), '{}')
  // The folder is replaced as a whole, so `old.js` goes with it; the lock file falls to the
  // cleanup after the copying.
  expect(await copyNodeModulesContentsIntoManagedNpm(seed())).toBe(2)
  expect(listManaged()).toEqual([
    '@diriduzu/feishu/README.md',
    '@diriduzu/feishu/diriduzu.plugin.json',
    '@diriduzu/feishu/index.js',
    '@diriduzu/feishu/package.json',
    'line/README.md',
    'line/index.js',
    'line/package.json',
  ])
  expect(await copyNodeModulesContentsIntoManagedNpm(seed())).toBe(0)
  // Without a file that its manifest declares the package is not ready, though the version still
  // fits. The next copy brings it back and counts one, as `line` is skipped.
  fs.rmSync(managed('@diriduzu/feishu/index.js'))
  expect(isSeededManagedPackageReady('@diriduzu/feishu', '2026.6.1')).toBe(false)
  expect(await copyNodeModulesContentsIntoManagedNpm(seed(), { skipPackageNames: new Set(['line']) })).toBe(1)
  expect(listManagedPackageRuntimeEntries(managed('@diriduzu/feishu'))).toEqual(['index.js'])
})

it('a copy that was cut off leaves the old package, and nothing beside it', async () => {
  writeSeed()
  // This is the state after a cut between the two renames: the old package lies under its other
  // name, the target is missing, and a half copy lies beside it.
  fs.cpSync(inSeed('line'), managed('.line.replaced'), { recursive: true })
  write(managed('.line.copying/half'), 'x')
  // Zero, because the old folder is first moved back to its place and then found whole.
  expect(await copyNodeModulesContentsIntoManagedNpm(seed(), { skipPackageNames: new Set(['@diriduzu/feishu']) })).toBe(
    0,
  )
  expect(listManaged()).toEqual(['line/README.md', 'line/index.js', 'line/package.json'])
})

it('on Windows goes file by file, takes only what runs of a dependency, and lets the Feishu manifest differ', async () => {
  writeSeed()
  useMachine({ platform: 'win32' })
  // Files are written over one by one here, so a file that the seed does not have survives. The
  // README of `line` stays behind, as it is neither script nor JSON.
  write(managed('line/kept.js'), 'kept')
  await copyNodeModulesContentsIntoManagedNpm(seed())
  expect(listManaged().filter((file) => file.startsWith('line'))).toEqual([
    'line/index.js',
    'line/kept.js',
    'line/package.json',
  ])
  // A bundled messaging plugin is copied in full, even on Windows.
  expect(listManaged()).toContain('@diriduzu/feishu/README.md')
  const hashes = { manifestHash: hashFileIfExists(inSeed('@diriduzu/feishu/diriduzu.plugin.json')) }
  // The manifest no longer fits its hash, while version and runtime entry still do. So the
  // platform alone decides between the two answers below.
  write(managed('@diriduzu/feishu/diriduzu.plugin.json'), '{"id":"feishu","skills":[]}')
  expect(isSeededManagedPackageReady('@diriduzu/feishu', '2026.6.1', hashes)).toBe(true)
  useMachine({ platform: 'linux' })
  expect(isSeededManagedPackageReady('@diriduzu/feishu', '2026.6.1', hashes)).toBe(false)
})

it('on Windows a new version that was copied only in part does not count as there', async () => {
  writeSeed()
  useMachine({ platform: 'win32' })
  await copyNodeModulesContentsIntoManagedNpm(seed())
  write(inSeed('@diriduzu/feishu/package.json'), {
    version: '2026.7.1',
    diriduzu: { runtimeExtensions: ['./index.js'] },
  })
  write(inSeed('@diriduzu/feishu/lib/part.js'), 'new')
  const { writeFile } = fs.promises
  // Fails at one new file and writes the others, like a process that ends midway. `package.json`
  // is written last, so the folder still names `2026.6.1` and is not taken for `2026.7.1`.
  const writing = vi.spyOn(fs.promises, 'writeFile').mockImplementation(async (file, content) => {
    if (String(file).endsWith('part.js')) throw new Error('killed')
    await writeFile(file, content)
  })
  await expect(copyNodeModulesContentsIntoManagedNpm(seed())).rejects.toThrow('killed')
  writing.mockRestore()
  expect(isSeededManagedPackageReady('@diriduzu/feishu', '2026.7.1')).toBe(false)
})

it('puts the manifest right once, and takes lock files away each time', () => {
  const root = path.dirname(managed())
  // One entry for each rule: `diriduzu` falls by its name, `local` and `gone` by their specs, and
  // `plugin` by the exclusion, which also stops the extra version `2`. Of the overrides `a` takes
  // the fallback, `b` the version of `kept`, `c` finds nothing and goes, and `d` stays.
  // `devDependencies` loses its one entry and with it the whole section.
  write(path.join(root, 'package.json'), {
    name: 'mine',
    workspaces: ['a'],
    dependencies: { diriduzu: '1', local: 'workspace:*', gone: 'file: ', plugin: '1', kept: '^2' },
    devDependencies: { undefined: '1' },
    overrides: { a: '$axios', b: '$kept', c: '$nobody', d: '4' },
    diriduzu: { managedOverrides: ['a', 'c'] },
  })
  const normalize = () =>
    normalizeDiriDuzuManagedNpmManifest({ line: '1.0.0', plugin: '2' }, { excludeDependencies: ['plugin'] })
  expect(normalize()).toMatchObject({ changed: true, npmRoot: root })
  expect(JSON.parse(fs.readFileSync(path.join(root, 'package.json'), 'utf8'))).toEqual({
    name: 'mine',
    private: true,
    dependencies: { kept: '^2', line: '1.0.0' },
    overrides: { a: '1.16.0', b: '^2', d: '4' },
    diriduzu: { managedOverrides: ['a'] },
  })
  write(path.join(root, 'yarn.lock'), '')
  // The array is evaluated from left to right, so the folder is read after the second run has
  // removed `yarn.lock`.
  expect([normalize().changed, fs.readdirSync(root)]).toEqual([false, ['package.json']])
})
