/*
 * Offers a client update that the user may put off, by itself at most once per known version and
 * session, and again whenever an entry or card is clicked. The version check and the flow's state
 * feed computed flags; a watcher on them waits for its turn and opens the question. A yes goes
 * down the same path as a click, which installs, opens the directory or starts the download
 * through the flow. The version key ties the parts together: a prompt or a dismissed card counts
 * for that key alone, so a newer version is offered afresh.
 */
import { computed, createApp, nextTick, onScopeDispose, ref, toValue, watch } from 'vue'
import type { MaybeRefOrGetter } from 'vue'
import { toast } from '../look/toast.ts'
import type { Localize } from '../launcher/messages.ts'
import { useUserStore } from '../session/user.ts'
import { useUpdateFlow } from './updateFlow.ts'
import type { UpdateQuestion } from './updateTexts.ts'

const SESSION_MARK = 'quelvar.optional-update.prompted:'

/**
 * Without `takeTurn` the question opens at once and `isStillWanted` is not consulted.
 */
export type WorkbenchUpdatesOptions = {
  /** "windows" or "mac" */
  platform: MaybeRefOrGetter<string>
  localize: Localize
  /** A client poll has been applied, and the workbench is there for the user. */
  isReady: MaybeRefOrGetter<boolean>
  /** Opens what comes by itself once nothing else stands over the workbench, if it is still wanted then. */
  takeTurn?: (open: () => Promise<unknown>, isStillWanted: () => boolean) => Promise<unknown>
}

/** The workbench's client updates: the flow itself, and the ways to offer an update that may be put off. */
export function useWorkbenchUpdates({
  platform,
  localize,
  isReady,
  takeTurn = (open) => open(),
}: WorkbenchUpdatesOptions) {
  const user = useUserStore()
  // `downloaded` may only be called after `useUpdateFlow` has returned, since the dialog reads
  // `flow` and `updateDownloadState`, which are not initialised before that.
  const flow = useUpdateFlow({
    platform,
    localize,
    noInstallerHint: '当前客户端暂不支持自动更新，请重启客户端后重试',
    announce: { failure: toast.error, downloaded: () => void showUpdateDownloadedDialog() },
  })
  const {
    updateDownloadState,
    usesMacAutoUpdate,
    currentUpdateVersionKey,
    updateDownloading,
    updateInstalling,
    updateDownloaded,
  } = flow

  const optionalUpdatePromptVisible = ref(false)
  // Holds a version key instead of a flag, so the card returns as soon as the current key differs.
  // It starts out as '', which also keeps the card hidden while the current key is empty.
  const dismissedOptionalUpdateCardKey = ref('')
  const promptedOptionalUpdateVersionKeys = new Set<string>()

  const optionalUpdateLatestVersion = computed(() => user.versionCheck.latestVersion.trim())
  const showOptionalUpdateEntry = computed(
    () => user.versionCheck.hasUpdate && !flow.forceUpdateRequired.value && flow.canStartUpdate.value,
  )
  const optionalUpdateCardVisible = computed(
    () => showOptionalUpdateEntry.value && dismissedOptionalUpdateCardKey.value !== currentUpdateVersionKey.value,
  )
  // Stricter than the entry: a download that runs or has finished stops the prompt from opening by
  // itself, while a click can still lead on from there.
  const optionalUpdateAutoPromptEligible = computed(
    () =>
      showOptionalUpdateEntry.value &&
      toValue(isReady) &&
      !updateInstalling.value &&
      !updateDownloading.value &&
      !updateDownloaded.value,
  )

  function hasPromptedOptionalUpdateInCurrentSession(versionKey: string): boolean {
    // Two answers in one line: an empty key gives false, a key already in the set gives true
    // without touching storage.
    if (versionKey === '' || promptedOptionalUpdateVersionKeys.has(versionKey)) return versionKey !== ''
    try {
      // The set is lost when the page reloads, session storage is not; a hit is copied into the
      // set below.
      if (sessionStorage.getItem(SESSION_MARK + versionKey) !== '1') return false
    } catch {
      // Browsers may refuse access to storage by throwing. That counts as not prompted yet.
      return false
    }
    promptedOptionalUpdateVersionKeys.add(versionKey)
    return true
  }
  function markOptionalUpdatePromptedInCurrentSession(versionKey: string): void {
    if (versionKey === '') return
    // The set comes first, so the key is remembered even if the storage call throws.
    promptedOptionalUpdateVersionKeys.add(versionKey)
    try {
      sessionStorage.setItem(SESSION_MARK + versionKey, '1')
    } catch {
      // The set alone keeps the prompt from coming back while the workbench is open.
    }
  }

  let withdrawQuestion: (() => void) | undefined
  onScopeDispose(() => withdrawQuestion?.())
  // Resolves with the first answer given; later calls of `resolve` change nothing. The dialog
  // stays mounted after the answer until it reports that it has closed.
  async function ask(question: UpdateQuestion): Promise<boolean> {
    const { default: UpdateQuestionDialog } = await import('./UpdateQuestion.vue')
    return new Promise((resolve) => {
      const dialog = createApp(UpdateQuestionDialog, { question, onAnswer: resolve, onClosed: () => dialog.unmount() })
      withdrawQuestion = () => {
        // Settles the promise before the dialog goes. Otherwise the caller would wait forever and
        // its `finally` would never reset the visible flag.
        resolve(false)
        dialog.unmount()
      }
      // Runs for both ways of unmounting, so disposing the scope later does not unmount the same
      // app twice.
      dialog.onUnmount(() => {
        withdrawQuestion = undefined
      })
      dialog.mount(document.createElement('div'))
    })
  }

  /** True when the user wants the update. */
  async function showOptionalUpdatePromptDialog(): Promise<boolean> {
    // A second call while the question is open counts as a no, so it cannot start a download of
    // its own.
    if (optionalUpdatePromptVisible.value) return false
    // Before it opens: whatever becomes of the dialog, it does not come back by itself.
    markOptionalUpdatePromptedInCurrentSession(currentUpdateVersionKey.value)
    optionalUpdatePromptVisible.value = true
    const version = optionalUpdateLatestVersion.value
    try {
      // "1.4.0" is shown as "v1.4.0"; "V2.0" and an empty version stay as they are.
      return await ask({
        title: '发现新版本',
        version: version && !/^v/i.test(version) ? `v${version}` : version,
        lines: usesMacAutoUpdate.value
          ? ['确认后会开始下载并自动安装新版本。']
          : ['确认后会开始下载新版安装包。', '下载完成后你可以立即安装，或稍后手动处理。'],
        releaseNotes: flow.resolvedUpdateReleaseNotes.value,
        confirmText: usesMacAutoUpdate.value ? '立即更新' : '立即下载',
      })
    } finally {
      // Also reached when loading the dialog fails, so a later click can ask again.
      optionalUpdatePromptVisible.value = false
    }
  }

  async function showUpdateDownloadedDialog(): Promise<void> {
    if (updateDownloadState.filePath === '' && !updateDownloaded.value) return
    // Read once before asking, so that the action after a yes matches the text the user agreed to,
    // even if the value changes meanwhile.
    const isAuto = flow.supportsCurrentInstallAction.value
    const isConfirmed = await ask({
      title: isAuto ? '立即更新' : '下载完毕',
      lines: isAuto
        ? [
            '新版本已经准备就绪。',
            '确认后客户端会自动关闭并继续安装。',
            // An installer ends the gateway, too.
            '关闭后，正在进行的任务可能会中断。',
          ]
        : ['安装包已经下载完毕。', '你也可以稍后手动完成安装。'],
      releaseNotes: flow.resolvedUpdateReleaseNotes.value,
      place: isAuto ? '' : updateDownloadState.fileName || updateDownloadState.filePath,
      confirmText: isAuto ? '立即更新' : '打开下载目录',
    })
    if (isConfirmed) await (isAuto ? flow.handleInstallDownloadedUpdate() : flow.handleOpenDownloadedUpdateDirectory())
  }

  /** The entry in the side bar and the card in the chat. */
  async function handleUpdateEntryClick({
    promptBeforeDownload = true,
  }: { promptBeforeDownload?: boolean } = {}): Promise<void> {
    if (updateInstalling.value) return toast.info('正在准备安装，请稍候')
    // A finished download comes before the question: it is installed or its directory opened, with
    // nothing fetched again.
    if (await flow.ensureDownloadedUpdateStillAvailable()) {
      return flow.supportsCurrentInstallAction.value
        ? flow.handleInstallDownloadedUpdate()
        : flow.handleOpenDownloadedUpdateDirectory()
    }
    if (updateDownloading.value) return
    if (promptBeforeDownload && !(await showOptionalUpdatePromptDialog())) return
    await flow.openUpdateDownloadUrl({ autoInstallAfterDownload: usesMacAutoUpdate.value, showDownloadedPrompt: false })
  }

  // Checked before queueing and handed on as `isStillWanted`, because a click may have prompted
  // for this version while the offer waited.
  const isOfferDue = () =>
    optionalUpdateAutoPromptEligible.value &&
    !optionalUpdatePromptVisible.value &&
    !hasPromptedOptionalUpdateInCurrentSession(currentUpdateVersionKey.value)
  async function maybeShowOptionalUpdatePrompt(): Promise<void> {
    if (!isOfferDue()) return
    // Stays false if the turn never opens the question, and then nothing is downloaded.
    let isWanted = false
    await takeTurn(async () => {
      isWanted = await showOptionalUpdatePromptDialog()
    }, isOfferDue)
    if (isWanted) await handleUpdateEntryClick({ promptBeforeDownload: false })
  }
  // The key is watched too, as a newer version can arrive while eligibility stays true.
  // `immediate` covers an update already known at setup.
  watch(
    [optionalUpdateAutoPromptEligible, currentUpdateVersionKey],
    () => void nextTick(maybeShowOptionalUpdatePrompt),
    { immediate: true },
  )

  return {
    ...flow,
    optionalUpdatePromptVisible,
    dismissedOptionalUpdateCardKey,
    promptedOptionalUpdateVersionKeys,
    optionalUpdateLatestVersion,
    showOptionalUpdateEntry,
    optionalUpdateCardVisible,
    optionalUpdateAutoPromptEligible,
    hasPromptedOptionalUpdateInCurrentSession,
    markOptionalUpdatePromptedInCurrentSession,
    showOptionalUpdatePromptDialog,
    showUpdateDownloadedDialog,
    handleUpdateEntryClick,
    maybeShowOptionalUpdatePrompt,
    // Passes no arguments on, so a click event cannot be taken for the options.
    openOptionalUpdateCard: () => handleUpdateEntryClick(),
    dismissOptionalUpdateCard: () => {
      dismissedOptionalUpdateCardKey.value = currentUpdateVersionKey.value
    },
  }
}
