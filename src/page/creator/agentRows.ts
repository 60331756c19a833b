/** The creator's agents and their versions as the table tells them, and what can be done with each. */
import { readText } from '#shared/values.ts'
import type { PublishedAgent } from '../market/publishedEntries.ts'
import { mapAuditStatusToCreatorLabel, normalizeAuditStatusValue } from '../market/recordUtils.ts'
import { orNone, showTime } from './display.ts'

export interface VersionRow {
  id: string
  versionId: string
  version: string
  subtitle: string
  auditStatus: string
  note: string
  auditModifySuggestion: string
  packageUrl: string
}

const describeVersion = ({ currentMarketVersionId, latestSubmittedVersionId }: PublishedAgent, id: string) => {
  if (id !== '' && id === readText(currentMarketVersionId)) return '当前市场版本记录'
  return id !== '' && id === readText(latestSubmittedVersionId) ? '最新提交版本记录' : '历史版本记录'
}

export const buildVersionRows = (agent: PublishedAgent): VersionRow[] =>
  agent.versions.map((version, at) => {
    const id = readText(version.id)
    const versionId = id || `${agent.id}-${at + 1}`
    return {
      id: `${agent.id}-version-${versionId}`,
      versionId,
      version: readText(version.version) || String(at + 1),
      subtitle: [describeVersion(agent, id), showTime(version.createTime)].filter(Boolean).join(' · '),
      auditStatus: mapAuditStatusToCreatorLabel(version.auditStatus),
      note: orNone(version.auditRemark),
      auditModifySuggestion: orNone(version.auditModifySuggestion),
      packageUrl: readText(version.packageUrl),
    }
  })

const AUDIT_TONES: Record<string, 'success' | 'warning' | 'danger'> = {
  已发布: 'success',
  审核中: 'warning',
  审核不通过: 'danger',
}
export const auditTone = (label: string) => AUDIT_TONES[label] ?? 'info'

export type RowActionKey = 'update' | 'toggle-status' | 'delete' | 'sync'
export interface RowAction {
  key: RowActionKey
  label: string
  width: number
  loading: boolean
  disabled: boolean
  title?: string
}

/** What is under way in the whole table. */
export interface TableWork {
  isReading: boolean
  /** The rows that it runs for; empty when it does not. */
  togglingId: string
  deletingId: string
  /** Market agent and version that come back to this machine, "12:34". */
  syncingKey: string
  canSync: (agent: PublishedAgent) => boolean
}

export function resolveRowActions(
  agent: PublishedAgent,
  { isReading, togglingId, deletingId, syncingKey, canSync }: TableWork,
): RowAction[] {
  const newest = agent.versions[0]
  const isOnShelf = agent.statusValue === 1
  const isChanging = togglingId !== '' || deletingId !== ''
  const actions: (RowAction | false)[] = [
    // What waits for its review cannot be followed by another version.
    normalizeAuditStatusValue(newest?.auditStatus) !== 0 && {
      key: 'update',
      label: '更新',
      width: 68,
      loading: false,
      disabled: isChanging,
    },
    {
      key: 'toggle-status',
      label: isOnShelf ? '下架' : '上架',
      width: 68,
      loading: togglingId === agent.id,
      disabled: !agent.canToggleStatus || isChanging,
    },
    !isOnShelf && {
      key: 'delete',
      label: '删除',
      width: 68,
      loading: deletingId === agent.id,
      disabled: isReading || isChanging || syncingKey !== '',
    },
    readText(newest?.packageUrl) !== '' &&
      canSync(agent) && {
        key: 'sync',
        label: '同步到本机',
        width: 100,
        loading: syncingKey === `${agent.marketAgentId}:`,
        disabled: isChanging || syncingKey !== '',
        title: '恢复最新提交版本到本机，包括审核中或未通过的版本',
      },
  ]
  return actions.filter((action) => action !== false)
}

export const resolveVersionActions = (
  agent: PublishedAgent,
  row: VersionRow,
  { togglingId, deletingId, syncingKey, canSync }: TableWork,
): RowAction[] =>
  row.packageUrl && canSync(agent)
    ? [
        {
          key: 'sync',
          label: '同步到本机',
          width: 100,
          loading: syncingKey === `${agent.marketAgentId}:${row.versionId}`,
          disabled: togglingId !== '' || deletingId !== '' || syncingKey !== '',
          title: `恢复版本 ${row.version} 到本机`,
        },
      ]
    : []

const IN_SIGHT = 2
/** Two buttons, the rest behind the three dots. */
export const splitActions = (actions: readonly RowAction[]) => ({
  buttons: actions.slice(0, IN_SIGHT),
  menu: actions.slice(IN_SIGHT),
})

/** The width that the widest row takes. All of them keep room for the dots as soon as one agent has them. */
export function resolveActionColumnWidth(
  agentRows: readonly (readonly RowAction[])[],
  versionRows: readonly (readonly RowAction[])[] = [],
): number {
  const dots = agentRows.some((actions) => actions.length > IN_SIGHT) ? 40 : 0
  const widths = [...agentRows, ...versionRows].map((actions) => {
    const { buttons } = splitActions(actions)
    return (
      buttons.reduce((sum, { width, loading }) => sum + width + (loading ? 20 : 0), 0) +
      8 * Math.max(0, buttons.length - 1) +
      dots +
      24
    )
  })
  return Math.max(112, ...widths)
}
