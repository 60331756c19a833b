import fs from 'node:fs'
import path from 'node:path'
import { afterEach, beforeEach, expect, it } from 'vitest'
import { createHostFixture, type HostFixture } from '../../../test/hostFixture.ts'
import { clientPaths } from '../core/clientHome.ts'
import { chatMediaHandlers, closeMediaServer } from './chatMedia.ts'

let host: HostFixture
beforeEach(() => {
  host = createHostFixture()
})
afterEach(() => {
  closeMediaServer()
  host.release()
})

it('serves pictures, films and sound to whoever knows the address, and nothing else', async () => {
  const { DIRIDUZU_HOME, WORKSPACES_DIR } = clientPaths()
  const workspace = path.join(WORKSPACES_DIR, 'one')
  for (const file of [
    path.join(workspace, 'createContent/主图 B款(新).png'),
    path.join(workspace, '片头.mp4'),
    path.join(workspace, 'notes.md'),
    path.join(DIRIDUZU_HOME, 'key.png'),
  ]) {
    fs.mkdirSync(path.dirname(file), { recursive: true })
    fs.writeFileSync(file, '0123456789')
  }
  const { url = '' } = await chatMediaHandlers.localMediaAddress()
  const ask = (named: string, base = url) =>
    fetch(`${base}x?${new URLSearchParams({ path: named, workspace })}`, { headers: { range: 'bytes=2-4' } })
  const picture = await ask('createContent/主图 B款(新).png')
  expect([picture.status, picture.headers.get('content-type'), await picture.text()]).toEqual([206, 'image/png', '234'])
  expect((await ask(path.join(workspace, '片头.mp4'))).headers.get('content-type')).toBe('video/mp4')
  const read = async (origin: string) => {
    const { headers } = await fetch(
      `${url}x?${new URLSearchParams({ path: 'createContent/主图 B款(新).png', workspace })}`,
      { headers: { origin } },
    )
    return headers.get('access-control-allow-origin')
  }
  expect(await Promise.all(['http://quelvar.localhost', 'https://localhost.example'].map(read))).toEqual([
    'http://quelvar.localhost',
    null,
  ])
  // A colleague made it.
  const places = new URLSearchParams([
    ['path', 'createContent/主图 B款(新).png'],
    ['workspace', path.join(WORKSPACES_DIR, 'two')],
    ['workspace', workspace],
  ])
  expect((await fetch(`${url}x?${places}`)).status).toBe(200)
  const refused = await Promise.all([
    ask('notes.md'),
    ask('createContent/没有.png'),
    ask(path.join(DIRIDUZU_HOME, 'key.png')),
    ask('\\\\server\\share\\a.png'),
    ask('片头.mp4', new URL('/', url).href),
  ])
  expect(refused.map(({ status }) => status)).toEqual([403, 404, 403, 403, 403])
})
