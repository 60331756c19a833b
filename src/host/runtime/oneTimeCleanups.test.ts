import fs from 'node:fs'
import path from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { createHostFixture, type HostFixture } from '../../../test/hostFixture.ts'
import { loadDiriDuzuRuntimeConfig } from '../config/runtimeConfig.ts'
import { clientPaths } from '../core/clientHome.ts'
import {
  cleanupDiriDuzuChannelStateForUpgradeOnce,
  cleanupLegacyDiriDuzuAgentsOnce,
  dropResetChannels,
} from './oneTimeCleanups.ts'
import {
  cleanupBundledMessagingLegacyPluginInstallRegistry,
  resolveManagedNpmPackageDir,
} from './pluginInstallRegistry.ts'
import { readBrimletSetupState } from './setupState.ts'

let host: HostFixture
let home: string
beforeEach(() => {
  host = createHostFixture()
  home = clientPaths().DIRIDUZU_HOME
})
afterEach(() => host.release())

const write = (name: string, content: unknown = '') => {
  const file = path.join(home, name)
  fs.mkdirSync(path.dirname(file), { recursive: true })
  fs.writeFileSync(file, typeof content === 'string' ? content : JSON.stringify(content))
}
const listAll = () =>
  fs
    .readdirSync(home, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map((entry) => path.relative(home, path.join(entry.parentPath, entry.name)))
    .sort()

test('the messaging channels are reset once for each gateway version, and nothing else is touched', () => {
  write('diriduzu.json', {
    channels: { feishu: {}, telegram: { on: true } },
    bindings: [{ match: { channel: ' Feishu ' } }, { match: { channel: 'telegram' } }],
  })
  for (const name of [
    'feishu/state',
    'credentials/my-Lark-bot.json',
    'credentials/github.json',
    'npm/node_modules/@diriduzu/feishu/index.js',
    'extensions/weixin-old/a',
    'extensions/notes/a',
    '.brimlet/feishu-auto-bind/a',
  ])
    write(name)
  write('plugins/installs.json', {
    installRecords: { a: { installPath: 'C:\\x\\extensions\\feishu-2\\' }, notes: {} },
    plugins: [{ pluginId: 'wechat' }, { pluginId: 'notes' }],
  })
  const reset = cleanupDiriDuzuChannelStateForUpgradeOnce({ log: false })
  expect(reset).toMatchObject({ skipped: false, version: '2026.6.1', errors: [] })
  expect(reset.removedPaths.map((place) => path.relative(home, place))).toEqual([
    'feishu',
    '.brimlet/feishu-auto-bind',
    'credentials/my-Lark-bot.json',
    'plugins/installs.json',
    'npm/node_modules/@diriduzu/feishu',
    'extensions/weixin-old',
  ])
  expect(listAll()).toEqual([
    '.brimlet/setup-state.json',
    'credentials/github.json',
    'diriduzu.json',
    'extensions/notes/a',
    'plugins/installs.json',
  ])
  expect(loadDiriDuzuRuntimeConfig()).toMatchObject({
    channels: { telegram: { on: true } },
    bindings: [{ match: { channel: 'telegram' } }],
  })
  expect(JSON.parse(fs.readFileSync(clientPaths().DIRIDUZU_PLUGIN_INSTALLS_PATH, 'utf8'))).toEqual({
    installRecords: { notes: {} },
    plugins: [{ pluginId: 'notes' }],
  })

  write('feishu/state')
  expect(cleanupDiriDuzuChannelStateForUpgradeOnce()).toMatchObject({ skipped: true, removedPaths: [] })
  expect(listAll()).toContain('feishu/state')
})

test.each<[string, () => void]>([
  [
    'cannot be read',
    () => {
      fs.mkdirSync(path.join(home, '.brimlet', 'setup-state.json'), { recursive: true })
    },
  ],
  ['is damaged', () => write('.brimlet/setup-state.json', '{"diriDuzuChannel')],
])('nothing is deleted while the file with the marks %s', (_case, spoil) => {
  spoil()
  for (const name of ['feishu/state', 'agents/a/agent/models.json']) write(name)
  for (let start = 0; start < 2; start++) {
    expect(cleanupDiriDuzuChannelStateForUpgradeOnce()).toMatchObject({ skipped: true })
    expect(cleanupLegacyDiriDuzuAgentsOnce()).toMatchObject({ skipped: true })
  }
  expect(listAll().filter((name) => !name.startsWith('.brimlet'))).toEqual([
    'agents/a/agent/models.json',
    'feishu/state',
  ])
})

test('sections of the configuration that held only reset channels go, and only a removal counts as a change', () => {
  const clean = (config: Record<string, unknown>) => ({ changed: dropResetChannels(config), config })
  expect(
    clean({
      channels: { lark: {} },
      plugins: {
        allow: ['feishu'],
        entries: { 'feishu-backup': {} },
        installs: { x: { path: '/a/plugins/feishu/b' } },
        load: { paths: ['/x/my-weixin-plugin'] },
      },
    }),
  ).toEqual({ config: {}, changed: true })
  const untrimmed = { plugins: { allow: [' notes '], load: { paths: [' /x/notes '] } } }
  expect(clean({ ...untrimmed, channels: {} })).toEqual({ config: untrimmed, changed: false })
})

test("model settings of an older gateway's agents go once", () => {
  for (const name of ['agents/a/agent/models.json', 'agents/a/sessions/s', 'agents/b/workspace/w', 'elsewhere/agent/x'])
    write(name)
  fs.symlinkSync(path.join(home, 'elsewhere'), path.join(home, 'agents', 'link'))
  expect(cleanupLegacyDiriDuzuAgentsOnce()).toMatchObject({ skipped: false, removedAgentDirs: 1 })
  expect(listAll()).toEqual([
    '.brimlet/setup-state.json',
    'agents/a/sessions/s',
    'agents/b/workspace/w',
    'agents/link/agent/x',
    'elsewhere/agent/x',
  ])
  expect(cleanupLegacyDiriDuzuAgentsOnce()).toMatchObject({ skipped: true, removedAgentDirs: 0 })
  expect(readBrimletSetupState()).toMatchObject({ legacyAgentCleanupDone: true })
})

test("only the client's own install records are taken out of the gateway's list", () => {
  const own = { installPath: `${resolveManagedNpmPackageDir('@diriduzu/feishu')}/` }
  const kept = {
    'diriduzu-weixin': {
      spec: '@tencent-weixin/diriduzu-weixin@9.0.0',
      resolvedName: '@tencent-weixin/diriduzu-weixin',
    },
    other: { managedBy: 'quelvar-plugin-seed' },
  }
  write('plugins/installs.json', {
    installRecords: { feishu: own, ...kept },
    records: { feishu: { managedBy: 'quelvar-plugin-seed' } },
  })
  expect(cleanupBundledMessagingLegacyPluginInstallRegistry()).toEqual({
    changed: true,
    removedCount: 2,
    deleted: false,
  })
  expect(cleanupBundledMessagingLegacyPluginInstallRegistry()).toEqual({
    changed: false,
    removedCount: 0,
    deleted: false,
  })
  write('plugins/installs.json', {
    installRecords: {
      'diriduzu-weixin': {
        spec: '@tencent-weixin/diriduzu-weixin@2.4.4',
        packageName: '@tencent-weixin/diriduzu-weixin',
      },
    },
    plugins: [],
  })
  expect(cleanupBundledMessagingLegacyPluginInstallRegistry()).toEqual({
    changed: true,
    removedCount: 1,
    deleted: true,
  })
  expect(fs.existsSync(clientPaths().DIRIDUZU_PLUGIN_INSTALLS_PATH)).toBe(false)
})
