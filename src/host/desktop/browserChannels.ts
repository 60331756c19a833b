/*
 * Answers the page's browser requests and turns the gateway's screenshot files into data URLs. One
 * connection service is built at the first request that needs it and shared from then on; `reply`
 * fetches it, runs the action and wraps the outcome. State changes travel the other way, from the
 * service through `announce`. Suspending goes past `reply`, so that no service is built merely to
 * be stopped.
 */
import fs from 'node:fs'
import path from 'node:path'
import type { desktopChannels } from '#bridge/desktop.ts'
import type { Handlers } from '#bridge/table.ts'
import { readRecord, readText } from '#shared/values.ts'
import { refreshBrowserWorkspaceRoutingRules } from '../config/ruleInjection.ts'
import { loadDiriDuzuRuntimeConfig, updateRuntimeConfig } from '../config/runtimeConfig.ts'
import { announce } from '../core/announce.ts'
import { answer } from '../core/answer.ts'
import { clientPaths } from '../core/clientHome.ts'
import { machine } from '../core/machine.ts'
import { isSafeChildPath } from '../core/paths.ts'
import { shell } from '../core/shellAccess.ts'
import { onGatewayBrowserChange, requestGatewayControlRpc } from '../gateway/controlConnection.ts'
import { resolveChromeMcpEntry } from '../runtime/environment.ts'
import { collectAgentWorkspaceInjectionRefreshRoots } from '../runtime/workspaceRules.ts'
import { BrowserConnectionService, SETUP_URL } from './browserConnection.ts'

/**
 * 12 × 1,048,576 = 12,582,912 bytes; a file of exactly this size still passes.
 */
const MAX_IMAGE_BYTES = 12 * 1024 * 1024
const IMAGE_TYPES: Readonly<Record<string, string>> = {
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
}

/** The gateway says where it put a screenshot. Only a picture in its own folder for these is read. */
export async function readBrowserImage(named: string): Promise<string> {
  // Both paths are resolved first, so a link inside the folder is judged by where it leads. A
  // missing file already fails here.
  const [folder, file] = await Promise.all(
    [path.join(clientPaths().DIRIDUZU_HOME, 'media', 'browser'), named].map((place) => fs.promises.realpath(place)),
  )
  // Judged by the resolved file's extension in lower case, so `a.PNG` counts as PNG; the content
  // is not looked at.
  const type = IMAGE_TYPES[path.extname(file!).toLowerCase()]
  if (!type || file === folder || !isSafeChildPath(folder!, file!)) throw new Error('浏览器截图路径无效')
  const stats = await fs.promises.stat(file!)
  // Checked before reading, so an oversized file never gets into memory.
  if (!stats.isFile() || stats.size > MAX_IMAGE_BYTES) throw new Error('浏览器截图过大')
  return `data:${type};base64,${await fs.promises.readFile(file!, 'base64')}`
}

let browserConnectionService: BrowserConnectionService | undefined

function getBrowserConnectionService(): BrowserConnectionService {
  if (browserConnectionService) return browserConnectionService
  const service = new BrowserConnectionService({
    rpc: requestGatewayControlRpc,
    mcpEntry: resolveChromeMcpEntry(),
    platform: machine().platform,
    clipboard: shell().clipboard,
    publish: (state) => announce('onBrowserState', state),
    readImage: readBrowserImage,
  })
  // Reached once, as later calls return early; a second subscription would refresh twice for each
  // event. After a stop the events do nothing, because refresh then only returns the snapshot.
  onGatewayBrowserChange(() => service.refresh())
  return (browserConnectionService = service)
}

/**
 * Does nothing before the first use. It ends the polling but does not detach Chrome.
 */
export const stopBrowserConnection = (): void => browserConnectionService?.stop()

/** The gateway may have been configured before its browser plugin came, and workspaces before the rules for it. */
function prepareGateway(): void {
  // The empty change is there for what updateRuntimeConfig does around it; an empty configuration
  // is left untouched.
  if (Object.keys(loadDiriDuzuRuntimeConfig()).length > 0) updateRuntimeConfig(() => {})
  refreshBrowserWorkspaceRoutingRules(collectAgentWorkspaceInjectionRefreshRoots())
}

/**
 * The service is fetched inside the callback, so a failure to build it is handled like a failure
 * of the action.
 */
const reply = <Data>(act: (service: BrowserConnectionService) => Data | Promise<Data>) =>
  answer(async () => ({ data: await act(getBrowserConnectionService()) }), {}, '浏览器操作失败')
const runKeyOf = (run: unknown) => readText(readRecord(run).runKey)

/**
 * Derived from the bridge's own list: the keys that begin with `browser`.
 */
type BrowserRequests = Extract<keyof typeof desktopChannels, `browser${string}`>
export const browserHandlers: Handlers<Pick<typeof desktopChannels, BrowserRequests>> = {
  browserStart: () =>
    reply((service) => {
      // Comes before the start, so a failed preparation leaves the polling off.
      prepareGateway()
      return service.start()
    }),
  browserState: () => reply((service) => service.refresh()),
  browserSuspend() {
    stopBrowserConnection()
    return { success: true, data: true }
  },
  browserConnect: () => reply((service) => service.connect()),
  browserDisconnect: () => reply((service) => service.disconnect()),
  browserOpenSetup: () => reply((service) => service.setup()),
  browserCopyAddress: () =>
    reply(async () => {
      await shell().clipboard.writeText(SETUP_URL)
      return true as const
    }),
  // Without a run key, focus brings Chrome itself to the front.
  browserFocus: (run) => reply((service) => service.focus(runKeyOf(run))),
  browserCancel: (run) => reply((service) => service.cancel(runKeyOf(run))),
  browserScreenshot: (run) => reply((service) => service.screenshot(runKeyOf(run))),
}
