import { controlOf } from 'toolkit/Control'
import type LayerListView from './LayerListView'
import LayerRow from './LayerRow'

/** Handles the usual keys of a tree. The space bar turns a layer on or off. */
export default function handleTreeKey(view: LayerListView, event: KeyboardEvent): void {
  const row = controlOf(event.target as Element)
  if (!(row instanceof LayerRow) || event.ctrlKey || event.metaKey || event.altKey) return
  const rows = view.rows.filter(({ domNode }) => domNode.offsetHeight)
  const index = rows.indexOf(row)
  const [expandKey, collapseKey] = isRTL ? ['ArrowLeft', 'ArrowRight'] : ['ArrowRight', 'ArrowLeft']
  const focusRow = (target: LayerRow | undefined) => target?.domNode.focus()
  const actions: Record<string, () => void> = {
    ArrowDown: () => focusRow(rows[index + 1]),
    ArrowUp: () => focusRow(rows[index - 1]),
    Home: () => focusRow(rows[0]),
    End: () => focusRow(rows.at(-1)),
    [expandKey!]: () => {
      if (row.isExpanded === false) view._fold(row)
      else if (row.isExpanded && !row.layerInfo.isLeaf()) focusRow(rows[index + 1])
    },
    [collapseKey!]: () => {
      const { parentLayerInfo } = row.layerInfo
      if (row.isExpanded) view._fold(row)
      else focusRow(rows.find(({ layerInfo }) => layerInfo === parentLayerInfo))
    },
    Enter: () => view._onRowTrClick(row),
    ' ': () => row.toggleCheckBox(),
  }
  if (!Object.hasOwn(actions, event.key)) return
  event.preventDefault()
  actions[event.key]!()
}
