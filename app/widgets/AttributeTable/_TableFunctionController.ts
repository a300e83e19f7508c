import type { RowId } from 'kesto/controls/Grid'
import Message from 'kesto/controls/Message'
import Popup, { okAndCancel } from 'kesto/controls/Popup'
import type { FilteredLayer } from 'kesto/filter/FilterFields'
import type { FilterObject } from 'kesto/filter/FilterObject'
import Control from 'toolkit/Control'
import type Handle from 'toolkit/Handle'
import { handles } from 'toolkit/Handle'
import make from 'toolkit/make'
import FeatureTable from './_FeatureTable'
import type { RelatedRequest } from './_RelationshipTable'
import type ResourceManager from './_ResourceManager'
import type texts from './nls/strings.json'
import type RecordsTable from './RecordsTable'
import showFailure from './showFailure'
import ToolMenu from './ToolMenu'

type Nls = typeof texts

export interface ToolbarOptions {
  nls: Nls
  hideExportButton?: boolean
  filterByMapExtent?: boolean
}

interface TableEvent {
  /** Null for related records, and while no table is shown. */
  layerInfoId: string | null
}

interface Events {
  'show-selected-records': TableEvent
  'show-related-records': TableEvent & { objectIds: RowId[] | null }
  'show-filter': TableEvent
  'toggle-columns': TableEvent
  'export-csv': TableEvent
  'click-close': object
}

/** The toolbar for the records in the active tab. */
export default class TableFunctionController extends Control<Events> {
  activeTable: RecordsTable | null = null
  /** Whether tables only show records within the map's extent. The setting applies to all tables. */
  matchingMap: boolean
  nls: Nls
  selectionMenu: ToolMenu
  showSelectedRecords: HTMLButtonElement
  showRelatedRecords: HTMLButtonElement
  filter: HTMLButtonElement
  columns: HTMLButtonElement
  exportButton: HTMLButtonElement | null
  matchingCheckBox: HTMLButtonElement
  zoomButton: HTMLButtonElement
  refreshButton: HTMLButtonElement
  closeButton: HTMLButtonElement
  _filterPopup: Popup | null = null
  #manager: ResourceManager | null = null
  #tableListeners: Handle | null = null
  /** Counts the requests for related tables. Only the response to the last one is used. */
  #lastRequestId = 0

  constructor({ nls, hideExportButton, filterByMapExtent }: ToolbarOptions) {
    super({ template: '<div role="toolbar"></div>', baseClass: 'table-tools' })
    this.nls = nls
    this.matchingMap = !!filterByMapExtent
    const menu = (this.selectionMenu = this.own(
      new ToolMenu(nls.options, 'corvaneAttributeTableOptionsImage'),
    ))
    const addItem = (text: string, icon: string, onClick: () => void) =>
      menu.add(text, `corvaneAttributeTable${icon}Image`, onClick)
    this.showSelectedRecords = addItem(nls.showSelectedRecords, 'SelectPage', () =>
      this._showSelectedRecords(),
    )
    this.showRelatedRecords = addItem(nls.showRelatedRecords, 'SelectAll', () => this._showRelatedRecords())
    this.filter = addItem(nls.filter, 'Filter', () => this._showFilter())
    this.columns = addItem(nls.columns, 'Columns', () => this._toggleColumns())
    this.exportButton = hideExportButton
      ? null
      : addItem(nls.exportFiles, 'Export', () => this._onExportFiles())
    menu.placeAt(this)
    this.matchingCheckBox = this.addTool(nls.filterByExtent, 'Extent', () => this.switchExtent())
    this.matchingCheckBox.ariaPressed = String(this.matchingMap)
    this.zoomButton = this.addTool(nls.zoomto, 'Zoom', () => this._zoomTo())
    this.addTool(nls.clearSelection, 'Clear', () => this._clearSelection())
    this.refreshButton = this.addTool(nls.refresh, 'Refresh', () => this._refresh())
    this.closeButton = this.addTool(nls.closeMessage, 'Close', () => this._onCloseBtnClicked())
    this.closeButton.classList.add('close-button')
    this.own({ remove: () => this.#tableListeners?.remove() })
    this.own({ remove: () => this._filterPopup?.domNode?.isConnected && this._filterPopup.close() })
  }

  private addTool(text: string, icon: string, onClick: () => void): HTMLButtonElement {
    const button = make('button', 'tool', { type: 'button', title: text, onclick: onClick })
    button.append(
      make('span', `kesto-icon corvaneAttributeTable${icon}Image`),
      make('span', 'text', { textContent: text }),
    )
    this.domNode.append(button)
    return button
  }

  setResourceManager(manager: ResourceManager): void {
    this.#manager = manager
  }

  override startup(): void {
    super.startup()
    this.resetButtonStatus()
  }

  getActiveTable(): RecordsTable | null {
    return this.activeTable
  }

  active(): void {
    const table = this.activeTable
    if (!table) return
    table.active()
    if (this.shouldRead(table)) this.read(table)
  }

  deactive(): void {
    this.activeTable?.deactive()
  }

  /** Activates a table. Reads its records again only if they may have changed, for example with the map's extent. */
  setActiveTable(table: RecordsTable | null, request?: RelatedRequest): void {
    const previous = this.activeTable
    if (previous && !previous.destroyed) {
      previous.cancelThread()
      previous.deactive()
    }
    this.#tableListeners?.remove()
    this.#tableListeners = null
    this.activeTable = table
    if (table) {
      table.active()
      this.#tableListeners = handles(
        table.on('data-loaded', () => this.resetButtonStatus()),
        table.on('clear-selection', () => this.resetButtonStatus()),
        table.on('row-click', () => this.onRowClick()),
      )
      if (this.shouldRead(table)) this.read(table, request)
      this.checkMapInteractiveFeature()
    }
    this.resetButtonStatus()
  }

  private shouldRead(table: RecordsTable): boolean {
    if (!table.tableCreated || table.isCanceled() || !(table instanceof FeatureTable)) return true
    return table.isOutdated || (!table.layerInfo.isTable && (this.matchingMap || table.matchingMap))
  }

  private read(table: RecordsTable, request?: RelatedRequest): void {
    if (table instanceof FeatureTable) table.matchingMap = this.matchingMap
    void table.startQuery(request)
  }

  private switchExtent(): void {
    this.matchingMap = !this.matchingMap
    this.matchingCheckBox.ariaPressed = String(this.matchingMap)
    if (this.activeTable) this.read(this.activeTable)
  }

  private onRowClick(): void {
    this.resetButtonStatus()
    for (const table of Object.values(this.#manager?.featureTableSet ?? {}))
      if (table !== this.activeTable && table.getSelectedRows().length) table.clearSelection(false)
  }

  private get hasSelection(): boolean {
    return !!this.activeTable?.getSelectedRows().length
  }

  resetButtonStatus(): void {
    const { nls, activeTable: table, hasSelection } = this
    const isReady = !!table?.tableCreated
    const layerTable = table instanceof FeatureTable ? table : null
    if (table) this.selectionMenu.rename(this.showSelectedRecords, this.selectedLabel)
    const exportAllLabel = layerTable?.isPartial ? nls.exportFiles : nls.exportAll
    if (table && this.exportButton)
      this.selectionMenu.rename(this.exportButton, hasSelection ? nls.exportSelected : exportAllLabel)
    this.showSelectedRecords.disabled = !isReady || !hasSelection
    this.filter.disabled = !isReady || !layerTable?.isSupportQueryToServer()
    this.matchingCheckBox.disabled = !layerTable
    this.columns.disabled = !isReady
    if (this.exportButton) this.exportButton.disabled = !isReady
    this.zoomButton.disabled = !isReady || !hasSelection || !layerTable?.layerInfo.isShowInMap()
    void this.checkRelatedTables(layerTable)
  }

  private get selectedLabel(): string {
    return this.activeTable?.showSelected ? this.nls.showAllRecords : this.nls.showSelectedRecords
  }

  /** Enables the button once the layer's relationships are known. By then, the selection may have been cleared. */
  private async checkRelatedTables(table: FeatureTable | null): Promise<void> {
    const requestId = ++this.#lastRequestId
    this.showRelatedRecords.disabled = true
    if (!table?.isSupportQueryToServer() || !this.hasSelection) return
    const related = await table.layerInfo.getRelatedTableInfoArray().catch(() => [])
    if (requestId !== this.#lastRequestId || this.destroyed) return
    this.showRelatedRecords.disabled = !table.tableCreated || !related.length || !this.hasSelection
  }

  checkMapInteractiveFeature(): void {
    // Records in inactive tabs stay selected and marked on the map.
    for (const table of Object.values(this.#manager?.featureTableSet ?? {}))
      if (table.layerInfo.isShowInMap()) table.showGraphic()
      else table.hideGraphic()
    const { activeTable } = this
    if (activeTable instanceof FeatureTable)
      this.zoomButton.disabled = !activeTable.layerInfo.isShowInMap() || !this.hasSelection
  }

  private get eventData(): TableEvent {
    const { activeTable: table } = this
    return { layerInfoId: table instanceof FeatureTable ? table.layerInfo.id : null }
  }

  _showSelectedRecords(): void {
    this.activeTable?.toggleSelectedRecords()
    this.selectionMenu.rename(this.showSelectedRecords, this.selectedLabel)
    this.emit('show-selected-records', this.eventData)
  }

  _showRelatedRecords(): void {
    const objectIds = this.activeTable?.getSelectedRows() ?? null
    this.emit('show-related-records', { ...this.eventData, objectIds })
  }

  _toggleColumns(): void {
    this.activeTable?.toggleColumns(this.selectionMenu.domNode)
    this.emit('toggle-columns', this.eventData)
  }

  _onExportFiles(): void {
    const { nls, activeTable: table } = this
    if (table) {
      const message = new Message({
        title: nls.exportFiles,
        text: nls.exportMessage,
        autoHeight: true,
        buttons: okAndCancel(nls, () => {
          void table.exportToCSV()
          message.close()
        }),
      })
    }
    this.emit('export-csv', this.eventData)
  }

  _showFilter(): void {
    const { activeTable: table } = this
    if (table instanceof FeatureTable) void this.openFilter(table)
    this.emit('show-filter', this.eventData)
  }

  private async openFilter(table: FeatureTable): Promise<void> {
    table.showRefreshing(true)
    try {
      const [definition, { default: Filter }] = await Promise.all([
        table.getLayerDefinition(),
        import('kesto/controls/Filter'),
      ])
      if (this.destroyed || table.destroyed) return
      const { nls } = this
      const builder = new Filter({
        noFilterTip: nls.noFilterTip,
        style: 'width:100%;margin-top:22px;',
      })
      this._filterPopup = new Popup({
        title: nls.filter,
        width: 720,
        height: 485,
        content: builder,
        buttons: okAndCancel(nls, () => this.applyFilter(table, builder.toJson())),
      })
      const url = table.layer!.url!
      const filteredLayer = { ...definition, fields: table.getFilterableFields() } as FilteredLayer
      const currentFilter = table.getFilterObj()
      const buildPromise = currentFilter
        ? builder.buildByFilterObj(url, structuredClone(currentFilter), filteredLayer)
        : builder.buildByExpr(url, null, filteredLayer)
      buildPromise.catch(() => undefined)
    } catch (error) {
      showFailure(error as Error)
    } finally {
      table.showRefreshing(false)
    }
  }

  private applyFilter(table: FeatureTable, filter: FilterObject | null): void {
    if (!filter?.expr) {
      new Message({ text: this.nls.setFilterTip })
      return
    }
    table.setFilterObj(filter)
    table.clearSelection(false)
    void table.startQuery()
    this._filterPopup?.close()
    this._filterPopup = null
  }

  _zoomTo(): void {
    void this.activeTable?.zoomTo()
  }

  _clearSelection(): void {
    this.activeTable?.clearSelection(true)
  }

  _refresh(): void {
    void this.activeTable?.refresh()
  }

  _onCloseBtnClicked(): void {
    this.emit('click-close', {})
  }
}
