import type BaseWidget from 'kesto/BaseWidget'
import type { DropMenuItem } from 'kesto/controls/DropMenu'
import type LayerInfo from 'kesto/LayerInfos/LayerInfo'
import type LayerInfos from 'kesto/LayerInfos/LayerInfos'
import Control, { controlOf } from 'toolkit/Control'
import topic from 'toolkit/topic'
import type { LayerListConfig } from './LayerListConfig'
import LayerRow from './LayerRow'
import type texts from './nls/strings.json'
import type PopupMenu from './PopupMenu'
import handleTreeKey from './treeKeys'

interface Options {
  operLayerInfos: LayerInfos
  layerListWidget: BaseWidget<typeof texts>
  config: LayerListConfig
}

const template = `
<table class="layer-list-table" role="tree" aria-label="\${titleLayers}">
  <tbody class="layers-list-body" role="none" data-attach-point="layerListTable"></tbody>
  <tbody class="layers-list-body" role="none" data-attach-point="tableListTable"></tbody>
</table>`

/** The tree of the map's layers, with its tables below them. */
export default class LayerListView extends Control {
  _currentSelectedLayerRowNode: HTMLElement | null = null
  /** The menu opened last. */
  currentPopupMenu: PopupMenu | null = null
  private layerListTable = this.attached<HTMLTableSectionElement>('layerListTable')
  private tableListTable = this.attached<HTMLTableSectionElement>('tableListTable')
  private operLayerInfos: LayerInfos
  private layerListWidget: BaseWidget<typeof texts>
  private config: LayerListConfig
  #rows = new Map<LayerInfo, LayerRow>()
  #currentRow?: LayerRow

  constructor({ operLayerInfos, layerListWidget, config }: Options) {
    super({ template, texts: layerListWidget.nls })
    this.operLayerInfos = operLayerInfos
    this.layerListWidget = layerListWidget
    this.config = config
    for (const info of operLayerInfos.getLayerInfoArray()) this.drawListNode(info, 0, this.layerListTable)
    for (const info of operLayerInfos.getTableInfoArray()) this.drawListNode(info, 0, this.tableListTable)
    this.makeCurrent(this.rows[0])

    this.listen(this.domNode, 'click', (event) => this.onClick(event))
    this.listen(this.domNode, 'keydown', (event) => handleTreeKey(this, event))
    this.listen(this.domNode, 'focusin', ({ target }) => this.makeCurrent(rowOf(target as Element)))
    // Close an open menu, because it wouldn't scroll with the list.
    this.listen(document, 'scroll', ({ target }) => this.onScroll(target as Node), { capture: true })
    this.listen(window, 'resize', () => this._hideCurrentPopupMenu())
    this.own(topic.subscribe('/dnd/move/start', () => this._hideCurrentPopupMenu()))
  }

  /** All rows from top to bottom, including collapsed ones. */
  get rows(): LayerRow[] {
    return [...this.domNode.querySelectorAll('.layer-row')].map((node) => controlOf(node) as LayerRow)
  }

  drawListNode(layerInfo: LayerInfo, depth: number, parent: HTMLElement): void {
    const row = this.addLayerNode(layerInfo, depth, parent)
    const { newSubLayers } = layerInfo
    for (const child of newSubLayers) this.drawListNode(child, depth + 1, row.subNode)
    const hasLegend = !newSubLayers.length && !layerInfo.isTable && !!this.config.showLegend
    if (newSubLayers.length || (hasLegend && this.addLegendNode(layerInfo, row.subNode)))
      row.isExpanded = false
  }

  addLayerNode(layerInfo: LayerInfo, depth: number, parent: HTMLElement): LayerRow {
    const { layerListWidget, config } = this
    const row = this.own(new LayerRow({ layerInfo, depth, layerListWidget, config }))
    this.#rows.set(layerInfo, row)
    row.menu.on('onMenuClick', (item) => this._onPopupMenuItemClick(layerInfo, row.menu, item))
    parent.append(row.domNode, row.contentNode)
    return row
  }

  /** Returns false if the layer can't create a legend. The list then works without it. */
  addLegendNode(layerInfo: LayerInfo, parent: HTMLTableElement): boolean {
    try {
      const legends = layerInfo.createLegendsNode()
      const { empty, legendFailed } = this.layerListWidget.nls
      Object.assign(legends.dataset, { empty, failed: legendFailed })
      const row = parent.insertRow()
      row.className = 'legend-node-tr'
      const cell = row.insertCell()
      cell.className = 'legend-node-td'
      cell.append(legends)
      return true
    } catch (error) {
      console.error(error)
      return false
    }
  }

  updateVisibility(layerInfos: LayerInfo[]): void {
    for (const info of layerInfos) this.#rows.get(info)?.updateVisibility()
  }

  /** Sets the row that the Tab key moves to. */
  makeCurrent(row: LayerRow | undefined): void {
    if (!row || row === this.#currentRow) return
    if (this.#currentRow) this.#currentRow.isCurrent = false
    this.#currentRow = row
    row.isCurrent = true
  }

  /** The top layer that the current row belongs to. */
  get currentLayer(): LayerInfo | undefined {
    let info = this.#currentRow?.layerInfo
    while (info?.parentLayerInfo) info = info.parentLayerInfo
    return info
  }

  /** Focuses a layer's row, or the first one if the layer is gone. */
  focus(layerInfo?: LayerInfo): void {
    if (layerInfo) this.makeCurrent(this.#rows.get(layerInfo))
    this.#currentRow?.domNode.focus()
  }

  private onClick(event: MouseEvent): void {
    const target = event.target as Element
    const row = rowOf(target)
    if (!row) return
    if (target.closest('.col3')) this._onPopupMenuClick(row, event)
    else if (target.closest('.div-select')) this._onCkSelectNodeClick(row, event)
    else this._onRowTrClick(row)
  }

  _onRowTrClick(row: LayerRow): void {
    this._hideCurrentPopupMenu()
    this._changeSelectedLayerRow(row.domNode)
    this._fold(row)
  }

  /** Expands or collapses a row. Its legend is requested when it first becomes visible. */
  _fold(row: LayerRow): void {
    if (row.isExpanded === null) return
    row.isExpanded = !row.isExpanded
    if (!row.isExpanded || !row.layerInfo.isLeaf()) return
    const legends = row.subNode.querySelector<HTMLElement>('.legends-div')
    if (legends?.querySelector('.legends-loading-img'))
      row.layerInfo.drawLegends(legends, this.layerListWidget.appConfig.portalUrl)
  }

  /** The checkbox has already changed. Events of the layer model then update it and the others. */
  _onCkSelectNodeClick(row: LayerRow, event: Event): void {
    event.stopPropagation()
    row.layerInfo.setTopLayerVisible(row.isChecked)
  }

  _changeSelectedLayerRow(row: HTMLElement): void {
    if (row === this._currentSelectedLayerRowNode) return
    this._currentSelectedLayerRowNode?.classList.remove('kesto-widget-row-selected')
    this._currentSelectedLayerRowNode = row
    row.classList.add('kesto-widget-row-selected')
  }

  _onPopupMenuClick({ menu, domNode }: LayerRow, event: Event): void {
    event.stopPropagation()
    this._changeSelectedLayerRow(domNode)
    if (menu.state === 'opened') {
      menu.closeDropMenu()
      return
    }
    if (this.currentPopupMenu !== menu) this._hideCurrentPopupMenu()
    this.currentPopupMenu = menu
    void menu.openDropMenu()
  }

  /** Closes the open menu, or cancels one that hasn't opened yet. */
  _hideCurrentPopupMenu(): void {
    this.currentPopupMenu?.closeDropMenu()
    this.currentPopupMenu = null
  }

  _onPopupMenuItemClick(layerInfo: LayerInfo, menu: PopupMenu, { key = '', extraData }: MenuChoice): void {
    if (key === 'transparency') {
      if (menu.isTransNodeShown) menu.hideTransNode()
      else menu.showTransNode(layerInfo.getOpacity())
      return
    }
    const hadFocus = menu.domNode.contains(document.activeElement)
    const result = menu.popupMenuInfo?.onPopupMenuClick({
      itemKey: key,
      extraData,
      layerListWidget: this.layerListWidget,
      layerListView: this,
    })
    if (!result?.closeMenu) return
    menu.closeDropMenu()
    // A row loses the focus when it is moved.
    if (hadFocus) menu.btnNode.focus()
  }

  moveUpLayer(id: string): void {
    const neighborId = this.operLayerInfos.moveUpLayer(id)
    if (neighborId) this._exchangeLayerTrNode(neighborId, id)
  }

  moveDownLayer(id: string): void {
    const neighborId = this.operLayerInfos.moveDownLayer(id)
    if (neighborId) this._exchangeLayerTrNode(id, neighborId)
  }

  /** Moves the rows of the lower layer above those of the upper one, without recreating them. */
  _exchangeLayerTrNode(upperId: string, lowerId: string): void {
    const rows = [...this.layerListTable.rows]
    const find = (attribute: string, id: string) => rows.find((row) => row.getAttribute(attribute) === id)
    const [row, content] = [find('layerTrNodeId', lowerId), find('layerContentTrNodeId', lowerId)]
    if (row && content) find('layerTrNodeId', upperId)?.before(row, content)
  }

  private onScroll(scrolled: Node): void {
    if (scrolled.contains(this.domNode)) this._hideCurrentPopupMenu()
  }
}

type MenuChoice = DropMenuItem & { extraData?: Record<string, unknown> }

function rowOf(element: Element): LayerRow | undefined {
  const node = element.closest('.layer-row')
  const control = node ? controlOf(node) : undefined
  return control instanceof LayerRow ? control : undefined
}
