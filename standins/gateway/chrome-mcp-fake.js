// Speaks as a Chrome DevTools MCP server does, with pages that exist nowhere. It notes how it was started.
import fs from 'node:fs'
import readline from 'node:readline'

const pages = [{ id: 1, url: 'https://start.example/' }]
let selected = 1
const tools = {
  list_pages: () =>
    `## Pages\n${pages.map((page) => `${page.id}: ${page.url}${page.id === selected ? ' [selected]' : ''}`).join('\n')}`,
  new_page: ({ url }) => {
    selected = pages.push({ id: pages.length + 1, url })
    return 'opened'
  },
  select_page: ({ pageId }) => {
    selected = pageId
    return 'selected'
  },
  take_snapshot: () => `page ${selected}: ${pages[selected - 1].url}`,
  take_screenshot: ({ filePath }) => {
    fs.writeFileSync(filePath, `picture of page ${selected}`)
    return 'saved'
  },
}

if (process.env.CHROME_MCP_FAKE_LOG)
  fs.appendFileSync(
    process.env.CHROME_MCP_FAKE_LOG,
    `${JSON.stringify({ command: process.execPath, args: process.argv.slice(1), env: process.env })}\n`,
  )
for await (const line of readline.createInterface({ input: process.stdin })) {
  const { id, method, params } = JSON.parse(line)
  if (id === undefined) continue
  let result = {}
  if (method === 'tools/call') {
    const tool = tools[params.name]
    result = {
      content: [{ type: 'text', text: tool ? tool(params.arguments) : `no tool ${params.name}` }],
      isError: !tool,
    }
  }
  process.stdout.write(`${JSON.stringify({ jsonrpc: '2.0', id, result })}\n`)
}
