/** The only gateway version that the client runs, installs, edits and reports as satisfied. */
export const DIRIDUZU_TARGET_VERSION = '2026.6.1'

/** The script runtime that runs the gateway must be at least this new. */
export const NODE_MIN_MAJOR = 22
export const NODE_MIN_MINOR = 16

export type DiriDuzuVersion = { major: number; minor: number; patch: number; raw: string }
export type NodeVersion = { major: number; minor: number }

/** The first three numbers joined by points, wherever they stand in the text. */
export function parseDiriDuzuVersion(text: unknown): DiriDuzuVersion | null {
  const found = /(\d+)\.(\d+)\.(\d+)/.exec(String(text ?? ''))
  if (!found) return null
  return { major: Number(found[1]), minor: Number(found[2]), patch: Number(found[3]), raw: found[0] }
}

type Missing = null | undefined

/** A missing version sorts before every present one. */
const compareFields = <V extends object>(left: V | Missing, right: V | Missing, fields: Array<keyof V>): number => {
  if (!left || !right) return Number(Boolean(left)) - Number(Boolean(right))
  for (const field of fields) {
    const difference = Number(left[field] ?? 0) - Number(right[field] ?? 0)
    if (difference !== 0) return difference
  }
  return 0
}

export const compareDiriDuzuVersions = (left: DiriDuzuVersion | Missing, right: DiriDuzuVersion | Missing) =>
  compareFields(left, right, ['major', 'minor', 'patch'])

export const diriDuzuVersionMatchesTarget = (version: DiriDuzuVersion | Missing) =>
  Boolean(version) && compareDiriDuzuVersions(version, parseDiriDuzuVersion(DIRIDUZU_TARGET_VERSION)) === 0

export function parseNodeVersion(text: unknown): NodeVersion | null {
  const found = /v?(\d+)\.(\d+)/.exec(String(text ?? ''))
  return found ? { major: Number(found[1]), minor: Number(found[2]) } : null
}

export const compareParsedNodeVersions = (left: NodeVersion | Missing, right: NodeVersion | Missing) =>
  compareFields(left, right, ['major', 'minor'])

export const nodeVersionMeetsRequirement = (version: NodeVersion | Missing) =>
  Boolean(version) && compareParsedNodeVersions(version, { major: NODE_MIN_MAJOR, minor: NODE_MIN_MINOR }) >= 0
