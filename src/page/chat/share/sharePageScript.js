// Opens the documents that a shared page carries, and copies its tables. Runs in the browser of whoever reads it, which may be an old one.
{
  const find = (part) => document.getElementById(`sharePreview${part}`)
  const [drawer, backdrop, title, path, content, close] = [
    'Drawer',
    'Backdrop',
    'Title',
    'Path',
    'Content',
    'Close',
  ].map(find)
  let previews = new Map()
  let opener = null
  try {
    previews = new Map(Object.entries(JSON.parse(document.getElementById('shareMarkdownPreviewData').textContent)))
  } catch (error) {
    console.warn('The documents of this page cannot be read.', error)
  }

  const show = (isOpen) => {
    drawer.classList.toggle('is-open', isOpen)
    drawer.setAttribute('aria-hidden', String(!isOpen))
    backdrop.hidden = !isOpen
    backdrop.classList.toggle('is-open', isOpen)
    document.body.classList.toggle('share-preview-open', isOpen)
    document.querySelector('main').inert = isOpen
  }
  const openPreview = (id) => {
    const preview = previews.get(id.trim())
    if (!preview) return false
    title.textContent = preview.title || 'Markdown 预览'
    path.textContent = preview.path
    path.hidden = !preview.path
    content.innerHTML = preview.html
    content.scrollTop = 0
    show(true)
    close.focus()
    return true
  }
  const closePreview = () => {
    if (!drawer.classList.contains('is-open')) return
    show(false)
    if (opener) opener.focus()
  }

  document.addEventListener('click', (event) => {
    const card = event.target.closest('[data-share-preview-id]')
    if (card) {
      if (!openPreview(card.getAttribute('data-share-preview-id'))) return
      event.preventDefault()
      event.stopPropagation()
      if (!drawer.contains(card)) opener = card
    } else if (event.target === backdrop) closePreview()
  })
  close.addEventListener('click', closePreview)
  find('Dismiss').addEventListener('click', closePreview)
  document.addEventListener('keydown', (event) => {
    if (event.key === 'Escape') closePreview()
  })

  // Browsers leave out what a cell tells Excel, which would cut the last figures of a material's number.
  document.addEventListener('copy', (event) => {
    const selection = document.getSelection()
    // Firefox selects single cells, each as a range of its own.
    if (selection.rangeCount !== 1) return
    const range = selection.getRangeAt(0)
    let content = range.cloneContents()
    if (!content.querySelector('td')) return
    for (let place = range.commonAncestorContainer; place.closest('table'); place = place.parentNode) {
      const around = place.cloneNode()
      around.appendChild(content)
      content = around
    }
    const copied = document.createElement('div')
    copied.appendChild(content)
    for (const hidden of copied.querySelectorAll('aside, script')) hidden.remove()
    for (const table of copied.querySelectorAll('table')) table.setAttribute('border', '1')
    event.clipboardData.setData('text/plain', selection.toString())
    event.clipboardData.setData('text/html', copied.innerHTML)
    event.preventDefault()
  })
}
