import { defineStore } from 'pinia'
import { isRecord, readList, readRecord, readText } from '#shared/values.ts'
import type { UnknownRecord } from '#shared/values.ts'
import { parseRemoteDecimalValue } from '#shared/models/catalogue.ts'
import { launcher } from './launcher.ts'

/** One bridge event or one line of the page; a host event can carry many lines. */
export type LogEntry = { type: string; text: string }

const FLUSH_MS = 120
const MOST_ENTRIES = 2000
const KEPT_ENTRIES = 1000

/** Between two flushes: nothing here may redraw a screen. */
let pending: LogEntry[] = []
let flushTimer: ReturnType<typeof setTimeout> | undefined
let releaseLog: (() => void) | undefined

/** What setup and workbench both know of the host during one run of the page. */
export const useLauncherStore = defineStore('launcher', {
  state: () => ({
    envStatus: '未检测',
    busy: false as unknown,
    logLines: [] as LogEntry[],
    /** The address of the gateway's console, as last announced or returned. */
    dashboardUrl: '',
    /** Where the page's own connection goes. After a reload of the page it is known before the console's address. */
    gatewaySocketUrl: '',
    clientModelCatalog: normalizeClientModelCatalog(),
    clientModelCatalogLoading: false,
  }),
  actions: {
    /** Installations write fast: screens see at most one change every 120 ms. */
    appendLog(type: string, text: string) {
      pending.push({ type, text })
      flushTimer ??= setTimeout(() => this.flushLog(), FLUSH_MS)
    },
    flushLog() {
      clearTimeout(flushTimer)
      flushTimer = undefined
      if (pending.length === 0) return
      const lines = [...this.logLines, ...pending]
      pending = []
      this.logLines = lines.length > MOST_ENTRIES ? lines.slice(-KEPT_ENTRIES) : lines
    },
    clearLog() {
      pending = []
      this.logLines = []
    },
    /** Each call needs its `unsubscribeLog`. */
    subscribeToLog() {
      releaseLog = launcher().onLog?.((type, text) => this.appendLog(type, text))
    },
    unsubscribeLog() {
      releaseLog?.()
      releaseLog = undefined
      this.flushLog()
    },
    setBusy(value: unknown) {
      this.busy = value
    },
    setEnvStatus(text: string) {
      this.envStatus = text
    },
    setClientModelCatalog(payload?: unknown) {
      this.clientModelCatalog = normalizeClientModelCatalog(payload)
    },
    setClientModelCatalogLoading(value: unknown) {
      this.clientModelCatalogLoading = Boolean(value)
    },
    clearClientModelCatalog() {
      this.clientModelCatalog = normalizeClientModelCatalog()
      this.clientModelCatalogLoading = false
    },
  },
})

export function normalizeClientModelCatalog(payload?: unknown) {
  const { modelType, syncedAt, models } = readRecord(payload)
  return {
    modelType: readText(modelType).toLowerCase() || 'text',
    syncedAt: Number(syncedAt) || Date.now(),
    models: readList(models)
      .map(normalizeCatalogModel)
      .filter(({ modelId, id, value, fullModelId }) => modelId || id || value || fullModelId),
  }
}

function normalizeCatalogModel(source: unknown) {
  const model: UnknownRecord = isRecord(source) ? source : {}
  const firstText = (...keys: string[]) => readText(keys.map((key) => model[key]).find(Boolean))
  const discount = parseRemoteDecimalValue(model.discount) ?? 0
  return {
    id: firstText('id', 'modelId'),
    value: firstText('value', 'fullModelId'),
    fullModelId: firstText('fullModelId', 'value'),
    providerId: firstText('providerId'),
    modelId: firstText('modelId', 'id'),
    label: firstText('label', 'name', 'modelId', 'id'),
    description: firstText('description'),
    input: [...readList(model.input)],
    reasoning: Boolean(model.reasoning),
    ...(model.multiplier != null && { multiplier: model.multiplier }),
    discount: discount > 0 ? Number(discount.toFixed(4)) : null,
    isDefault: Boolean(model.isDefault),
  }
}
