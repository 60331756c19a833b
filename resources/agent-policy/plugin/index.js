// Tells every agent what holds while the client looks after it, whatever its own workspace files say.
import fs from 'node:fs'
import path from 'node:path'

const readRule = (name) => fs.readFileSync(new URL(`rules/${name}.md`, import.meta.url), 'utf8').trim()

/** An agent from the market gets a new workspace with each upgrade. */
function isMarketAgent(workspace) {
  if (!workspace) return false
  try {
    return JSON.parse(fs.readFileSync(path.join(workspace, 'quelvar.json'), 'utf8')).agentMarket?.source === 'official-market'
  } catch {
    return false
  }
}

/** The browser plugin ships beside this one and knows how to look for Chrome. */
async function watchChrome() {
  try {
    return (await import('../../browser/plugin/chrome-detection.js')).createChromeWatch()
  } catch {
    return async () => ({ installed: false })
  }
}

/** Other rules send agents here to learn whether the user's own browser can be used. */
const describeBrowser = ({ installed, supported, version }) => `## 浏览器能力说明

${!installed ? '本机没有检测到 Google Chrome，`browser` 工具不能连接用户的浏览器。请使用其他可用的工具。'
    : !supported ? `本机的 Chrome（${version}）低于 144，不支持本地连接。请使用其他可用的工具，不要求用户升级。`
      : `本机已安装 Chrome${version ? `（${version}）` : ''}，支持本地连接。调用 \`browser\` 工具时带上 \`profile="user"\` 和 \`target="host"\`；尚未连接时，调用会等待用户在客户端中完成连接。`}`

export default {
  id: 'quelvar-agent-policy',
  async register(api) {
    const readChrome = await watchChrome()
    const service = readRule('background-service')
    const upgrade = readRule('market-agent-upgrade')
    api.on('before_prompt_build', async (_event, context) => ({
      appendSystemContext: [service, describeBrowser(await readChrome()), ...(isMarketAgent(context?.workspaceDir) ? [upgrade] : [])].join('\n\n'),
    }))
  },
}
