/*
 * Turns loosely typed answers of the server into the user record that the session keeps. The small
 * readers take an unknown value and return one of a fixed type, so a missing or odd field ends as
 * a default instead of an error. createUserState builds its defaults partly with the same readers,
 * called with undefined. resolveLogin joins the readers with the present record and returns a
 * partial record; it changes nothing itself.
 */
import { isRecord, readFirstText, readList, readNumber, readRecord, readText } from '#shared/values.ts'
import type { UnknownRecord } from '#shared/values.ts'
import { resolveAppBuild, resolveAppVersion, resolveLlmApiBaseUrl } from '../launcher/buildValues.ts'
import { normalizeReleaseNotes } from '../text/releaseNotes.ts'

export type ModelInputKind = 'text' | 'image' | 'document'

export type Onboarding = {
  version: string
  welcomeSeen: boolean
  tourCompleted: boolean
  checklistCollapsed: boolean
  completedTasks: string[]
}

/**
 * Derived from the factory below, so a field added there is part of the type at once. That is why
 * fields starting as null, an empty list or an empty text carry a cast where they may later hold
 * more.
 */
export type UserState = ReturnType<typeof createUserState>

/** The signed-out record. A session is signed in when its token is not empty. */
export const createUserState = () => ({
  token: '',
  userId: '' as string | number,
  username: '',
  nickname: '',
  avatar: '',
  /** What the user set in this client; it wins over the server's values. */
  profileOverride: { nickname: '', avatar: '' },
  phone: '',
  isCreator: false,
  isNewUser: false,
  needProfileConfig: false,
  inviteCode: '',
  llmApiKey: '',
  llmApiKeyPrefix: '',
  availableRewardPoints: 0,
  expiringPoints7Days: null as number | null,
  expiryBalanceSource: null as 'poll' | 'overview' | null,
  unreadSystemCount: 0,
  imSingleUnreadCount: 0,
  imGroupUnreadCount: 0,
  versionCheck: readVersionCheck(undefined),
  llmApiBaseUrl: resolveLlmApiBaseUrl(),
  llmModelName: '',
  llmModelInput: [] as ModelInputKind[],
  llmContextWindow: 0,
  llmMaxTokens: 0,
  /** Client version and build that wrote this record; another one signs out. */
  appVersion: resolveAppVersion(),
  appBuild: resolveAppBuild(),
  clientConfig: readClientConfig(undefined),
  guidePages: [] as unknown[],
  onboarding: createOnboarding(''),
})

export const createOnboarding = (version: string): Onboarding => ({
  version: version.trim(),
  welcomeSeen: false,
  tourCompleted: false,
  checklistCollapsed: false,
  completedTasks: [],
})

/** The digits at the start of a value: "128k" is 128. */
const readLeadingInteger = (value: unknown): number => Number.parseInt(String(value ?? '').trim(), 10)

/**
 * Zero is a valid count here and stops the search, while text without leading digits gives NaN,
 * which fails the comparison, and negatives are passed over. readCount('-3', '7') is 7,
 * readCount(0, 7) is 0, and with nothing usable the result is 0.
 */
export function readCount(value: unknown, fallback: unknown): number {
  const count = [readLeadingInteger(value), readLeadingInteger(fallback)].find((number) => number >= 0)
  return count ?? 0
}

/**
 * Takes the first candidate above zero, so the order of the arguments is their priority. A 0
 * counts as "not stated": readPositiveInteger(0, 'none', '4096') is 4096.
 */
export function readPositiveInteger(...candidates: unknown[]): number {
  return candidates.map(readLeadingInteger).find((number) => number > 0) ?? 0
}

const FLAG_WORDS = new Map([
  ['true', true],
  ['1', true],
  ['yes', true],
  ['y', true],
  ['false', false],
  ['0', false],
  ['no', false],
  ['n', false],
])

/**
 * A word outside the table leaves the choice to the fallback. The ?? matters: with || a recognised
 * "no" would be lost to a fallback of true.
 */
export function readFlag(value: unknown, fallback = false): boolean {
  if (typeof value === 'boolean') return value
  if (typeof value === 'number') return value !== 0
  return (typeof value === 'string' ? FLAG_WORDS.get(value.trim().toLowerCase()) : undefined) ?? fallback
}

/**
 * The wide type lets includes() take any string, while satisfies still checks the spelling of each
 * kind.
 */
const INPUT_KINDS: readonly string[] = ['text', 'image', 'document'] satisfies ModelInputKind[]

/**
 * Accepts a list or a text with any separators: "Image, audio" gives the words Image and audio,
 * audio is dropped, and the result is ['text', 'image'].
 */
export function readModelInputKinds(value: unknown): ModelInputKind[] {
  const words = typeof value === 'string' ? value.split(/[^a-z]+/i) : readList(value)
  const kinds = words
    .map((word) => readText(word).toLowerCase())
    .filter((word) => INPUT_KINDS.includes(word)) as ModelInputKind[]
  // A model that takes images is held to take text too, so text is put in front when it was not
  // named.
  if (kinds.includes('image') && !kinds.includes('text')) kinds.unshift('text')
  return [...new Set(kinds)]
}

/**
 * The first field that names a known kind wins, so explicit lists go before the yes/no image
 * flags, and the present kinds serve when neither is given.
 */
function resolveModelInput(payload: UnknownRecord, current: ModelInputKind[]): ModelInputKind[] {
  const { modelInput, llmModelInput, modelInputs, modalities, modelModalities } = payload
  for (const candidate of [modelInput, llmModelInput, modelInputs, modalities, modelModalities]) {
    const kinds = readModelInputKinds(candidate)
    if (kinds.length > 0) return kinds
  }
  const { supportsImage, modelSupportsImage, supportVision, vision } = payload
  const flag = [supportsImage, modelSupportsImage, supportVision, vision].find(
    (candidate) => typeof candidate === 'boolean',
  )
  // Compared with undefined because false is an answer too: it means text alone, and a later true
  // is not looked at.
  if (flag !== undefined) return flag ? ['text', 'image'] : ['text']
  return readModelInputKinds(current)
}

const modelRecords = (payload: UnknownRecord) => [payload.model, payload.modelMeta, payload.modelConfig].map(readRecord)

/**
 * The payload's own fields go before the nested model records, and the fallback comes last.
 * Without any positive number the result is 0, which stands for "unknown".
 */
export const resolveContextWindow = (payload: UnknownRecord, fallback = 0): number =>
  readPositiveInteger(
    payload.contextWindow,
    payload.modelContextWindow,
    payload.llmContextWindow,
    payload.maxContextTokens,
    payload.contextTokens,
    ...modelRecords(payload).map((model) => model.contextWindow),
    readRecord(payload.modelSpec).availableContextTokens,
    fallback,
  )

export const resolveMaxTokens = (payload: UnknownRecord, fallback = 0): number =>
  readPositiveInteger(
    payload.maxTokens,
    payload.modelMaxTokens,
    payload.llmMaxTokens,
    payload.outputMaxTokens,
    ...modelRecords(payload).map((model) => model.maxTokens),
    fallback,
  )

export function readVersionCheck(value: unknown) {
  const check = readRecord(value)
  return {
    hasUpdate: Boolean(check.hasUpdate),
    forceUpdate: Boolean(check.forceUpdate),
    latestVersion: readText(check.latestVersion),
    buildNumber: readNumber(check.buildNumber),
    downloadUrl: readText(check.downloadUrl),
    releaseNotes: normalizeReleaseNotes(check.releaseNotes),
    updateMode: (readText(check.updateMode).toLowerCase() === 'auto' ? 'auto' : 'manual') as 'auto' | 'manual',
  }
}

/**
 * Only a real boolean moves a switch; a text such as "true" leaves the default, which is off for
 * checkIn and on for invite.
 */
export function readClientConfig(value: unknown) {
  const config = readRecord(value)
  const features = readRecord(config.features)
  const readSwitch = (feature: unknown, fallback: boolean) => {
    const { enabled } = readRecord(feature)
    return { enabled: typeof enabled === 'boolean' ? enabled : fallback }
  }
  return {
    configVersion: readText(config.configVersion),
    serverTime: readText(config.serverTime),
    features: { checkIn: readSwitch(features.checkIn, false), invite: readSwitch(features.invite, true) },
  }
}

/**
 * A stored version goes before the one passed in. Task names are kept once each, and empty ones
 * are dropped.
 */
export function readOnboarding(value: unknown, version: string): Onboarding {
  if (!isRecord(value)) return createOnboarding(version)
  return {
    version: readText(value.version) || version.trim(),
    welcomeSeen: Boolean(value.welcomeSeen),
    tourCompleted: Boolean(value.tourCompleted),
    checklistCollapsed: Boolean(value.checklistCollapsed),
    completedTasks: [...new Set(readList(value.completedTasks).map(readText).filter(Boolean))],
  }
}

/** What a login payload or a user record of the server makes of the current session. */
export function resolveLogin(current: UserState, payload: UnknownRecord): Partial<UserState> {
  const override = current.profileOverride
  const { userId } = payload
  // Fields not listed here, such as the unread counts, stay out of the result. Token, username,
  // phone and invite code come from the payload alone, so a payload without them does not keep the
  // present ones; buildMergedUserPayloadFromServer therefore lays the present values under a
  // partial answer first. Nickname, avatar, API key and model name do fall back to the current
  // record.
  return {
    token: readText(payload.token),
    userId: typeof userId === 'string' || typeof userId === 'number' ? userId : '',
    username: readText(payload.username),
    nickname: readFirstText(override.nickname, payload.nickname, current.nickname),
    avatar: readFirstText(override.avatar, payload.avatar, payload.avatarUrl, current.avatar),
    phone: readText(payload.phone),
    isCreator: readFlag('isCreator' in payload ? payload.isCreator : current.isCreator),
    needProfileConfig: Boolean(payload.needProfileConfig),
    inviteCode: readText(payload.inviteCode),
    llmApiKeyPrefix: readText(payload.llmApiKeyPrefix),
    llmApiKey: readFirstText(payload.llmApiKey, current.llmApiKey),
    llmModelName: readFirstText(payload.modelName, payload.llmModelName, current.llmModelName),
    llmModelInput: resolveModelInput(payload, current.llmModelInput),
    llmContextWindow: resolveContextWindow(payload),
    llmMaxTokens: resolveMaxTokens(payload),
    availableRewardPoints: readNumber(payload.availablePoints ?? payload.availableRewardPoints),
    guidePages: readList(payload.guidePages),
  }
}
