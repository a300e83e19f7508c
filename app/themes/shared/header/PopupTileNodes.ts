import type { ConfigElement, Position } from 'kesto/AppConfig'
import ViewStack from 'kesto/controls/ViewStack'
import labelPanelButton from 'kesto/utils/labelPanelButton'
import { getPositionStyle } from 'kesto/utils/position'
import showIcon from 'kesto/utils/showIcon'
import Control from 'toolkit/Control'
import { stripHTML } from 'toolkit/html'
import make from 'toolkit/make'
import navigateWithArrows, { horizontalArrows, verticalArrows } from 'toolkit/navigateWithArrows'
import trapFocus from 'toolkit/trapFocus'
import './css/popupTileNodes.css'

/** The tile of a pool element. */
export type TileNode = HTMLButtonElement & { config: ConfigElement }

export interface PopupTileOptions {
  items: ConfigElement[]
  /** For screen readers. */
  label?: string
}

interface Page {
  pageNode: HTMLElement
  pointNode?: HTMLElement
}

export interface Grid {
  rows: number
  cols: number
  cellSize: number
  iconScaled: boolean
  showLabel: boolean
  position: Position
}

const template = `
<div role="dialog">
  <div class="pages" data-attach-point="pagesNode"></div>
  <div class="points kesto-corner-bottom"><div class="points-inner" data-attach-point="pointsNode"></div></div>
</div>`

const margin = 4
const zIndex = 111
/** The smallest width and height of a map with room for three tiles side by side, each large enough for a finger. */
const minSize = 180

/** Shows the elements that don't fit in the header, as pages of tiles over the center of the map. */
export default class PopupTileNodes extends Control {
  items: ConfigElement[]
  viewStack!: ViewStack
  pages: Page[] = []
  nodes: HTMLElement[] = []
  nodeWidth = 0
  oldGridParam: Grid | null = null
  protected pagesNode = this.attached('pagesNode')
  protected pointsNode = this.attached('pointsNode')
  private closeNode = make('button', 'close', { type: 'button' })

  constructor({ items, label = '' }: PopupTileOptions) {
    super({ template, baseClass: 'kesto-header-more-popup' })
    this.items = items
    this.domNode.ariaLabel = label
    labelPanelButton(this.closeNode, 'close')
    this.closeNode.append(make('span', 'close-inner'))
    this.domNode.append(this.closeNode)
    this.listen(this.closeNode, 'click', () => this.hide())
    this.listen(this.domNode, 'keydown', ({ key }) => {
      if (key === 'Escape') this.hide()
    })
    this.own(trapFocus(this.domNode))
    const getCols = () => this.oldGridParam?.cols ?? 1
    const getSteps = () => ({ ...horizontalArrows(), ArrowDown: getCols(), ArrowUp: -getCols() })
    this.own(navigateWithArrows(this.domNode, '.pages button', getSteps))
    this.own(
      navigateWithArrows(this.pointsNode, 'button', () => ({ ...horizontalArrows(), ...verticalArrows() })),
    )
  }

  override startup(): void {
    super.startup()
    this.viewStack = this.own(new ViewStack({}, this.pagesNode))
    this.viewStack.startup()
    this.resize()
    const map = document.getElementById(kestoConfig.mapId)
    if (map) this.watchSize(() => this.resize(), map)
  }

  get isShown(): boolean {
    return !this.destroyed && this.domNode.style.display !== 'none'
  }

  show(): void {
    this.domNode.style.display = 'block'
  }

  hide(): void {
    this.domNode.style.display = 'none'
  }

  /** The owner listens for calls of this method. */
  onNodeClicked(_tile: TileNode): void {
    this.hide()
  }

  override resize(): void {
    const grid = this._calculateGridParam()
    this.nodeWidth = grid ? grid.cellSize - margin : 0
    const position = grid?.position ?? { left: 0, top: 0, width: 0, height: 0, zIndex }
    Object.assign(this.domNode.style, getPositionStyle(position))
    this.domNode.classList.toggle('no-room', !grid)
    this.domNode.classList.toggle('over-page', this.tileArea?.id === kestoConfig.layoutId)
    const { oldGridParam: old } = this
    this.oldGridParam = grid
    if (!grid) return
    if (old?.rows !== grid.rows || old.cols !== grid.cols) {
      this.clearPages()
      this.createPages(grid)
    }
    for (const [index, node] of this.nodes.entries()) this.setItemNodePosition(node, index, grid)
    this.closeNode.style.width = this.closeNode.style.height = `${this.nodeWidth / 4}px`
  }

  _calculateGridParam(): Grid | null {
    const { tileArea } = this
    return tileArea ? calculateGrid(tileArea.clientWidth, tileArea.clientHeight) : null
  }

  /** The element that the tiles are centered in: the map, or the whole page if panels leave too little of the map. */
  private get tileArea(): HTMLElement | null {
    const map = document.getElementById(kestoConfig.mapId)
    const isSmall = map && Math.min(map.clientWidth, map.clientHeight) < minSize
    return isSmall ? document.getElementById(kestoConfig.layoutId) : map
  }

  createPages(grid: Grid): void {
    const count = Math.ceil(this.items.length / (grid.rows * grid.cols))
    for (let page = 0; page < count; page++) {
      const pageNode = make('div', 'page')
      this.createPageItems(page, pageNode, grid)
      this.viewStack.addView(pageNode)
      const pointNode = count > 1 ? this.createPoint(page, count) : undefined
      this.pages.push({ pageNode, pointNode })
    }
    if (count) this._selectPage(0)
  }

  private createPoint(page: number, count: number): HTMLElement {
    const point = make('button', 'point', { type: 'button', ariaLabel: `${page + 1} / ${count}` })
    point.addEventListener('click', () => this._selectPage(page))
    this.pointsNode.append(point)
    return point
  }

  createPageItems(page: number, pageNode: HTMLElement, { rows, cols }: Grid): void {
    const tilesPerPage = rows * cols
    for (let index = page * tilesPerPage; index < (page + 1) * tilesPerPage; index++) {
      if (index < this.items.length) this.createItemNode(index, pageNode)
      else this.createEmptyItemNode(pageNode)
    }
  }

  _selectPage(page: number): void {
    for (const [index, { pointNode }] of this.pages.entries()) {
      pointNode?.classList.toggle('point-selected', index === page)
      if (pointNode) pointNode.ariaCurrent = String(index === page)
    }
    this.viewStack.switchView(page)
  }

  clearPages(): void {
    for (const { pageNode } of this.pages) this.viewStack.removeView(pageNode)
    this.pointsNode.replaceChildren()
    this.pages = []
    this.nodes = []
  }

  createItemNode(index: number, pageNode: HTMLElement): HTMLElement {
    const config = this.items[index]!
    const { id, label = '', icon = '' } = config
    const text = stripHTML(label)
    const tile = Object.assign(
      make('button', 'icon-node kesto-float-leading', { type: 'button', title: label }),
      {
        config,
      },
    )
    tile.setAttribute('settingId', id)
    if ('name' in config && config.name) tile.dataset['widgetName'] = config.name
    tile.append(
      showIcon(make('img', '', { alt: '' }), icon),
      make('span', 'node-label', { title: label, textContent: text }),
    )
    this.listenToTile(tile)
    pageNode.append(tile)
    this.nodes.push(tile)
    return tile
  }

  protected listenToTile(tile: TileNode): void {
    tile.addEventListener('click', () => this.onNodeClicked(tile))
  }

  createEmptyItemNode(pageNode: HTMLElement): void {
    const node = make('div', 'icon-node kesto-float-leading')
    pageNode.append(node)
    this.nodes.push(node)
  }

  setItemNodePosition(node: HTMLElement, index: number, { rows, cols, iconScaled, showLabel }: Grid): void {
    const scale = iconScaled ? this.nodeWidth / 120 : 1
    Object.assign(node.style, {
      width: `${this.nodeWidth}px`,
      height: `${this.nodeWidth}px`,
      marginInlineStart: index % cols ? `${margin / 2}px` : '0',
      marginTop: index % (rows * cols) < cols ? '0' : `${margin / 2}px`,
    })
    const [image, label] = node.children as Iterable<HTMLElement>
    if (!image || !label) return
    image.style.width = image.style.height = `${48 * scale}px`
    label.style.display = showLabel ? 'block' : 'none'
    label.style.fontSize = `${showLabel ? 16 * scale : 16}px`
  }
}

/** As many cells as fit on the map, 3 or 4 each way. On a small map, they shrink. */
export function calculateGrid(width: number, height: number, fullSize = 120): Grid | null {
  const side = Math.min(width, height) - 40
  const isLarge = side >= fullSize * 3
  const cellSize = isLarge ? fullSize : Math.floor(side / 3)
  if (cellSize < 10) return null
  const rows = Math.min(4, Math.floor((height - 40) / cellSize))
  const cols = Math.min(4, Math.floor((width - 40) / cellSize))
  const [top, left] = [(height - cellSize * rows) / 2, (width - cellSize * cols) / 2]
  return {
    rows,
    cols,
    cellSize,
    iconScaled: !isLarge,
    showLabel: isLarge || cellSize >= 80,
    position: {
      top,
      bottom: top,
      left,
      right: left,
      width: cellSize * cols - (margin * (cols - 1)) / 2,
      height: cellSize * rows - (margin * (rows - 1)) / 2,
      zIndex,
    },
  }
}
