import { channels, type Channels } from '#bridge/index.ts'
import { channelOf, type AskingPage, type Handlers } from '#bridge/table.ts'
import type { Sender } from '#shell/index.ts'
import { contentHandlers } from '../agents/contentHandlers.ts'
import { agentHandlers } from '../agents/handlers.ts'
import { modelHandlers } from '../agents/modelHandlers.ts'
import { packageHandlers } from '../agents/packageHandlers.ts'
import { skillHandlers, unlistedSkillHandlers } from '../skills/skillHandlers.ts'
import { channelHandlers } from '../channels/handlers.ts'
import { forwardVoiceAudio } from '../chat/dictation.ts'
import { chatHandlers } from '../chat/handlers.ts'
import { configHandlers } from '../config/handlers.ts'
import { gatewayHandlers } from '../gateway/handlers.ts'
import { cronHandlers } from '../cron/handlers.ts'
import { desktopHandlers } from '../desktop/handlers.ts'
import { runtimeHandlers } from '../runtime/handlers.ts'
import { onPageMessage } from '../core/announce.ts'
import { messageOf } from '../core/failures.ts'
import { noteLossByClosing, requestMainWindowResize } from './mainWindow.ts'
import { coreHandlers, openDashboard } from './platformChannels.ts'
import { shell } from '../core/shellAccess.ts'

/** One handler for every request of the bridge: a missing one does not compile. */
const handlers: Handlers<Channels> = {
  ...coreHandlers,
  ...configHandlers,
  ...gatewayHandlers,
  ...desktopHandlers,
  ...runtimeHandlers,
  ...agentHandlers,
  ...modelHandlers,
  ...contentHandlers,
  ...packageHandlers,
  ...skillHandlers,
  ...channelHandlers,
  ...chatHandlers,
  ...cronHandlers,
}

/** Whatever document the window shows, only the client's own page is answered. */
function refuseStrangers(sender: Sender): void {
  if (!sender.isClientPage) throw new Error('只有客户端页面可以使用此功能')
}

/** The page shows what a request failed with, so that has to be a sentence for people. */
async function answerInWords(answer: () => unknown): Promise<unknown> {
  try {
    return await answer()
  } catch (error) {
    throw Object.assign(new Error(messageOf(error), { cause: error }), {
      code: (error as { code?: unknown } | undefined)?.code,
    })
  }
}

const askingPage = (sender: Sender): AskingPage => ({
  id: sender.id,
  send: (channel, ...payload) => sender.send(channel, ...payload),
  isGone: () => sender.isDestroyed(),
  onGone: (listener) => sender.onDestroyed(listener),
})

/** Registers every channel, before the window exists. */
export function registerChannels(): void {
  for (const [name, entry] of Object.entries(channels)) {
    if (entry.kind !== 'request') continue
    const handler = handlers[name as keyof typeof handlers] as (...args: unknown[]) => unknown
    shell().channels.handle(channelOf(name, entry), (sender, ...args: unknown[]) => {
      refuseStrangers(sender)
      return answerInWords(() => (entry.fromPage ? handler(askingPage(sender), ...args) : handler(...args)))
    })
  }
  onPageMessage('resize', (wish) => void requestMainWindowResize(wish ?? {}))
  onPageMessage('noteLossByClosing', noteLossByClosing)
  onPageMessage('voiceAsrSendAudio', forwardVoiceAudio)
  for (const [channel, handler] of Object.entries({
    ...unlistedSkillHandlers,
    'launcher:open-dashboard': openDashboard,
  })) {
    shell().channels.handle(channel, (sender, argument: never) => {
      refuseStrangers(sender)
      return answerInWords(() => handler(argument))
    })
  }
}
