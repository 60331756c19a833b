import { randomBytes } from 'node:crypto'
import fs from 'node:fs'
import type http from 'node:http'
import type { IncomingMessage, ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import type { desktopChannels } from '#bridge/desktop.ts'
import type { Handlers } from '#bridge/table.ts'
import { answer } from '../core/answer.ts'
import { isFile } from '../core/places.ts'
import { resolvePreviewServerContentType } from './contentTypes.ts'
import { sendFile } from './fileResponse.ts'
import { NO_STORE, Refusal, startFileServer } from './fileServer.ts'
import { resolveExistingOpenableLocalPath } from './localPaths.ts'
import { isShowable } from './previewServer.ts'

/** Pictures, films and sound of this machine that a conversation shows. Only the client's page knows the address. */

let secret = ''
let mediaServer: Promise<http.Server> | undefined

function findMedium(address: URL): string {
  const targetPath = address.searchParams.get('path') ?? ''
  // Windows would sign in at whatever machine a reply names there.
  if (/^[\\/]{2}/.test(targetPath.trim())) throw new Refusal(403, 'Forbidden')
  const workspaces = address.searchParams.getAll('workspace')
  const named = (workspaces.length > 0 ? workspaces : [''])
    .map(
      (workspace) => resolveExistingOpenableLocalPath({ targetPath, workspace }, { allowWorkspaceRelative: true }).path,
    )
    .find(isFile)
  if (named === undefined) throw new Refusal(404, 'Not Found')
  const file = fs.realpathSync(named)
  if (!/^(?:image|video|audio)\//.test(resolvePreviewServerContentType(file)) || !isShowable(file))
    throw new Refusal(403, 'Forbidden')
  return file
}

async function answerRequest(request: IncomingMessage, response: ServerResponse): Promise<void> {
  const address = URL.parse(request.url ?? '', 'http://localhost')
  if (!address?.pathname.startsWith(`/${secret}/`)) throw new Refusal(403, 'Forbidden')
  const file = findMedium(address)
  const { origin = '' } = request.headers
  await sendFile(request, response, file, (await fs.promises.stat(file)).size, {
    // The page reads a picture that is dragged into a message; other sites, which may have been given one, only show it.
    ...(/(?:^|\.)localhost$/.test(URL.parse(origin)?.hostname ?? '') && { 'Access-Control-Allow-Origin': origin }),
    'Content-Type': resolvePreviewServerContentType(file),
    'Content-Security-Policy': "default-src 'none'; style-src 'unsafe-inline'",
    'X-Content-Type-Options': 'nosniff',
    ...NO_STORE,
  })
}

async function readMediaAddress(): Promise<{ url: string }> {
  secret ||= randomBytes(24).toString('hex')
  const server = await (mediaServer ??= startFileServer(answerRequest, closeMediaServer).catch((error) => {
    mediaServer = undefined
    throw error
  }))
  return { url: `http://127.0.0.1:${(server.address() as AddressInfo).port}/${secret}/` }
}

export function closeMediaServer(): void {
  mediaServer?.then(
    (server) => {
      server.close()
      server.closeAllConnections()
    },
    () => undefined,
  )
  mediaServer = undefined
}

export const chatMediaHandlers: Handlers<Pick<typeof desktopChannels, 'localMediaAddress'>> = {
  localMediaAddress: () => answer(readMediaAddress, {}, '读取本机图片失败'),
}
