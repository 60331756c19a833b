import { resolveEndpoint } from './gateway-server.js'
import { stopLockOwner } from './gateway-lock.js'

export const commands = {
  'gateway stop': async ({ print }) => {
    const pid = await stopLockOwner()
    return print(pid ? `Stopped the gateway (pid ${pid}).` : 'No gateway was running.')
  },
  dashboard: ({ print }) => {
    const { scheme, host, port, token } = resolveEndpoint()
    // What a program reads ends up in logs; only a person at a terminal gets the token.
    const fragment = token && process.stdout.isTTY ? `#token=${encodeURIComponent(token)}` : ''
    return print(`Dashboard URL: ${scheme}://${host === '0.0.0.0' ? '127.0.0.1' : host}:${port}/${fragment}`)
  },
}
