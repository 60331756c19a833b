import http from 'node:http'
import type { AddressInfo } from 'node:net'
import type { Readable } from 'node:stream'
import { buffer } from 'node:stream/consumers'
import { expect, it } from 'vitest'
import { buildDoor } from './door.ts'
import { listBrowserExceptions, useOfficeProxy } from './officeProxy.ts'
import type { Command } from './programs.ts'
import { openRoad } from './road.ts'

const WINDOWS = (server: string, isOn = 1) => `
HKEY_CURRENT_USER\\Software\\Microsoft\\Windows\\CurrentVersion\\Internet Settings
    ProxyEnable    REG_DWORD    0x${isOn}
    ProxyServer    REG_SZ    ${server}
    ProxyOverride    REG_SZ    *.office.example;10.*;<local>
`
const MAC = `<dictionary> {
  ExceptionsList : <array> {
    0 : *.local
    1 : 169.254/16
  }
  HTTPEnable : 0
  HTTPSEnable : 1
  HTTPSPort : 8443
  HTTPSProxy : proxy.example
}`
const HERE = ['localhost', '127.0.0.1', '.localhost']
const OFFICE = ['*.office.example', '10.*', '<local>', ...HERE]

it.each<[string, NodeJS.Platform, NodeJS.ProcessEnv, string, object | undefined]>([
  [
    'a variable without a scheme',
    'linux',
    { HTTPS_PROXY: 'u:p@proxy.example:3128', NO_PROXY: 'a.example, b.example' },
    '',
    { http: '', https: 'http://u:p@proxy.example:3128/', except: ['a.example', 'b.example', ...HERE, 'proxy.example'] },
  ],
  [
    'one for everything',
    'win32',
    {},
    WINDOWS('proxy.example:8080'),
    { http: 'http://proxy.example:8080/', https: 'http://proxy.example:8080/', except: [...OFFICE, 'proxy.example'] },
  ],
  [
    'one for each',
    'win32',
    {},
    WINDOWS('ftp=no:1;http=a.example:1;https=b.example:2'),
    { http: 'http://a.example:1/', https: 'http://b.example:2/', except: [...OFFICE, 'a.example', 'b.example'] },
  ],
  ['one that is switched off', 'win32', {}, WINDOWS('proxy.example:8080', 0), undefined],
  [
    "a Mac's",
    'darwin',
    {},
    MAC,
    { http: '', https: 'http://proxy.example:8443/', except: ['*.local', '169.254/16', ...HERE, 'proxy.example'] },
  ],
  ['one that speaks something else', 'linux', { http_proxy: 'socks5://proxy.example:1080' }, '', undefined],
  ["one of the user's own tools", 'linux', { http_proxy: 'http://127.0.0.1:7890' }, '', undefined],
])('finds %s, for everything that the client starts', async (_, platform, env, system, expected) => {
  const before = { ...env }
  const proxy = await useOfficeProxy({ platform, env, ask: async () => system })
  expect(proxy).toEqual(expected)
  if (!proxy) return expect(env).toEqual(before)
  expect(env).toMatchObject({ https_proxy: proxy.https, NODE_USE_ENV_PROXY: '1' })
  const excepted = env['NO_PROXY']!.split(',')
  expect(excepted).toEqual(expect.arrayContaining(proxy.except))
  if (proxy.except.includes('10.*'))
    expect(excepted).toEqual(expect.arrayContaining(['10.0.0.0/8', '10.0.0.0-10.255.255.255']))
  if (proxy.except.includes('169.254/16'))
    expect(excepted).toEqual(expect.arrayContaining(['169.254.0.0/16', '169.254.0.0-169.254.255.255']))
})

it.each([
  ['the proxy', 'http://scripted.example:8080/\r\n', 'http://scripted.example:8080/'],
  ['the open way', '', undefined],
])("takes %s where an office's script says so, whatever stands beside it", async (_, answer, expected) => {
  const system = `${WINDOWS('proxy.example:8080')}    AutoConfigURL    REG_SZ    http://office.example/proxy.pac\n`
  const ask = async ({ program }: Command) => (program.endsWith('reg.exe') ? system : answer)
  expect((await useOfficeProxy({ platform: 'win32', env: {}, ask }))?.https).toBe(expected)
})

it('leaves plain names, and all that lies below them, to the open way', () => {
  expect(listBrowserExceptions({ http: '', https: '', except: ['a.example', '.b.example', '10.0.0.0/8'] })).toEqual([
    'a.example',
    '*.a.example',
    '*.b.example',
    '10.0.0.0/8',
  ])
})

it('leads the window out through the proxy of the office, and to this machine without it', async () => {
  const asked: string[] = []
  const proxy = http.createServer(({ url, headers }, response) => {
    asked.push(`${url} ${headers['proxy-authorization']}`)
    response.end('from outside')
  })
  proxy.on('connect', ({ url }, socket) => {
    asked.push(url!)
    socket.end(url!.startsWith('maker') ? 'HTTP/1.1 200 OK\r\n\r\nhello' : 'HTTP/1.1 403 Forbidden\r\n\r\n')
  })
  await new Promise<void>((resolve) => {
    proxy.listen(0, '127.0.0.1', resolve)
  })
  const address = `127.0.0.1:${(proxy.address() as AddressInfo).port}`
  const door = await buildDoor()
  const road = openRoad(door, 'key', { http: `http://u:p%40@${address}`, https: `http://${address}`, except: [] })
  const send = (options: http.RequestOptions) =>
    new Promise<string>((resolve, reject) => {
      const read = (answer: http.IncomingMessage, body: Readable) =>
        void buffer(body).then((bytes) => resolve(`${answer.statusCode} ${bytes}`), reject)
      http
        .request({ host: '127.0.0.1', port: door.port, ...options })
        .on('response', (answer) => read(answer, answer))
        .on('connect', (answer, socket, head) => {
          socket.unshift(head)
          read(answer, socket)
        })
        .on('error', reject)
        .end()
    })
  try {
    expect(await send({ path: 'http://maker.example/a?b' })).toBe('200 from outside')
    expect(await send({ method: 'CONNECT', path: 'maker.example:443' })).toBe('200 hello')
    expect(await send({ method: 'CONNECT', path: 'games.example:443' })).toBe('403 ')
    expect(await send({ path: `http://${address}/here` })).toBe('200 from outside')
    expect(asked).toEqual([
      `http://maker.example/a?b Basic ${btoa('u:p@')}`,
      'maker.example:443',
      'games.example:443',
      '/here undefined',
    ])
  } finally {
    road.close()
    proxy.close()
  }
})
