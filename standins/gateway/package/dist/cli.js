import { VERSION } from './version.js'

const HELP = `diriduzu ${VERSION}

  diriduzu gateway run [--port <port>] [--force]   run the gateway in the foreground
  diriduzu gateway status|start|stop|restart|install|uninstall
  diriduzu dashboard [--no-open]                   show the console's address
  diriduzu doctor [--fix]                          look for faults and repair them
  diriduzu agents list|add|set-identity|delete
  diriduzu pairing list|approve
  diriduzu plugins list|registry
  diriduzu memory index [--agent <id>]
  diriduzu --version
`

/** Words, and options with or without a value; an option that comes twice keeps both values. */
export function parseArguments(given, valued) {
  const words = []
  const options = {}
  for (let index = 0; index < given.length; index += 1) {
    const [, name, inline] = /^--([\w-]+)(?:=([\s\S]*))?$/.exec(given[index]) ?? []
    if (!name) { words.push(given[index]); continue }
    const takesValue = valued.includes(name)
    const value = takesValue ? inline ?? given[index += 1] : true
    if (value === undefined) throw new Error(`option --${name} needs a value`)
    options[name] = name in options && takesValue ? [options[name], value].flat() : value
  }
  return { words, options }
}

const VALUED = ['port', 'workspace', 'model', 'bind', 'agent', 'name', 'emoji', 'theme', 'avatar', 'account', 'scenes-port', 'timeout']

export async function runCommandLine(given) {
  try {
    const code = await runCommand(given)
    // The running gateway answers nothing: it stays.
    if (code !== undefined) process.exitCode = code
  } catch (error) {
    process.stderr.write(`${error.message}\n`)
    process.exitCode = 1
  }
}

async function runCommand(given) {
  if (given.includes('--version') || given[0] === '-V') return print(VERSION)
  const { words, options } = parseArguments(given, VALUED)
  const [command, action] = words
  if (!command || command === 'help' || options.help) return print(HELP.trimEnd())
  if (command === 'gateway' && (action === undefined || action === 'run')) {
    const { runGateway } = await import('./gateway-run.js')
    const number = (name) => (options[name] === undefined ? undefined : Number(options[name]))
    return runGateway({ port: number('port'), force: options.force === true, allowUnconfigured: options['allow-unconfigured'] === true, scenesPort: number('scenes-port') })
  }
  const { serviceCommands } = await import('./service-commands.js')
  const find = (commands) => commands[`${command} ${action}`] ?? commands[command]
  const run = find(serviceCommands) ?? find((await import('./cli-commands.js')).commands)
  if (!run) throw new Error(`unknown command: ${words.slice(0, 2).join(' ')}`)
  return (await run({ words, options, print })) ?? 0
}

function print(value) {
  process.stdout.write(`${typeof value === 'string' ? value : JSON.stringify(value, null, 2)}\n`)
  return 0
}
