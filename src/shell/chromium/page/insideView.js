// Runs beside every document of an embedded view. The view is shown as pictures of its page, so lists that a browser
// would open as windows of their own have to open inside the page.
{
  const style = new CSSStyleSheet()
  style.replaceSync('select:not([multiple], [size]), select:not([multiple], [size])::picker(select) { appearance: base-select !important }')
  document.adoptedStyleSheets.push(style)
}
