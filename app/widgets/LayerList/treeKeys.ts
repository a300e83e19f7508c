import { controlOf } from 'toolkit/Control'
import type LayerListView from './LayerListView'
import LayerRow from './LayerRow'

/** Handles the usual keys of a tree. The space bar turns a layer on or off. */
export default function pressInTree(view: LayerListView, event: KeyboardEvent): void {
  const row = controlOf(event.target as Element)
  if (!(row instanceof LayerRow) || event.ctrlKey || event.metaKey || event.altKey) return
  const rows = view.rows.filter(({ domNode }) => domNode.offsetHeight)
  const index = rows.indexOf(row)
  const [inward, outward] = isRTL ? ['ArrowLeft', 'ArrowRight'] : ['ArrowRight', 'ArrowLeft']
  const go = (to: LayerRow | undefined) => to?.domNode.focus()
  const actions: Record<string, () => void> = {
    ArrowDown: () => go(rows[index + 1]),
    ArrowUp: () => go(rows[index - 1]),
    Home: () => go(rows[0]),
    End: () => go(rows.at(-1)),
    [inward!]: () => {
      if (row.isUnfolded === false) view._fold(row)
      else if (row.isUnfolded && !row.layerInfo.isLeaf()) go(rows[index + 1])
    },
    [outward!]: () => {
      const { parentLayerInfo } = row.layerInfo
      if (row.isUnfolded) view._fold(row)
      else go(rows.find(({ layerInfo }) => layerInfo === parentLayerInfo))
    },
    Enter: () => view._onRowTrClick(row),
    ' ': () => row.press(),
  }
  if (!Object.hasOwn(actions, event.key)) return
  event.preventDefault()
  actions[event.key]!()
}
