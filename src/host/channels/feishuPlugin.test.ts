/*
 * Checks how the Feishu plugin is fitted to the installed gateway: SDK imports rewritten in source
 * text, a plugin copy edited on disk, and an older copy retired once the gateway brings its own.
 * Each test works on real files and configuration in a fresh client fixture. Most steps run twice,
 * because the code under test is called repeatedly and must report no change the second time.
 */
import fs from 'node:fs'
import path from 'node:path'
import { pathToFileURL } from 'node:url'
import { afterEach, beforeEach, expect, it } from 'vitest'
import { createGatewayClientFixture } from '../../../test/gatewayClientFixture.ts'
import { clientPaths } from '../core/clientHome.ts'
import { useMachine } from '../core/machine.ts'
import { resolveDiriDuzuPackageRoot } from '../runtime/gatewayModules.ts'
import { normalizeManagedFeishuPluginCompatibility, pointToInstalledSdk } from './feishuCompat.ts'
import { migrateBundledFeishuPluginConfigIfNeeded } from './feishuPlugin.ts'

let client: ReturnType<typeof createGatewayClientFixture>
beforeEach(() => {
  // The fixed time, 1 June 2026 09:05 UTC (months count from 0), becomes the stamp 20260601090500
  // in the folder name expected below.
  client = createGatewayClientFixture({ now: () => Date.UTC(2026, 5, 1, 9, 5) })
})
afterEach(() => client.end())

const sdkFile = (name: string) => path.join(resolveDiriDuzuPackageRoot(), 'dist', 'plugin-sdk', name)

it('points a plugin to the SDK of the gateway that is installed, whatever named it before', () => {
  const url = pathToFileURL(sdkFile('feishu.js')).href
  // Imports get a file URL, while require gets a plain path, since it does not accept URLs. The
  // last pair holds names that must stay as they are.
  for (const [code, pointed] of [
    ["import { a } from 'diriduzu/plugin-sdk/feishu'", `import { a } from '${url}'`],
    ['await import( "/old/diriduzu/dist/plugin-sdk/index.js/feishu.js")', `await import( "${url}")`],
    ["export * from 'file:///C:/x/dist/plugin-sdk/feishu.js'", `export * from '${url}'`],
    ["require('../../dist/plugin-sdk/feishu')", `require('${sdkFile('feishu.js')}')`],
    [
      "import 'diriduzu/plugin-sdk/nothing'; import 'diriduzu/plugin-sdk'",
      "import 'diriduzu/plugin-sdk/nothing'; import 'diriduzu/plugin-sdk'",
    ],
  ] as const) {
    expect(pointToInstalledSdk(code)).toBe(pointed)
    expect(pointToInstalledSdk(pointed)).toBe(pointed)
  }
})

it("edits a copy of the plugin, never what it depends on nor the gateway's own", () => {
  const copy = path.join(client.home, 'copy')
  const code = "import 'diriduzu/plugin-sdk/feishu'"
  // All three files hold the same import, so any difference afterwards comes from where the file
  // lies or what kind it is.
  for (const name of ['index.mjs', 'notes.md', 'node_modules/x/index.js']) {
    fs.mkdirSync(path.dirname(path.join(copy, name)), { recursive: true })
    fs.writeFileSync(path.join(copy, name), code)
  }
  fs.writeFileSync(path.join(copy, 'diriduzu.plugin.json'), '{"id":"feishu","skills":["a"]}')
  // Array elements are evaluated in order: the first call edits the copy, the second finds nothing
  // left to do.
  expect([normalizeManagedFeishuPluginCompatibility(copy), normalizeManagedFeishuPluginCompatibility(copy)]).toEqual([
    true,
    false,
  ])
  expect(
    ['index.mjs', 'notes.md', 'node_modules/x/index.js'].map(
      (name) => fs.readFileSync(path.join(copy, name), 'utf8') === code,
    ),
  ).toEqual([false, true, true])
  expect(
    normalizeManagedFeishuPluginCompatibility(path.join(resolveDiriDuzuPackageRoot(), 'extensions', 'feishu')),
  ).toBe(false)
  // The copy was already settled, yet on Windows it changes once more: the manifest loses its
  // skills.
  useMachine({ platform: 'win32' })
  expect(normalizeManagedFeishuPluginCompatibility(copy)).toBe(true)
  expect(JSON.parse(fs.readFileSync(path.join(copy, 'diriduzu.plugin.json'), 'utf8'))).toEqual({ id: 'feishu' })
})

it('a gateway with a Feishu plugin of its own loads no older copy', () => {
  const { DIRIDUZU_EXTENSIONS_DIR } = clientPaths()
  const old = path.join(DIRIDUZU_EXTENSIONS_DIR, 'feishu')
  const config = {
    plugins: {
      installs: { feishu: { installPath: '/elsewhere/feishu' } },
      load: { paths: [old, '/elsewhere/feishu', '/mine'] },
    },
  }
  client.writeConfig(config)
  // The first quarantine name is taken beforehand, which forces the stamped one.
  for (const name of ['feishu', 'feishu.disabled-by-quelvar'])
    fs.mkdirSync(path.join(DIRIDUZU_EXTENSIONS_DIR, name), { recursive: true })
  expect([migrateBundledFeishuPluginConfigIfNeeded(), migrateBundledFeishuPluginConfigIfNeeded()]).toEqual([
    true,
    false,
  ])
  expect(fs.readdirSync(DIRIDUZU_EXTENSIONS_DIR)).toEqual([
    'feishu.disabled-by-quelvar',
    'feishu.disabled-by-quelvar-20260601090500',
  ])
  // The old folder and the recorded install path both leave the load paths, so '/mine' moves up to
  // first place.
  const { plugins } = client.readConfig()
  expect([plugins.installs, plugins.load.paths[0]]).toEqual([undefined, '/mine'])

  // Without a bundled plugin the old copy is the one that serves, so neither folder nor
  // configuration may change.
  fs.rmSync(path.join(resolveDiriDuzuPackageRoot(), 'extensions'), { recursive: true })
  fs.mkdirSync(old)
  client.writeConfig(config)
  expect([migrateBundledFeishuPluginConfigIfNeeded(), fs.existsSync(old), client.readConfig()]).toEqual([
    false,
    true,
    config,
  ])
})
