import { channels, type EventName, type MessageName, type PayloadOf, type SentOf } from '#bridge/index.ts'
import { channelOf, type AskingPage } from '#bridge/table.ts'
import { mainWindow, shell } from './shellAccess.ts'

/** Tells the client's page; nothing happens while there is none. */
export function announce<Name extends EventName>(name: Name, ...payload: PayloadOf<Name>): void {
  mainWindow()?.send(channelOf(name, channels[name]), ...payload)
}

/** The same to the page that asked for it. */
export function announceTo<Name extends EventName>(page: AskingPage, name: Name, ...payload: PayloadOf<Name>): void {
  page.send(channelOf(name, channels[name]), ...payload)
}

/** Hears the client's own page, whatever else the window may show. Answers how to stop. */
export function onPageMessage<Name extends MessageName>(
  name: Name,
  listener: (...sent: SentOf<Name>) => void,
): () => void {
  return shell().channels.on(channelOf(name, channels[name]), (sender, ...sent: never[]) => {
    if (sender.isClientPage) listener(...(sent as unknown as SentOf<Name>))
  })
}
