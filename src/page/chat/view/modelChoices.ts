/** What a model costs and can do, in the words of the model list. */
import type { AgentModelOption } from '#bridge/config.ts'
import { AGENT_MODEL_INHERIT_VALUE } from '../../agents/slices.ts'

export type PriceLevel = 'cheap' | 'mid' | 'abit' | 'expensive' | 'pricey'
export interface PriceTier {
  label: string
  level: PriceLevel
}

const TIERS: readonly (PriceTier & { below: number })[] = [
  { below: 0.5, label: '便宜', level: 'cheap' },
  { below: 1, label: '适中', level: 'mid' },
  { below: 1.6, label: '小贵', level: 'abit' },
  { below: 3, label: '贵', level: 'expensive' },
  { below: Infinity, label: '很贵', level: 'pricey' },
]

/** The first number in the text: "1.9x" and "x1.9" cost the same. */
export function resolveModelPriceTier(multiplier: string): PriceTier | undefined {
  const figure = /-?\d+(?:\.\d+)?/.exec(multiplier)?.[0]
  return figure === undefined ? undefined : TIERS.find(({ below }) => Number(figure) < below)
}

/** Discounts come as a ratio, in tenths or in hundredths. */
function normalizeModelDiscountRatio(discount: number): number {
  if (!Number.isFinite(discount) || discount <= 0) return 0
  if (discount <= 1) return discount
  return discount <= 10 ? discount / 10 : Math.min(1, discount / 100)
}

export function resolveModelDiscountLabel({
  discountLabel = '',
  discount,
}: Pick<AgentModelOption, 'discountLabel' | 'discount'>): string {
  const ratio = normalizeModelDiscountRatio(Number(discount))
  return discountLabel.trim() || (ratio === 0 || ratio >= 0.995 ? '' : `${Number((ratio * 10).toFixed(1))}折`)
}

/** A row of the model list. */
export interface ModelChoice {
  value: string
  /** What is read out; the row itself shows the shorter name. */
  label: string
  name: string
  description: string
  logo: string
  initial: string
  discount: string
  isBlind: boolean
  tier?: PriceTier
  multiplier: string
  /** Only the user's own models can be changed. */
  custom?: AgentModelOption
}

function readChoice(option: AgentModelOption, name = option.label): ModelChoice {
  const multiplier = String(option.multiplier ?? '')
  const [initial = 'M'] = (name || option.modelId || option.value).trim()
  return {
    value: option.value,
    label: name,
    name,
    description: option.description.trim(),
    logo: option.logoUrl?.trim() ?? '',
    initial: initial.toUpperCase(),
    discount: resolveModelDiscountLabel(option),
    isBlind: !option.input.includes('image'),
    tier: resolveModelPriceTier(multiplier),
    multiplier: multiplier.trim() && multiplier,
    ...(option.custom && { custom: option }),
  }
}

/** What the row shows beside the name, for those who hear it. */
export const describeModelChoice = ({ isBlind, discount, tier, multiplier, description }: ModelChoice): string =>
  [isBlind && '不能识图', discount, tier?.label, multiplier && `积分消耗倍率 ${multiplier}`, description]
    .filter(Boolean)
    .join('，')

export interface ModelState {
  options: readonly AgentModelOption[]
  chosen: string
  effective: string
  standard: string
}

/** The default model is offered once, as the choice that follows it. */
export function readModelChoices({ options, chosen, effective, standard }: ModelState) {
  const byValue = (value: string) => options.find((option) => value !== '' && option.value === value)
  const standardOption = byValue(standard)
  const standardName = standardOption?.label || effective || standard || '默认模型'
  const effectiveName = byValue(effective || standard)?.label || effective || standardName
  const inherit: ModelChoice = {
    ...(standardOption
      ? readChoice(standardOption, standardName)
      : {
          name: standardName,
          description: '',
          logo: '',
          initial: standardName[0]!.toUpperCase(),
          discount: '',
          isBlind: false,
          multiplier: '',
        }),
    value: AGENT_MODEL_INHERIT_VALUE,
    label: `跟随默认模型（${standardName}）`,
    custom: undefined,
  }
  const isInherited = !chosen || chosen === AGENT_MODEL_INHERIT_VALUE
  return {
    choices: [inherit, ...options.filter(({ value }) => value !== standard).map((option) => readChoice(option))],
    chosen: isInherited ? AGENT_MODEL_INHERIT_VALUE : chosen,
    shown: isInherited ? standardName : byValue(chosen)?.label || effectiveName,
    effectiveName,
  }
}
