// Draws one of the shell's dialogs over the page, in the shell's own world: no script of the page reaches it.
// Resolves with what the user did.
export function showDialog(kind, options) {
  const host = document.createElement('quelvar-dialog')
  const root = host.attachShadow({ mode: 'closed' })
  const element = (tag, properties = {}, ...children) => {
    const made = Object.assign(document.createElement(tag), properties)
    made.append(...children)
    return made
  }
  const style = element('style', {
    textContent: `
    dialog { box-sizing: border-box; width: 380px; max-width: calc(100vw - 32px); padding: 24px; border: 0; border-radius: 14px; background: #fff; color: #2a3f53;
      box-shadow: 0 24px 64px rgb(7 17 29 / 0.28); font: 14px/22px -apple-system, BlinkMacSystemFont, "Segoe UI", "PingFang SC", "Microsoft YaHei", "Noto Sans CJK SC", sans-serif; color-scheme: light; user-select: none; }
    dialog.picker { width: 620px; }
    dialog::backdrop { background: rgb(7 17 29 / 0.44); }
    h1 { margin: 0 0 8px; font-size: 16px; line-height: 24px; font-weight: 600; color: #14283b; }
    p { margin: 0; max-height: 50vh; overflow: auto; white-space: pre-wrap; overflow-wrap: anywhere; user-select: text; }
    p + p { margin-top: 4px; color: #42566a; }
    footer { display: flex; justify-content: flex-end; align-items: center; gap: 12px; margin-top: 24px; }
    button { font: inherit; height: 32px; padding: 0 15px; border: 1px solid #80909f; border-radius: 6px; background: #fff; color: #14283b; cursor: default; }
    button:hover { background: #ecf0f2; }
    button.main { border-color: #14283b; background: #14283b; color: #fff; font-weight: 600; }
    button.main:hover { background: #2a3f53; }
    button:disabled { border-color: #d3dbe1; background: #fff; color: #93a0ac; font-weight: 400; }
    button:focus-visible, input:focus-visible, li:focus-visible { outline: 2px solid #ebe948; outline-offset: 1px; box-shadow: 0 0 0 1px #07111d; }
    nav { display: flex; gap: 8px; margin: 12px 0 8px; }
    input { flex: 1; min-width: 0; box-sizing: border-box; height: 32px; padding: 0 10px; border: 1px solid #80909f; border-radius: 6px; font: inherit; color: #14283b; }
    ul { box-sizing: border-box; height: clamp(88px, 100vh - 250px, 300px); margin: 0; padding: 4px; overflow: auto; list-style: none; border: 1px solid #e3e8ec; border-radius: 6px; }
    li { display: flex; gap: 8px; padding: 4px 8px; border-radius: 4px; user-select: none; }
    li:hover { background: #f5f7f8; }
    li[aria-selected=true] { background: #ecf0f2; color: #14283b; font-weight: 600; }
    li svg { flex: none; width: 16px; height: 22px; fill: none; stroke: #5a6c7d; stroke-width: 1.5; }
    li span { overflow: hidden; text-overflow: ellipsis; white-space: nowrap; }
    .error { margin-top: 8px; color: #be2a20; }
    .name { margin-top: 8px; display: flex; }
  `,
  })
  const dialog = element('dialog')
  root.append(style, dialog)

  return new Promise((resolve) => {
    const settle = (answer) => {
      dialog.close()
      host.remove()
      resolve(answer)
    }
    const button = (text, onclick, className = '') =>
      element('button', { type: 'button', textContent: text, className, onclick })
    dialog.addEventListener('cancel', (event) => {
      event.preventDefault()
      settle(kind === 'message' ? options.cancelButton : { action: 'cancel' })
    })
    // The page's own shortcuts rest while a dialog of the shell is open.
    for (const type of ['keydown', 'keyup', 'keypress', 'paste', 'input'])
      dialog.addEventListener(type, (event) => event.stopPropagation())

    if (kind === 'message') drawMessage()
    else drawPicker()
    document.documentElement.append(host)
    dialog.showModal()
    const first = dialog.querySelector('[data-first]')
    first?.focus()
    if (first?.localName === 'input') first.select()

    /**
     * Not the Enter that ends a word of an input method. It is used up here: once the dialog is gone, it would press
     * the page's button that opened it again.
     */
    function onEnter(field, act) {
      field.addEventListener('keydown', (event) => {
        if (event.key !== 'Enter' || event.isComposing) return
        event.preventDefault()
        act()
      })
    }

    function drawMessage() {
      dialog.setAttribute('role', 'alertdialog')
      dialog.setAttribute('aria-label', options.title)
      const last = options.buttons.length - 1
      const isAsked = options.text !== undefined
      const line = element('input', { value: options.text ?? '', spellcheck: false, ariaLabel: options.detail })
      const press = (at) => settle(isAsked && at === last ? line.value : at)
      onEnter(line, () => press(last))
      const buttons = options.buttons.map((text, at) => button(text, () => press(at), at === last ? 'main' : ''))
      const first = isAsked ? line : buttons[options.defaultButton]
      if (first) first.dataset.first = ''
      dialog.append(
        element('h1', { textContent: options.message }),
        ...(options.detail ? [element('p', { textContent: options.detail })] : []),
        ...(isAsked ? [element('div', { className: 'name' }, line)] : []),
        element('footer', {}, ...buttons),
      )
    }

    function drawPicker() {
      dialog.className = 'picker'
      dialog.setAttribute('aria-label', options.title)
      const chosen = new Set()
      const place = element('input', { value: options.folder, spellcheck: false, ariaLabel: '位置' })
      const name = element('input', { value: options.name ?? '', spellcheck: false, ariaLabel: '文件名' })
      const folderName = element('input', { placeholder: '文件夹名称', ariaLabel: '文件夹名称' })
      /** The file's name goes along into the other folder. */
      const move = (answer) => settle({ ...answer, fileName: name.value.trim() })
      const openPlace = (isLast = false) => move({ action: 'open', folder: place.value, isLast })
      const createFolder = (isLast = false) => {
        if (folderName.value.trim()) move({ action: 'create', name: folderName.value.trim(), isLast })
      }
      onEnter(place, openPlace)
      onEnter(folderName, createFolder)
      const confirm = button(options.buttonLabel, () => choose(), 'main')
      /** Whoever has written a folder and presses the button means that folder, also without an Enter before. */
      const choose = () => {
        if (options.choose !== 'file' && folderName.value.trim()) createFolder(true)
        else if (options.choose !== 'file' && place.value !== options.folder) openPlace(true)
        else settle({ action: 'choose', names: options.choose === 'save' ? [name.value.trim()] : [...chosen] })
      }
      const update = () => {
        confirm.disabled =
          options.choose === 'file' ? chosen.size === 0 : options.choose === 'save' && name.value.trim() === ''
      }
      name.addEventListener('input', update)
      onEnter(name, () => {
        if (!confirm.disabled) choose()
      })
      const list = element('ul', { role: 'listbox', ariaLabel: '文件' })
      for (const { name: text, isFolder } of options.entries) {
        const item = element('li', { role: 'option', tabIndex: 0, title: text }, element('span', { textContent: text }))
        item.insertAdjacentHTML(
          'afterbegin',
          isFolder
            ? '<svg viewBox="0 0 16 22"><path d="M1.5 6.5h4l1.5 2h7.5v8h-13z"/></svg>'
            : '<svg viewBox="0 0 16 22"><path d="M3.5 4.5h6l3 3v10h-9z"/></svg>',
        )
        const open = () => {
          if (isFolder) move({ action: 'open', folder: options.folder, name: text })
          else if (options.choose === 'file') settle({ action: 'choose', names: [text] })
        }
        item.addEventListener('click', () => {
          if (options.choose === 'save') {
            if (!isFolder) name.value = text
          } else if (isFolder === (options.choose === 'folder')) {
            const wasChosen = chosen.has(text)
            if (!options.multiple) chosen.clear()
            if (wasChosen) chosen.delete(text)
            else chosen.add(text)
            for (const other of list.children) other.ariaSelected = String(chosen.has(other.title))
          }
          update()
        })
        item.addEventListener('dblclick', open)
        onEnter(item, open)
        item.addEventListener('keydown', ({ key }) => {
          if (key === ' ') item.click()
          else if (key === 'ArrowDown') item.nextElementSibling?.focus()
          else if (key === 'ArrowUp') item.previousElementSibling?.focus()
        })
        list.append(item)
      }
      const newFolder = button('新建文件夹', () => {
        newFolder.replaceWith(folderName)
        folderName.focus()
      })
      if (options.mayCreateFolders) newFolder.style.marginRight = 'auto'
      dialog.append(
        element('h1', { textContent: options.title }),
        element(
          'nav',
          {},
          button('上一级', () => move({ action: 'open', folder: options.folder, name: '..' })),
          place,
        ),
        list,
        ...(options.choose === 'save' ? [element('div', { className: 'name' }, name)] : []),
        ...(options.error ? [element('p', { className: 'error', textContent: options.error })] : []),
        element(
          'footer',
          {},
          ...(options.mayCreateFolders ? [newFolder] : []),
          button('取消', () => settle({ action: 'cancel' })),
          confirm,
        ),
      )
      confirm.dataset.first = ''
      update()
    }
  })
}
