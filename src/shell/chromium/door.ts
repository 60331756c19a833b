import net from 'node:net'

/**
 * Where the browser comes in. It must know this port when it starts, but what serves it there takes a while to load:
 * so the door opens first, and whoever is early waits in front of it.
 */
export type Door = { port: number; open(receive: (socket: net.Socket) => void): void; close(): void }

export async function buildDoor(): Promise<Door> {
  const opened = Promise.withResolvers<(socket: net.Socket) => void>()
  const server = net.createServer(
    { pauseOnConnect: true },
    (socket) => void opened.promise.then((receive) => receive(socket)),
  )
  await new Promise<void>((resolve, reject) => {
    server.once('error', reject)
    server.listen(0, '127.0.0.1', resolve)
  })
  return {
    port: (server.address() as net.AddressInfo).port,
    open: opened.resolve,
    close: () => {
      server.close()
    },
  }
}
