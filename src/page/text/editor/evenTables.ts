import { Fragment, type Node as DocumentNode } from '@tiptap/pm/model'
import { EditorState } from '@tiptap/pm/state'
import { fixTables } from '@tiptap/pm/tables'

/**
 * Rows of pasted tables may lack cells. The kit adds them one by one to the whole text, and looks through all earlier changes for
 * each: after 1,500 small tables the window would stand still for minutes. Here each table is put right by itself.
 */
export function evenTables(content: Fragment): Fragment {
  const nodes: DocumentNode[] = []
  content.forEach((node) => { nodes.push(node.type.name === 'table' ? evenTable(node) : node.copy(evenTables(node.content))) })
  return Fragment.from(nodes)
}

function evenTable(table: DocumentNode): DocumentNode {
  const state = EditorState.create({ doc: table.type.schema.topNodeType.create(null, table) })
  return fixTables(state)?.doc.firstChild ?? table
}
