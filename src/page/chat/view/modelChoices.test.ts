import { expect, it } from 'vitest'
import type { AgentModelOption } from '#bridge/config.ts'
import { AGENT_MODEL_INHERIT_VALUE } from '../../agents/slices.ts'
import { readCustomModelForm, validateCustomModelForm } from './customModelForm.ts'
import {
  describeModelChoice,
  readModelChoices,
  resolveModelDiscountLabel,
  resolveModelPriceTier,
} from './modelChoices.ts'

it.each([
  [0.8, '8折'],
  [8, '8折'],
  [80, '8折'],
  [8.5, '8.5折'],
  [0.05, '0.5折'],
  [0.995, ''],
  [1, ''],
  [10, ''],
  [150, ''],
  [0, ''],
  [undefined, ''],
])('a discount of %j reads %j', (discount, label) => {
  expect(resolveModelDiscountLabel({ discount })).toBe(label)
  expect(resolveModelDiscountLabel({ discount, discountLabel: ' 限时5折 ' })).toBe('限时5折')
})

it.each([
  ['-1', '便宜'],
  ['0.49', '便宜'],
  ['0.5', '适中'],
  ['x1', '小贵'],
  ['1.6x', '贵'],
  ['3', '很贵'],
  ['免费', undefined],
  ['', undefined],
])('a model at %j is called %j', (multiplier, label) => {
  expect(resolveModelPriceTier(multiplier)?.label).toBe(label)
})

const option = (value: string, fields: Partial<AgentModelOption> = {}): AgentModelOption => ({
  value,
  fullModelId: value,
  providerId: 'p',
  modelId: value,
  label: value.toUpperCase(),
  description: '',
  input: ['text', 'image'],
  reasoning: false,
  contextWindow: 1,
  maxTokens: 1,
  custom: false,
  order: 0,
  providerOrder: 0,
  isDefault: false,
  ...fields,
})

it('offers the default model once, as the choice that follows it', () => {
  const options = [
    option('fast', { input: ['text'] }),
    option('standard', { multiplier: '1x' }),
    option('own', { custom: true }),
  ]
  const { choices, shown, chosen } = readModelChoices({
    options,
    chosen: '',
    effective: 'standard',
    standard: 'standard',
  })
  expect(choices.map(({ label, isBlind, custom }) => [label, isBlind, custom !== undefined])).toEqual([
    ['跟随默认模型（STANDARD）', false, false],
    ['FAST', true, false],
    ['OWN', false, true],
  ])
  expect(choices.map(describeModelChoice)).toEqual(['小贵，积分消耗倍率 1x', '不能识图', ''])
  expect([shown, chosen]).toEqual(['STANDARD', AGENT_MODEL_INHERIT_VALUE])
  expect(readModelChoices({ options, chosen: 'own', effective: 'own', standard: 'standard' }).shown).toBe('OWN')
})

it('names a model that the list does not have by its reference', () => {
  const nothing = { options: [], chosen: '' }
  expect(readModelChoices({ ...nothing, effective: 'gone/model', standard: 'standard' }).choices[0]!.label).toBe(
    '跟随默认模型（gone/model）',
  )
  expect(readModelChoices({ ...nothing, effective: '', standard: '' }).shown).toBe('默认模型')
})

it('an own model needs a web address and, when it is new, a key', () => {
  const form = {
    apiBaseUrl: ' http://127.0.0.1:1234/v1/chat/completions// ',
    apiProtocol: 'openai' as const,
    apiKey: ' ',
    modelName: ' own ',
    supportsVision: true,
  }
  const own = option('p/own', {
    custom: true,
    apiBaseUrl: 'https://models.example/v1',
    apiProtocol: 'anthropic',
    modelId: 'own',
  })
  expect(validateCustomModelForm(form)).toEqual({ lack: { field: 'apiKey', text: '请输入 API Key' } })
  expect(validateCustomModelForm({ ...form, apiKey: 'sk-1\u200b2' })).toEqual({
    lack: { field: 'apiKey', text: 'API Key 中有无法使用的字符，请重新复制' },
  })
  expect(validateCustomModelForm({ ...form, apiBaseUrl: 'models.example/v1' }, own)).toEqual({
    lack: { field: 'apiBaseUrl', text: '请输入正确的 API 基础地址' },
  })
  expect(validateCustomModelForm(form, own)).toEqual({
    request: {
      apiBaseUrl: 'http://127.0.0.1:1234/v1',
      apiProtocol: 'openai',
      modelName: 'own',
      supportsImage: true,
      previousModelRef: 'p/own',
    },
  })
  expect(readCustomModelForm(own)).toEqual({
    apiBaseUrl: 'https://models.example/v1',
    apiProtocol: 'anthropic',
    apiKey: '',
    modelName: 'own',
    supportsVision: true,
  })
})
