// The gateway's end of the connection between its browser tool and the user's own Chrome.
import { createChromeWatch } from './chrome-detection.js'
import { createCoordinator } from './coordinator.js'

const PREFIX = 'quelvar.browser.'
/** Another profile is a browser of the gateway's own, which nobody has to share. */
const isForUsersChrome = ({ toolName, params }) => toolName === 'browser' && ['', 'user'].includes(String(params?.profile ?? ''))

export default {
  id: 'quelvar-browser',
  register(api) {
    const readChrome = createChromeWatch()
    const coordinator = createCoordinator({ requestBrowser: api.requestBrowser, changed: () => api.broadcast(`${PREFIX}changed`, {}) })
    const method = (name, run, scope) => api.registerGatewayMethod(PREFIX + name, async (params) => (await run(params ?? {})) ?? { ok: true }, { scope })

    method('state', async () => ({ ...coordinator.state(), chrome: await readChrome() }), 'operator.read')
    method('connection', ({ connected }) => coordinator.setConnected(connected), 'operator.write')
    method('release', ({ key }) => coordinator.release(key), 'operator.write')
    method('preview', ({ runKey }) => coordinator.startPreview(runKey), 'operator.write')
    method('preview-end', ({ id }) => coordinator.endPreview(id), 'operator.write')
    method('cancel', ({ runKey }) => coordinator.cancel(runKey), 'operator.write')

    api.on('before_tool_call', async (event, context) => {
      if (!isForUsersChrome(event)) return undefined
      const chrome = await readChrome()
      const blockReason = !chrome.installed ? '本机没有安装 Google Chrome。请改用其他可用的工具，不要求用户安装。'
        : !chrome.supported ? `本机的 Chrome ${chrome.version} 不支持连接（需要 144 或更高版本）。请改用其他可用的工具，不要求用户升级。`
          : await coordinator.enter({ params: event.params ?? {}, toolCallId: event.toolCallId, context })
      return blockReason ? { block: true, blockReason } : undefined
    })
    api.on('after_tool_call', async (event, context) => {
      if (!isForUsersChrome(event)) return
      await coordinator.leave({ toolCallId: event.toolCallId, context, failure: event.error ? String(event.error) : '' })
    })
    api.on('agent_end', (event, context) => coordinator.endRun(context, event))
    api.onStop(() => coordinator.stop())
  },
}
