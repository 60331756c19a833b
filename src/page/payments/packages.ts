import { readFirstText, readList, readRecord, readText, type UnknownRecord } from '#shared/values.ts'
import { addAmounts, multiplyAmounts } from '../text/amounts.ts'
import { formatPointsPurchaseText } from './purchaseText.ts'
import type { RechargeQuote } from './quotes.ts'

/** Points at a fixed price. */
export interface PointsPackage extends UnknownRecord {
  id: unknown
}

const hasValue = (value: unknown): boolean => value != null

export const visiblePackages = (packs: unknown): PointsPackage[] =>
  readList(packs)
    .map(readRecord)
    .map((pack) => ({ ...pack, id: pack.packageId ?? pack.id }))

/** What a package was called when it was bought, unless it is still sold. */
export function recordPackName(record: UnknownRecord, packs: readonly PointsPackage[]): string {
  const wanted = readText(record.packageId)
  const sold = packs.find((pack) => readText(pack.packageId ?? pack.id) === wanted && wanted !== '')
  return readText(sold?.packageName) || formatPointsPurchaseText(readText(record.packageName) || '购买积分')
}

export type PackagePoints = { principalPoints?: unknown; estimatedGiftPoints?: unknown; estimatedTotalPoints?: unknown }

/** What a package brings while no campaign runs and nobody quotes it. */
export function legacyPackagePoints(pack: UnknownRecord): PackagePoints | undefined {
  const { amount, bonusAmount, creditMultiplier, principalPoints, giftPoints, estimatedTotalPoints } = pack
  if (hasValue(principalPoints)) {
    return {
      principalPoints,
      ...(hasValue(giftPoints) && { estimatedGiftPoints: giftPoints }),
      ...(hasValue(estimatedTotalPoints) && { estimatedTotalPoints }),
    }
  }
  const principal = multiplyAmounts(amount, creditMultiplier)
  if (!(Number(creditMultiplier) > 0 && principal > 0)) return undefined
  const gift = readText(giftPoints) !== '' ? Number(giftPoints) : multiplyAmounts(bonusAmount, creditMultiplier)
  const total = addAmounts(principal, gift)
  return gift >= 0 && Number.isFinite(total)
    ? { principalPoints: principal, estimatedGiftPoints: gift, estimatedTotalPoints: total }
    : { principalPoints: principal }
}

/** What each member level adds under the second version of the rules. */
const PUBLISHED_RATES = [0.05, 0.08, 0.12, 0.15, 0.2]
const CURRENT_RULES = 2

function tierGiftRate(level: number, quote: UnknownRecord | undefined, version: unknown): number | undefined {
  const { formalLevel, levelRate } = quote ?? {}
  if (readText(levelRate) !== '' && Number(formalLevel) === level && Number.isFinite(Number(levelRate)))
    return Number(levelRate)
  return Number(version) === CURRENT_RULES ? PUBLISHED_RATES[level - 1] : undefined
}

export interface GiftRow {
  id: unknown
  name: string
  amount: unknown
  /** For member levels 1 to 5; undefined where a level has no rate. */ benefits: (
    | { rate: number; points: number }
    | undefined
  )[]
}

/** How many points each member level adds to each package. */
export function regularGiftRows(
  packs: readonly PointsPackage[],
  terms?: UnknownRecord,
  quotes: readonly (RechargeQuote | undefined)[] = [],
): GiftRow[] {
  const version = quotes.find((quote) => quote !== undefined)?.ruleVersion ?? CURRENT_RULES
  const offers =
    terms?.campaignActive === false
      ? readList(terms.denominationsYuan).map((amount) => ({
          id: amount,
          amount,
          name: packs.find((pack) => Number(pack.amount) === Number(amount))?.packageName,
          quote: undefined,
        }))
      : packs.map((pack, at) => ({ id: pack.id, amount: pack.amount, name: pack.packageName, quote: quotes[at] }))
  return offers.map(({ id, name, amount, quote }) => {
    const principal = quote?.principalPoints ?? multiplyAmounts(amount, readFirstText(terms?.pointsPerYuan, 1000))
    return {
      id,
      amount,
      name: readText(name),
      benefits: PUBLISHED_RATES.map((_, at) => {
        const rate = tierGiftRate(at + 1, quote, version)
        const points = rate === undefined ? Number.NaN : Number(multiplyAmounts(principal, rate).toFixed(6))
        return rate === undefined || !Number.isFinite(points) ? undefined : { rate, points }
      }),
    }
  })
}
