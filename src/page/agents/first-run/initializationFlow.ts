/** The colleagues of a new user come in, one after another. */
import { computed, getCurrentScope, onScopeDispose, ref, shallowRef } from 'vue'
import type { AgentRecord, MainAgentInitProgress, PresetInstallRequest } from '#bridge/agents.ts'
import { OMNI_MAIN_AGENT_PROFILE, type OfficialAgent } from '#shared/officialAgents.ts'
import { expectAnswer } from '../../launcher/expectAnswer.ts'
import { launcher } from '../../launcher/launcher.ts'
import { describeFailure, toast } from '../../look/toast.ts'
import { MAIN_AGENT_ID } from '../agentFace.ts'
import { loadMainAgentPresetConfig } from './presetCatalogue.ts'

const JOURNEY_SECONDS = 30
/** As long as a card needs to be seen: with everything on this machine, all six would be there within a second. */
const GREETING_MS = 800

/**
 * Handed to `start` and kept in the result, so the same object can be used again after a failure.
 */
export interface Newcomer {
  agentId: string
  nickname: string
  avatar: string
}
export interface InitializationResult extends Newcomer {
  selectedCampName: string
  agents: readonly AgentRecord[]
}
export type ArrivalStatus = 'pending' | 'active' | 'done'
export const ARRIVAL_LABELS: Record<ArrivalStatus, string> = { pending: '待入职', active: '入职中', done: '已就绪' }

export type Progress = Pick<MainAgentInitProgress, 'phase' | 'agentId' | 'current' | 'total'>
/**
 * Only `running` keeps `start` from beginning anew. `failed` keeps the last progress, so that the
 * roster still tells who had come.
 */
type Stage =
  | { kind: 'idle' }
  | { kind: 'running'; progress: Progress }
  /** With a result when only colleagues are missing: nobody is kept out because of them. */
  | { kind: 'failed'; progress: Progress; reason: string; result?: InitializationResult }
  | { kind: 'ready'; result: InitializationResult }

/**
 * `at` counts from 0 and `current` from 1. With `current` 2, place 0 is done, place 1 active and
 * place 2 pending. While the main agent is being made, `current` is 0 and everybody is pending.
 */
function readArrivalStatus(stage: Stage, agentId: string, at: number): ArrivalStatus {
  if (stage.kind === 'ready') return 'done'
  if (stage.kind === 'idle') return 'pending'
  const { phase, current, agentId: arriving } = stage.progress
  if (phase === 'completed' || current > at + 1) return 'done'
  return phase === 'preset' && (arriving === agentId || current === at + 1) ? 'active' : 'pending'
}

/**
 * A failed stage fills the bar like a finished one. While running, the main agent stands at 10,
 * and of six colleagues the first gives 12 + 82 / 6 ≈ 26 and the last 94. The cap of 96 matters if
 * `current` ever exceeds `total`; without usable counts it is 4.
 */
function readPercent(stage: Stage): number {
  if (stage.kind !== 'running') return stage.kind === 'idle' ? 0 : 100
  const { phase, current, total } = stage.progress
  if (phase === 'completed') return 100
  if (phase === 'main') return 10
  return total > 0 && current > 0 ? Math.min(12 + (82 * current) / total, 96) : 4
}

/** Whether the main agent itself is done, whatever became of its colleagues. */
const isMainAgentReady = async () =>
  (
    await launcher()
      .mainAgentInitStatus?.()
      .catch(() => undefined)
  )?.inited === true

/** What the host needs of them; whoever has no package cannot come. */
const buildInstallList = (presets: readonly OfficialAgent[]): PresetInstallRequest[] =>
  presets
    .map(({ source, agentId, latestVersionId, agentName, packageUrl, icon, intro, tags, scenes }) => ({
      source,
      agentId,
      latestVersionId,
      agentName,
      packageUrl,
      icon,
      intro,
      tags: [...tags],
      scenes: [...scenes],
    }))
    .filter(({ agentId, packageUrl }) => agentId && packageUrl)

export function useInitialization(finish: (result: InitializationResult) => void) {
  const presets = shallowRef<readonly OfficialAgent[]>([])
  // Shallow, so that `stage.value` is the very object that was put in: `start` compares it by
  // identity, which a deep ref's proxy would defeat. A stage is therefore replaced and not changed
  // in place.
  const stage = shallowRef<Stage>({ kind: 'idle' })
  const selectedAgentId = ref('')
  const direction = ref<'next' | 'prev'>('next')
  const secondsLeft = ref(JOURNEY_SECONDS)
  let countdown: ReturnType<typeof setInterval> | undefined

  // Falls back to the first card while nothing is selected or the id is not in the list.
  const shownIndex = computed(() =>
    Math.max(
      presets.value.findIndex(({ agentId }) => agentId === selectedAgentId.value),
      0,
    ),
  )
  const roster = computed(() =>
    presets.value.map((preset, at) => ({ preset, status: readArrivalStatus(stage.value, preset.agentId, at) })),
  )

  function select(agentId: string | undefined, way?: 'next' | 'prev'): void {
    if (!agentId || agentId === selectedAgentId.value) return
    const place = (id: string) => presets.value.findIndex((preset) => preset.agentId === id)
    // Without a given way the places decide. An id that is not in the list has place -1 and leads
    // to `next`.
    direction.value = way ?? (place(agentId) >= 0 && place(agentId) < place(selectedAgentId.value) ? 'prev' : 'next')
    selectedAgentId.value = agentId
  }

  // Goes round at both ends. The way is passed along because from the last card to the first the
  // places alone would say `prev`.
  function selectAdjacent(offset: -1 | 1): void {
    const count = presets.value.length
    if (count > 1)
      select(presets.value[(shownIndex.value + offset + count) % count]!.agentId, offset < 0 ? 'prev' : 'next')
  }

  function show(progress: Progress): void {
    stage.value = { kind: 'running', progress }
    if (progress.phase === 'preset') select(progress.agentId, 'next')
    if (progress.phase === 'completed') select(presets.value.at(-1)?.agentId, 'next')
  }

  /** What the host has told and the user has not seen yet. */
  let told: Progress[] = []
  // The passes of `greetAll` are chained on this promise, so two of them never show cards at once,
  // and `start` can wait for the last one.
  let greeting = Promise.resolve()
  // Takes reports from the queue until it is empty, including those that arrive during a pause.
  // Only colleagues hold the queue up; other phases are shown and passed over at once.
  async function greetAll(): Promise<void> {
    for (let next = told.shift(); next; next = told.shift()) {
      show(next)
      if (next.phase === 'preset')
        await new Promise((resolve) => {
          setTimeout(resolve, GREETING_MS)
        })
    }
  }
  let isAsking = false
  // Reports count from the moment of the request until its answer; earlier and later ones are
  // dropped.
  function follow(progress: Progress): void {
    if (!isAsking) return
    told.push(progress)
    // A length of 1 means that the queue was empty and may have nobody to read it. With more in
    // it, a pass is already due. Should a pass in its pause take this report as well, the one
    // chained here finds nothing and ends.
    if (told.length === 1) greeting = greeting.then(greetAll)
  }

  // Asks the host for everybody at once, lets the waiting cards be seen, and ends in `ready` or
  // `failed`. Failures are caught and told here, so the caller need not handle a rejection.
  async function start({ agentId, nickname, avatar }: Newcomer): Promise<void> {
    if (stage.value.kind === 'running') return
    stopCountdown()
    const presetAgents = buildInstallList(presets.value)
    const buildResult = (id: string, agents: readonly AgentRecord[]): InitializationResult => ({
      agentId: id,
      nickname,
      avatar,
      selectedCampName: OMNI_MAIN_AGENT_PROFILE.agentName,
      agents,
    })
    const begun: Progress = { phase: 'main', agentId: MAIN_AGENT_ID, current: 0, total: presetAgents.length }
    stage.value = { kind: 'running', progress: begun }
    // Must be set before the request is made, or the first reports would be lost.
    isAsking = true
    select(presets.value[0]?.agentId, 'next')
    try {
      const { mainAgentInitComplete } = launcher()
      if (!mainAgentInitComplete) throw new Error('当前客户端桥接未更新，请重启客户端后再试')
      if (presetAgents.length === 0) throw new Error('缺少官方预置助手配置')
      const answer = await expectAnswer(
        mainAgentInitComplete({
          agentId,
          nickname,
          avatar,
          mainAgentProfile: { ...OMNI_MAIN_AGENT_PROFILE },
          presetAgents,
        }),
        '默认助手安装失败',
      ).finally(() => {
        isAsking = false
      })
      // The answer may overtake the cards: with three still waiting, this takes up to 2.4 s.
      // Nothing more can join the queue, as `isAsking` is off by now.
      await greeting
      if (answer.warning) toast.warning(answer.warning)
      show({
        phase: 'completed',
        agentId: presetAgents.at(-1)!.agentId!,
        current: presetAgents.length,
        total: presetAgents.length,
      })
      // The host may answer with another id for the main agent; without one, the id that was sent
      // stands.
      stage.value = { kind: 'ready', result: buildResult(answer.agentId || agentId, answer.agents ?? []) }
      beginCountdown()
    } catch (error) {
      const reason = describeFailure(error, '默认助手安装失败')
      // Needed here too: the two errors thrown before the request never reach its `finally`.
      isAsking = false
      // Jumps to the newest report that was not shown, so the failed stage keeps how far the host
      // had come. Emptying the queue ends a pass that is still in its pause.
      const last = told.at(-1)
      told = []
      if (last) show(last)
      const failed: Stage = {
        kind: 'failed',
        progress: stage.value.kind === 'running' ? stage.value.progress : begun,
        reason,
      }
      stage.value = failed
      toast.error(reason)
      // The user may have started again while the status was being asked for. Then the stage is
      // another object, and this late answer must not overwrite it.
      if ((await isMainAgentReady()) && stage.value === failed)
        stage.value = { ...failed, result: buildResult(agentId, []) }
    }
  }

  // ---- the way into the workbench

  const stopCountdown = () => clearInterval(countdown)
  // `start` can still be waiting when the scope is disposed; a countdown begun after that would
  // have nobody to stop it.
  let isDisposed = false
  function beginCountdown(): void {
    stopCountdown()
    secondsLeft.value = JOURNEY_SECONDS
    if (!isDisposed)
      countdown = setInterval(() => {
        if (--secondsLeft.value <= 0) complete()
      }, 1000)
  }
  // Serves both the countdown and the user. Stopping the clock first keeps it from finishing a
  // second time, and without a result, as while running, nothing is handed over.
  function complete(): void {
    stopCountdown()
    if ('result' in stage.value && stage.value.result) finish(stage.value.result)
  }

  const release = launcher().onMainAgentInitProgress?.(follow)
  // Outside a scope there is nothing to hook into, and the listener then stays registered.
  if (getCurrentScope())
    onScopeDispose(() => {
      isDisposed = true
      stopCountdown()
      release?.()
    })

  return {
    stage,
    roster,
    shownIndex,
    direction,
    secondsLeft,
    select,
    selectAdjacent,
    start,
    complete,
    percent: computed(() => readPercent(stage.value)),
    shown: computed(() => roster.value[shownIndex.value]),
    /** The list that the client brings; a first run must not wait for the network. */
    async load() {
      presets.value = (await loadMainAgentPresetConfig({ useRemote: false })).presets
      select(presets.value[0]?.agentId, 'next')
    },
  }
}
