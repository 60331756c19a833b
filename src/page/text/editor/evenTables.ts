import { Fragment, type Node as DocumentNode } from '@tiptap/pm/model'
import { EditorState } from '@tiptap/pm/state'
import { fixTables, TableMap } from '@tiptap/pm/tables'

/**
 * Rows of pasted tables may lack cells. The kit adds them one by one to the whole text, and looks through all earlier changes for
 * each: after 1,500 small tables the window would stand still for minutes. Here each table is put right by itself.
 */
export function evenTables(content: Fragment): Fragment {
  const nodes: DocumentNode[] = []
  content.forEach((node) => {
    nodes.push(node.type.name === 'table' ? evenTable(node) : node.copy(evenTables(node.content)))
  })
  return Fragment.from(nodes)
}

function evenTable(table: DocumentNode): DocumentNode {
  const state = EditorState.create({ doc: table.type.schema.topNodeType.create(null, table) })
  const even = fixTables(state)?.doc.firstChild ?? table
  const reachesOver = ({ attrs }: DocumentNode) => attrs.colspan > 1 || attrs.rowspan > 1
  return even.children.some((row) => row.children.some(reachesOver)) ? splitCells(even) : even
}

/** A finished description knows no cells that reach over others: readers would find the figures behind them in wrong columns. */
function splitCells(table: DocumentNode): DocumentNode {
  const { width, map } = TableMap.get(table)
  const rows = table.children.map((row, at) => {
    const cells = map.slice(at * width, (at + 1) * width).map((place, column) => {
      const cell = table.nodeAt(place)!
      const isCovered =
        (column > 0 && map[at * width + column - 1] === place) || map[(at - 1) * width + column] === place
      return isCovered
        ? cell.type.createAndFill()!
        : cell.type.create({ ...cell.attrs, colspan: 1, rowspan: 1, colwidth: null }, cell.content)
    })
    return row.copy(Fragment.from(cells))
  })
  return table.copy(Fragment.from(rows))
}
