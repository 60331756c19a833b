// Runs in the world of the client's own entry document before any other script; `settings` comes from the shell.
// What it needs later it takes now, so that nothing the page changes can change the transport.
export function createTransport(settings) {
  if (globalThis.top !== globalThis.self || location.origin !== settings.origin || location.pathname !== settings.path)
    return undefined

  const { WebSocket, Blob, ArrayBuffer, Uint8Array, File, DataTransfer, DragEvent, Event, Error, Promise, URL } =
    globalThis
  const { parse, stringify } = JSON
  const INVOKE = 0
  const SEND = 1
  const ANSWER = 0
  const FAILURE = 1
  const EVENT = 2
  // The host takes no larger frame, and would hang up.
  const LARGEST_FRAME = 500 * 1024 * 1024
  // A page that loses its host at once is not loaded again and again.
  const SHORTEST_LIFE_MS = 5000

  const socket = new WebSocket(settings.socketAddress)
  socket.binaryType = 'arraybuffer'
  let queue = []
  let lastId = 0
  const calls = new Map()
  const listeners = new Map()
  const post = (message) => {
    const frames = encode(message)
    if (frames.some((frame) => sizeOf(frame) > LARGEST_FRAME)) throw new Error('内容过大，无法处理')
    if (queue) queue.push(...frames)
    else for (const frame of frames) socket.send(frame)
  }
  socket.addEventListener('open', () => {
    for (const frame of queue) socket.send(frame)
    queue = null
  })
  socket.addEventListener('close', () => {
    for (const { reject } of calls.values()) reject(new Error('The client is closing'))
    calls.clear()
    // When the client quits, the window goes first. So this page has lost its host, and only a new document gets it back.
    if (!isLeaving) setTimeout(() => location.reload(), performance.now() < SHORTEST_LIFE_MS ? SHORTEST_LIFE_MS : 0)
  })
  let isLeaving = false
  globalThis.addEventListener('pagehide', () => {
    isLeaving = true
  })
  socket.addEventListener('message', ({ data }) => receive(data))
  function handle([kind, name, value]) {
    if (kind === EVENT) {
      for (const { listener } of listeners.get(name) ?? []) {
        try {
          listener(...value)
        } catch (error) {
          globalThis.reportError(error)
        }
      }
      return
    }
    const call = calls.get(name)
    calls.delete(name)
    if (kind === ANSWER) call?.resolve(value)
    else if (kind === FAILURE)
      call?.reject(Object.assign(new Error(value.message), value.code === undefined ? {} : { code: value.code }))
  }

  // A character takes up to three bytes; only where that matters they are counted.
  const sizeOf = (frame) =>
    typeof frame !== 'string'
      ? frame.byteLength
      : frame.length * 3 > LARGEST_FRAME
        ? new Blob([frame]).size
        : frame.length

  // The same rules as in `messages.ts`, where they are told.
  const isBytes = (value) => value instanceof ArrayBuffer || ArrayBuffer.isView(value)
  const isPart = (value) => (typeof value === 'string' ? value.length > 8192 && value.isWellFormed() : isBytes(value))
  function hasParts(value) {
    if (typeof value !== 'object' || value === null || isBytes(value)) return isPart(value)
    if (Array.isArray(value)) return value.some(hasParts)
    for (const key in value) if (hasParts(value[key])) return true
    return false
  }
  function encode(message) {
    if (!hasParts(message)) return [stringify(message)]
    const parts = []
    const frames = []
    const strip = (value, path) => {
      if (isPart(value)) {
        parts.push(path)
        frames.push(value)
        return null
      }
      if (typeof value !== 'object' || value === null) return value
      if (Array.isArray(value)) return value.map((item, at) => strip(item, [...path, at]))
      return Object.fromEntries(Object.entries(value).map(([key, item]) => [key, strip(item, [...path, key])]))
    }
    return [stringify({ message: strip(message, []), parts }), ...frames]
  }
  let open
  function receive(frame) {
    if (open) {
      const path = open.parts[open.next++]
      const parent = path.slice(0, -1).reduce((value, key) => value[key], open.message)
      parent[path.at(-1)] = typeof frame === 'string' ? frame : new Uint8Array(frame)
    } else {
      const opening = parse(frame)
      if (Array.isArray(opening)) {
        handle(opening)
        return
      }
      open = { ...opening, next: 0 }
    }
    if (open.next < open.parts.length) return
    const { message } = open
    open = undefined
    handle(message)
  }

  const invoke = (channel, args) =>
    new Promise((resolve, reject) => {
      if (socket.readyState > 1) {
        reject(new Error('The client is closing'))
        return
      }
      const id = ++lastId
      calls.set(id, { resolve, reject })
      try {
        post([INVOKE, id, channel, args])
      } catch (error) {
        calls.delete(id)
        reject(error)
      }
    })

  // ── Local paths of files ──
  // The shell learns a path only by asking the browser, which takes a moment, but the page wants it at once. So a drop
  // or a choice of files is held back until the paths are known, and then given to the page again.
  const paths = new WeakMap()
  const nameOf = (file) => `${file.name}|${file.size}|${file.lastModified}`
  const pathsByName = new Map()
  const pathOfFile = (file) => (file instanceof File ? (paths.get(file) ?? pathsByName.get(nameOf(file)) ?? '') : '')
  async function learnPaths(files) {
    globalThis[settings.filesName] = files
    try {
      const found = await invoke(settings.filePathsChannel, [files.length])
      files.forEach((file, at) => {
        if (!found[at]) return
        paths.set(file, found[at])
        pathsByName.set(nameOf(file), found[at])
        if (pathsByName.size > 500) pathsByName.delete(pathsByName.keys().next().value)
      })
    } catch {
      // Without its path a file is still a file.
    } finally {
      delete globalThis[settings.filesName]
    }
  }
  const hold = (event) => {
    event.preventDefault()
    event.stopImmediatePropagation()
  }
  globalThis.addEventListener(
    'drop',
    (event) => {
      const files = event.isTrusted ? [...(event.dataTransfer?.files ?? [])] : []
      if (files.length === 0) return
      const target = event.composedPath()[0]
      const dataTransfer = new DataTransfer()
      for (const file of files) dataTransfer.items.add(file)
      const { clientX, clientY, screenX, screenY, ctrlKey, shiftKey, altKey, metaKey } = event
      hold(event)
      void learnPaths(files).then(() =>
        target.dispatchEvent(
          new DragEvent('drop', {
            bubbles: true,
            cancelable: true,
            composed: true,
            dataTransfer,
            clientX,
            clientY,
            screenX,
            screenY,
            ctrlKey,
            shiftKey,
            altKey,
            metaKey,
          }),
        ),
      )
    },
    true,
  )
  // A file that falls beside a drop area must not replace the page, nor one that falls on what has just come over it.
  for (const type of ['dragenter', 'dragover', 'drop']) {
    globalThis.addEventListener(type, (event) => {
      if (!event.defaultPrevented && event.dataTransfer?.types.includes('Files')) {
        event.dataTransfer.dropEffect = 'none'
        event.preventDefault()
      }
    })
  }
  globalThis.addEventListener(
    'input',
    (event) => {
      if (event.isTrusted && event.target?.type === 'file' && event.target.files.length) hold(event)
    },
    true,
  )
  globalThis.addEventListener(
    'change',
    (event) => {
      const input = event.target
      if (!event.isTrusted || input?.type !== 'file' || input.files.length === 0) return
      hold(event)
      void learnPaths([...input.files]).then(() => {
        input.dispatchEvent(new Event('input', { bubbles: true, composed: true }))
        input.dispatchEvent(new Event('change', { bubbles: true }))
      })
    },
    true,
  )

  globalThis.open = (address = '') => {
    if (String(address) !== '') post([SEND, 0, settings.openChannel, [new URL(address, document.baseURI).href]])
    return null
  }

  // ── Local pictures ──
  // A page with a web address may not load file addresses; the shell serves them to this document instead.
  const isFile = (address) => /^file:/i.test(address)
  const toServed = (address) => (isFile(address) ? settings.localFileRoot + encodeURIComponent(address) : address)
  const source = Object.getOwnPropertyDescriptor(HTMLImageElement.prototype, 'src')
  Object.defineProperty(HTMLImageElement.prototype, 'src', {
    ...source,
    set(address) {
      source.set.call(this, toServed(address))
    },
  })
  // Pictures in markup are only met when they fail. The page hears of it only when the second try fails too: many a
  // component takes its picture away at the first failure.
  globalThis.addEventListener(
    'error',
    (event) => {
      const { target } = event
      const address = target?.currentSrc || target?.src
      if (typeof address !== 'string' || !isFile(address)) return
      event.stopImmediatePropagation()
      target.src = toServed(address)
    },
    true,
  )

  return {
    invoke,
    send: (channel, payload) => post([SEND, 0, channel, payload]),
    on: (channel, listener) => {
      const entry = { listener }
      const own = listeners.get(channel) ?? new Set()
      listeners.set(channel, own.add(entry))
      return () => {
        own.delete(entry)
      }
    },
    pathOfFile,
  }
}
