import fs from 'node:fs'
import { afterEach, beforeEach, describe, expect, it } from 'vitest'
import { createConfigFixture } from '../../../test/configFixture.ts'
import { startTestApi } from '../../../test/testApi.ts'
import { configHandlers } from './handlers.ts'
import {
  ensureClientConfigModelsCache,
  readClientConfigModelsCache,
  resolveClientConfigModelsCachePath,
  syncClientConfigModelsCache,
  writeClientConfigModelsCache,
} from './modelCatalogCache.ts'
import {
  normalizeAgentModelCatalogEntries,
  normalizeClientConfigModelsCatalogPayload,
  normalizeRemoteModelDiscount,
} from '#shared/models/catalogue.ts'

let now = Date.now()
let fixture: ReturnType<typeof createConfigFixture>
beforeEach(() => {
  now = Date.now()
  fixture = createConfigFixture({ now: () => now })
})
afterEach(() => fixture.release())

const idsOf = (payload: unknown) => normalizeClientConfigModelsCatalogPayload(payload).models.map(({ id }) => id)

describe('reading a catalogue', () => {
  it.each([
    [[{ id: 'a' }], ['a']],
    [{ code: '200', data: { models: [], records: [{ modelName: 'a' }] } }, ['a']],
    [{ models: [], data: [{ id: 'a' }] }, ['a']],
    [{ data: [] }, []],
    [[{ id: '', modelName: 'hidden by the empty id' }, { id: 'a', label: 'first' }, { id: 'a' }, 'odd'], ['a']],
  ])('from %j gives %j', (payload, ids) => expect(idsOf(payload)).toEqual(ids))

  it('fails with the text of an error answer', () => {
    expect(() => idsOf({ code: 500, message: 'M' })).toThrow('M')
    expect(() => idsOf({ code: 500 })).toThrow('获取平台模型配置失败')
  })

  it.each([
    ['80%', 0.8],
    [80, 0.8],
    [85, 0.85],
    ['8.5折', 0.85],
    [0.75, 0.75],
    [150, 1],
    [1.5, 0.15],
    [0, null],
    ['none', null],
    ['1,000', 1],
  ])('a discount of %j is %s', (written, ratio) => expect(normalizeRemoteModelDiscount(written)).toBe(ratio))

  it('orders positive sort values first and keeps that order in the file', () => {
    const models = [3, undefined, 1, 'abc', 0, undefined].map((sort, at) => ({ id: `m${at}`, sort }))
    const order = ['m2', 'm0', 'm1', 'm5', 'm3', 'm4']
    expect(writeClientConfigModelsCache(models).models.map(({ id }) => id)).toEqual(order)
    writeClientConfigModelsCache(readClientConfigModelsCache())
    expect(normalizeAgentModelCatalogEntries(readClientConfigModelsCache()).map(({ id }) => id)).toEqual(order)
  })

  it('takes the fields by any of their names', () => {
    expect(
      normalizeClientConfigModelsCatalogPayload({
        syncedAt: 1_700_000_000,
        list: [
          {
            modelName: 'm-vl',
            title: '',
            desc: ' D ',
            modelInput: ['document'],
            context_window: '8000',
            pointMultiplier: '1.5',
            discount: '8折',
            icon: ' i ',
          },
        ],
      }),
    ).toEqual({
      modelType: 'text',
      syncedAt: 1_700_000_000_000,
      models: [
        {
          id: 'm-vl',
          label: 'm-vl',
          description: 'D',
          input: ['text', 'document'],
          reasoning: false,
          contextWindow: 8000,
          maxTokens: 8000,
          sort: null,
          sortGroup: 1,
          sourceIndex: 0,
          multiplier: '1.5',
          discount: 0.8,
          discountLabel: '8折',
          logoUrl: 'i',
          catalogOrder: 0,
        },
      ],
    })
  })
})

describe('the stored catalogue', () => {
  it('is refreshed after ten minutes, and still serves when that fails', async () => {
    const api = await startTestApi(() => ({ code: 200, data: [{ id: 'new' }] }))
    const ask = () => ensureClientConfigModelsCache({ apiBaseUrl: api.url, token: 't' })
    writeClientConfigModelsCache([{ id: 'old' }])
    now += 9 * 60_000
    expect((await ask()).models[0]?.id).toBe('old')
    expect(api.requests).toEqual([])
    now += 2 * 60_000
    expect((await ask()).models[0]?.id).toBe('new')
    expect(api.requests).toEqual([{ url: '/api/client-config/models?modelType=text', authorization: 'Bearer t' }])
    await api.close()
    now += 11 * 60_000
    expect((await ask()).models[0]?.id).toBe('new')
    fs.rmSync(resolveClientConfigModelsCachePath())
    expect(await ask()).toEqual({ modelType: 'text', syncedAt: 0, models: [] })
    await expect(
      ensureClientConfigModelsCache({ apiBaseUrl: api.url, token: 't', allowEmpty: false }),
    ).rejects.toThrow()
  })

  it('is not asked for again within a minute of a failure, and goes with the session', async () => {
    const api = await startTestApi(() => ({ code: 500, message: 'M' }))
    const ask = (force = false) => configHandlers.syncClientConfigModels({ apiBaseUrl: api.url, token: 't', force })
    for (const force of [false, false, true]) expect(await ask(force)).toMatchObject({ success: false, error: 'M' })
    expect(api.requests).toHaveLength(2)
    now += 61_000
    await ask()
    expect(api.requests).toHaveLength(3)
    writeClientConfigModelsCache([{ id: 'old' }])
    const late = ask(true)
    const offered = ensureClientConfigModelsCache({ apiBaseUrl: api.url, token: 't', force: true })
    await configHandlers.syncRuntimeAuth({ apiKey: '', token: '' })
    expect((await late).success).toBe(false)
    expect((await offered).models).toEqual([])
    expect(readClientConfigModelsCache().models).toEqual([])
    await api.close()
  })

  it('is never replaced by an empty one', async () => {
    writeClientConfigModelsCache([{ id: 'old' }])
    expect((await syncClientConfigModelsCache({ catalog: { models: [] } })).models).toHaveLength(1)
    expect(readClientConfigModelsCache().models).toHaveLength(1)
  })

  it("answers the page whatever its age, takes the page's own, and tells failures", async () => {
    const sync = configHandlers.syncClientConfigModels
    expect(await sync({})).toEqual({
      success: false,
      error: '缺少客户端登录态，无法同步模型配置',
      source: 'remote',
      modelType: 'text',
      syncedAt: 0,
      models: [],
    })
    expect(await sync({ force: true, catalog: [{ id: 'a' }] })).toMatchObject({
      success: true,
      source: 'renderer',
      models: [{ id: 'a' }],
    })
    now += 24 * 3600_000
    expect(await sync({ modelType: ' TEXT ' })).toMatchObject({ success: true, source: 'cache', models: [{ id: 'a' }] })
  })
})
