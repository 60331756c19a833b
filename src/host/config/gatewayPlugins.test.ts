import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { afterEach, beforeEach, expect, it } from 'vitest'
import { configureAgentPolicyPlugin } from './diriDuzuAgentPolicy.ts'
import { configureBrowserPlugin, configureBrowserToolAccess } from './diriDuzuBrowserPlugin.ts'

let folder = ''
beforeEach(() => {
  folder = fs.mkdtempSync(path.join(os.tmpdir(), 'quelvar-plugin-'))
  fs.writeFileSync(path.join(folder, 'diriduzu.plugin.json'), '{}')
})
afterEach(() => fs.rmSync(folder, { recursive: true }))

it('registers the agent rules last, always enabled, in place of those of another installation', () => {
  const config = {
    plugins: {
      load: { paths: [folder, '/old/Agent-Policy/plugin/', '/mine'] },
      allow: ['mine'],
      entries: { 'quelvar-agent-policy': { enabled: false } },
    },
  }
  const expected = {
    plugins: {
      load: { paths: ['/mine', folder] },
      allow: ['mine', 'quelvar-agent-policy'],
      entries: { 'quelvar-agent-policy': { enabled: true, hooks: { allowPromptInjection: true } } },
    },
  }
  expect(configureAgentPolicyPlugin(config, folder)).toEqual(expected)
  expect(configureAgentPolicyPlugin(config, folder)).toEqual(expected)
})

it('tells when the plugin of the agent rules is gone, and passes over a missing browser plugin', () => {
  const config = {}
  expect(() => configureAgentPolicyPlugin(config, path.join(folder, 'none'))).toThrow(
    '客户端缺少智能体升级规则插件，请重新安装 quelvar。',
  )
  configureBrowserPlugin(config, path.join(folder, 'none'))
  expect(config).toEqual({})
})

it('registers the browser plugin and keeps what the user switched off', () => {
  const off = {
    plugins: {
      load: { paths: ['/old/browser/plugin', folder, '/mine'] },
      entries: { 'quelvar-browser': { enabled: false, hooks: { allowConversationAccess: false } } },
    },
  }
  expect(configureBrowserPlugin(off, folder)).toEqual({
    plugins: {
      load: { paths: [folder, '/mine'] },
      entries: {
        'quelvar-browser': { enabled: false, hooks: { allowConversationAccess: false } },
        browser: { enabled: true },
      },
    },
  })
  expect(configureBrowserPlugin({}, folder)).toMatchObject({
    tools: { alsoAllow: ['browser'] },
    plugins: { load: { paths: [folder] } },
  })
})

it('grants the browser tool where no list of the user says otherwise', () => {
  const config = {
    tools: { alsoAllow: ['agents_list'], byProvider: { a: { allow: ['read'] }, b: { deny: ['Group:UI'] }, c: {} } },
    agents: {
      list: [
        { id: 'main', tools: { alsoAllow: ['agents_list'] } },
        { id: 'x', tools: { profile: 'minimal' } },
        { id: 'y' },
      ],
    },
  }
  configureBrowserToolAccess(config)
  expect(configureBrowserToolAccess(config)).toEqual({
    tools: {
      alsoAllow: ['agents_list', 'browser'],
      byProvider: { a: { allow: ['read'] }, b: { deny: ['Group:UI'] }, c: { alsoAllow: ['browser'] } },
    },
    agents: {
      list: [
        { id: 'main', tools: { alsoAllow: ['agents_list', 'browser'] } },
        { id: 'x', tools: { profile: 'minimal' } },
        { id: 'y' },
      ],
    },
  })
})
