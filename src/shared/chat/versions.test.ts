import { expect, it } from 'vitest'
import { compareVersions } from './versions.ts'

it('takes a clause with another number for the same, and an amount at the beginning of a line for what it says', () => {
  const same = ['甲方供货。', '乙方付款。', '双方保密。', '争议由法院管辖。', '本合同一式两份。']
  const compare = (one: string, other: string) =>
    compareVersions(
      [one, other].map((line) => ({
        id: line,
        kind: 'document',
        name: '',
        mimeType: '',
        url: '',
        documentChunks: [{ id: '', label: '', text: [...same, line].join('\n') }],
      })),
    ).map(({ changed }) => changed.size)
  for (const [one, other] of [
    ['3.2 付款方式', '3.3 付款方式'],
    ['3.2 terms', '3.3 terms'],
    ['3.2付款方式', '4.2付款方式'],
    ['（三）验收', '（四）验收'],
    ['第三条（原第四条） 保密', '第四条 保密'],
  ] as const)
    expect(compare(one, other)).toEqual([0, 0])
  for (const [one, other] of [
    ['1.5倍违约金', '2.5倍违约金'],
    ['12.5 元 苹果', '15.5 元 苹果'],
    ['2.5 kg 苹果', '3.5 kg 苹果'],
    ['0.05%的滞纳金', '0.5%的滞纳金'],
    ['（30）日内付款', '（15）日内付款'],
  ] as const)
    expect(compare(one, other)).toEqual([1, 1])
})
