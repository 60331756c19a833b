import { defineStore } from 'pinia'
import { readRecord, readText } from '#shared/values.ts'
import { describeFailure } from '../look/toast.ts'
import { unwrapResult } from '../service/envelope.ts'
import { request } from '../service/request.ts'
import { useUserStore } from '../session/user.ts'
import { normalizeMemberLevels, normalizeMemberStatus } from './memberStatus.ts'
import type { MemberLevels, MemberStatus } from './memberStatus.ts'

const FRESH_MS = 30_000

async function fetchMember(path: string, failure: string): Promise<unknown> {
  const answer = readRecord(await request.get(path))
  // Some of these answers name their text "msg".
  return unwrapResult({ ...answer, message: readText(answer.message) || readText(answer.msg) }, failure)
}
const KINDS = {
  status: {
    path: '/client/member/status',
    refused: '获取会员状态失败',
    failed: '会员状态读取失败',
    read: normalizeMemberStatus,
  },
  levels: {
    path: '/client/member/levels',
    refused: '获取会员等级失败',
    failed: '等级说明读取失败',
    read: normalizeMemberLevels,
  },
} as const
type Kind = keyof typeof KINDS
type LoadOptions = {
  force?: boolean
  /** A payment has settled: an answer that is under way may be too old. */ afterSettlement?: boolean
}

const createMember = (accountKey = '') => ({
  accountKey,
  status: undefined as MemberStatus | undefined,
  levels: undefined as MemberLevels | undefined,
  statusLoadedAt: 0,
  levelsLoadedAt: 0,
  statusLoading: false,
  levelsLoading: false,
  statusError: '',
  levelsError: '',
})

/** The reads under way. A newer one of the same kind makes the older one void. */
const pending: Partial<Record<Kind, Promise<MemberStatus | MemberLevels | undefined>>> = {}

/** Level and levels of one account at a time, fresh for half a minute. */
export const useMemberStore = defineStore('member', {
  state: () => createMember(),
  actions: {
    /** Empty when nobody is signed in. */
    syncAccount(): string {
      const { userId, token } = useUserStore()
      const key = `${userId}:${token}`
      if (key !== this.accountKey) {
        this.$patch((state) => {
          Object.assign(state, createMember(key))
        })
        delete pending.status
        delete pending.levels
      }
      return token ? key : ''
    },
    async load(kind: Kind, { force = false, afterSettlement = false }: LoadOptions = {}) {
      const account = this.syncAccount()
      if (!account) return undefined
      if (!afterSettlement) {
        if (pending[kind]) return pending[kind]
        if (!force && this[kind] && performance.now() - this[`${kind}LoadedAt`] < FRESH_MS) return this[kind]
      }
      const { path, refused, failed, read } = KINDS[kind]
      this.$patch({ [`${kind}Loading`]: true, [`${kind}Error`]: '' })
      const isCurrent = () => pending[kind] === reading && this.accountKey === account
      const reading: Promise<MemberStatus | MemberLevels | undefined> = fetchMember(path, refused)
        .then((data) => {
          if (!isCurrent()) return undefined
          const record = read(data)
          this.$patch({ [kind]: record, [`${kind}LoadedAt`]: performance.now() })
          return record
        })
        .catch((error: unknown) => {
          if (isCurrent()) this.$patch({ [`${kind}Error`]: describeFailure(error, failed) })
          return undefined
        })
        .finally(() => {
          if (!isCurrent()) return
          delete pending[kind]
          this.$patch({ [`${kind}Loading`]: false })
        })
      pending[kind] = reading
      return reading
    },
    async loadStatus(options?: LoadOptions) {
      return (await this.load('status', options)) as MemberStatus | undefined
    },
    async loadLevels({ force }: { force?: boolean } = {}) {
      return (await this.load('levels', { force })) as MemberLevels | undefined
    },
    async loadAll(options?: LoadOptions) {
      await Promise.all([this.loadStatus(options), this.loadLevels(options)])
    },
  },
})
