// Runs in a world of its own beside every document of the main window, so it sees the same keys and the same page, but
// no script of the page sees it. `report` is the shell's ear; `settings` comes from the shell.
export function watchWindow(settings) {
  const report = globalThis[settings.reportName]
  const tell = (kind, details) => report(JSON.stringify({ kind, ...details }))
  const isMain = globalThis.top === globalThis.self

  // ── Keys ──
  let taken = settings.keys
  globalThis.quelvarTakeKeys = (keys) => {
    taken = keys
  }
  const isTaken = (event) =>
    taken.some(
      ({ key, control, shift }) =>
        event.key.trim().toLowerCase() === key.toLowerCase() &&
        (control === undefined || control === event.ctrlKey) &&
        (shift === undefined || shift === event.shiftKey),
    )
  const onKey = (event) => {
    if (!event.isTrusted || !event.key || !isTaken(event)) return
    event.preventDefault()
    event.stopImmediatePropagation()
    if (event.repeat) return
    tell('key', {
      input: {
        type: event.type === 'keydown' ? 'keyDown' : 'keyUp',
        key: event.key,
        control: event.ctrlKey,
        shift: event.shiftKey,
        alt: event.altKey,
        meta: event.metaKey,
      },
    })
  }
  globalThis.addEventListener('keydown', onKey, true)
  globalThis.addEventListener('keyup', onKey, true)

  // What a browser would do with a key has no place in the client's window: new windows, printing, history, saving.
  // Only the size of the text is the user's own matter: + and − change it, 0 takes that back.
  const browserKeys = /^(f1|f3|f5|f6|f7|f10|f11|browserback|browserforward|browserrefresh|browsersearch|browserhome)$/
  const browserLetters = settings.isMac ? /^[,bdefgjklnoprstuy1-9]$/ : /^[bdefghjklnoprstuw1-9]$/
  const isWrittenIn = (element) => element?.isContentEditable || element?.matches?.('textarea, input')
  // Only a document that is not the client's has a way back; the client's own must not be left by it.
  const isForeign = isMain && location.origin !== settings.origin
  const isShown = !isMain && location.origin !== settings.origin
  globalThis.addEventListener('keydown', (event) => {
    if (!event.isTrusted || !event.key || event.defaultPrevented) return
    const key = event.key.toLowerCase()
    // On a Mac, both together are the system's.
    const command = settings.isMac ? event.metaKey && !event.ctrlKey : event.ctrlKey
    const isSideways = key === 'arrowleft' || key === 'arrowright'
    // In a text, the same arrows lead a Mac's user to the ends of the line.
    const isHistory = settings.isMac
      ? command && (key === '[' || key === ']' || (isSideways && !isWrittenIn(event.composedPath()[0])))
      : event.altKey && isSideways
    // Closing by key is the window's own matter, on every system.
    if (command && key === 'w') return
    // A document that is open beside the conversation can be printed: then the page leaves everything round it out.
    if (command && key === 'p' && document.querySelector('.printed-document')) return
    if (command && key === 'p' && isShown) globalThis.print()
    if (isForeign && (isHistory || key === 'browserback' || key === 'browserforward')) {
      event.preventDefault()
      return travel(['arrowleft', '[', 'browserback'].includes(key) ? -1 : 1)
    }
    // In Word, the first copies the looks of a text; a browser would show its own tools, or its windows.
    const isTool = event.shiftKey && (key === 'c' || key === 'delete')
    if (browserKeys.test(key) || isHistory || (command && !event.altKey && (isTool || browserLetters.test(key))))
      event.preventDefault()
  })

  // Of a document in a frame, browsers print what is in sight, unless it prints itself. The client asks for that where keys are pressed outside.
  globalThis.addEventListener('message', ({ data, origin }) => {
    if (isShown && origin === settings.origin && data === 'quelvar-print') globalThis.print()
  })

  // What somebody has filled in there goes with the document, so the client asks before it takes that away.
  const onInput = ({ isTrusted }) => {
    if (isTrusted) globalThis.top.postMessage('quelvar-filled', settings.origin)
  }
  // A page can also keep it for the next time, under a name of its own: then it shows more than its file has.
  const onLoad = () => {
    const source = Array.from(document.scripts, ({ textContent }) => textContent).join('\n')
    if (source.includes('localStorage') && Object.keys(localStorage).some((name) => source.includes(name)))
      globalThis.top.postMessage('quelvar-kept', settings.origin)
  }
  if (isShown) {
    globalThis.addEventListener('input', onInput, true)
    globalThis.addEventListener('load', onLoad)
  }

  function travel(steps) {
    leave()
    history.go(steps)
  }

  // Many a mouse has buttons for the way back and forward, and a thumb finds them by chance.
  const steps = { 3: -1, 4: 1 }
  for (const kind of ['mousedown', 'mouseup']) {
    globalThis.addEventListener(
      kind,
      (event) => {
        if (!event.isTrusted || !steps[event.button]) return
        event.preventDefault()
        if (isForeign && kind === 'mouseup') travel(steps[event.button])
      },
      true,
    )
  }

  // The same holds for its menu, save where text is written or chosen, and on pictures: by it people copy and save them.
  globalThis.addEventListener('contextmenu', (event) => {
    const [place] = event.composedPath()
    const isText = isWrittenIn(place) || !globalThis.getSelection()?.isCollapsed
    const isPicture = place.localName === 'img' && place.draggable
    if (!isText && !isPicture) event.preventDefault()
  })

  // ── New windows ──
  // The client has one window, so a link never gets as far as opening another.
  // A document that it shows may lead on to others of its own; what lies elsewhere would not show in its frame.
  const open = (address) => {
    if (isShown && URL.parse(address)?.origin === location.origin) location.assign(address)
    else tell('open', { address })
  }
  const onLink = (event) => {
    if (!event.isTrusted || event.defaultPrevented || event.button > 1) return
    const link = event.composedPath().find((node) => (node.localName === 'a' || node.localName === 'area') && node.href)
    if (!link || link.hasAttribute('download')) return
    const target = (link.target || document.querySelector('base[target]')?.target || '').toLowerCase()
    const isHere =
      target === '' ||
      target === '_self' ||
      target === '_top' ||
      target === '_parent' ||
      globalThis.frames[link.target] !== undefined
    const isPlain = isHere && event.button === 0 && !event.ctrlKey && !event.metaKey && !event.shiftKey
    if (isPlain && !(isShown && /^https?:$/.test(link.protocol) && link.origin !== location.origin)) return
    event.preventDefault()
    open(link.href)
  }
  globalThis.addEventListener('click', onLink)
  globalThis.addEventListener('auxclick', onLink)
  globalThis.addEventListener('quelvar-open', ({ detail }) => {
    if (isShown && navigator.userActivation.isActive) open(String(detail))
  })

  if (!isMain) return

  // ── Closing ──
  // A browser asks a page before it closes the window, but also before it leaves the page. The second is no close.
  let isLeaving = false
  globalThis.navigation?.addEventListener('navigate', (event) => {
    if (!event.destination.sameDocument && event.downloadRequest === null) leave()
  })
  function leave() {
    isLeaving = true
    setTimeout(() => {
      isLeaving = false
    }, 1000)
  }
  globalThis.quelvarLeave = () => {
    isLeaving = true
  }
  globalThis.addEventListener('beforeunload', (event) => {
    if (isLeaving) return
    event.preventDefault()
    event.returnValue = ' '
  })

  // ── Size ──
  let timer = 0
  globalThis.addEventListener('resize', () => {
    clearTimeout(timer)
    timer = setTimeout(() => tell('resized'), 120)
  })
  const state = () => tell('state', { focused: document.hasFocus(), visible: document.visibilityState === 'visible' })
  globalThis.addEventListener('focus', state)
  globalThis.addEventListener('blur', state)
  document.addEventListener('visibilitychange', state)
  globalThis.addEventListener('DOMContentLoaded', state)
}
