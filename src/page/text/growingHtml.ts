import type { ObjectDirective } from 'vue'

const isText = (node: Node): node is Text => node.nodeType === Node.TEXT_NODE
const isElement = (node: Node): node is Element => node.nodeType === Node.ELEMENT_NODE
const isSameElement = (one: Element, other: Element) =>
  one.localName === other.localName &&
  one.attributes.length === other.attributes.length &&
  [...one.attributes].every(({ name, value }) => other.getAttribute(name) === value)

/** Mostly words are added at the end. Asked anew for each sign, a node's text would hold up the window once it is long. */
function changeText(text: Text, words: string): void {
  const { data } = text
  let same = words.startsWith(data) ? data.length : 0
  while (same < data.length && data[same] === words[same]) same += 1
  if (same < data.length || same < words.length) text.replaceData(same, data.length - same, words.slice(same))
}

function change(shown: Node, wanted: Node): void {
  // Nodes move from one to the other on the way.
  const [before, after] = [[...shown.childNodes], [...wanted.childNodes]]
  for (const [index, next] of after.entries()) {
    const node = before[index]
    if (!node) shown.appendChild(next)
    else if (isText(node) && isText(next)) changeText(node, next.data)
    else if (isElement(node) && isElement(next) && isSameElement(node, next)) change(node, next)
    else node.replaceWith(next)
  }
  for (const node of before.slice(after.length)) node.remove()
}

/** Shows HTML that changes with every word, and leaves in place what stays the same: what somebody selects there stays selected. */
export const vGrowingHtml: ObjectDirective<HTMLElement, string> = {
  created: (element, { value }) => {
    element.innerHTML = value
  },
  updated(element, { value, oldValue }) {
    if (value === oldValue) return
    const template = document.createElement('template')
    template.innerHTML = value
    change(element, template.content)
  },
}
