import PopupTileNodes, { calculateGrid, type Grid } from 'themes/shared/header/PopupTileNodes'
import make from 'toolkit/make'
import type IconItem from './IconItem'

/** Shows the icons that don't fit in the bar, divided into pages. They are the bar's own icons, not copies. */
export default class PopupMoreNodes extends PopupTileNodes {
  constructor(
    private icons: IconItem[],
    label: string,
  ) {
    super({ items: icons.map(({ config }) => config), label })
    this.domNode.classList.add('kesto-anchorbar-more')
  }

  /** Each page is only as tall as its icons need. */
  override _calculateGridParam(): Grid | null {
    const { clientWidth, clientHeight } = document.getElementById(kestoConfig.mapId)!
    const grid = calculateGrid(clientWidth, clientHeight, 80)
    if (!grid) return null
    const rows = Math.min(grid.rows, Math.ceil(this.items.length / grid.cols))
    const height = grid.cellSize * rows
    const top = (clientHeight - height) / 2
    return { ...grid, rows, position: { ...grid.position, top, bottom: top, height } }
  }

  override createItemNode(index: number, pageNode: HTMLElement): HTMLElement {
    const cell = make('div', 'icon-node kesto-float-leading')
    cell.append(this.icons[index]!.domNode)
    pageNode.append(cell)
    this.nodes.push(cell)
    return cell
  }
}
