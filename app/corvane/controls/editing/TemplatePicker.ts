import '../../css/TemplatePicker.css'
import make from 'toolkit/make'
import settleWithin from 'toolkit/settleWithin'
import type FeatureLayer from '../../layers/FeatureLayer'
import type FeatureTemplate from '../../layers/FeatureTemplate'
import type FeatureType from '../../layers/FeatureType'
import whenLoaded from '../../layers/whenLoaded'
import jsapi from '../../nls/jsapi'
import _EventedWidget from '../_EventedWidget'
import TemplatePickerItem from './TemplatePickerItem'
import CellTip from './templatePicker/CellTip'
import calculateLayout, { type Count } from './templatePicker/calculateLayout'
import createLayerItems from './templatePicker/createLayerItems'
import getFullText from './templatePicker/getFullText'
import ServiceSymbols from './templatePicker/ServiceSymbols'
import TemplateGrid, { type CellGroup } from './templatePicker/TemplateGrid'
import type TemplateItem from './templatePicker/TemplateItem'
import type { CustomItem, SymbolInfo } from './templatePicker/TemplateItem'

export type { CustomItem, SymbolInfo, TemplateItem }

export interface TemplatePickerOptions {
  /** The layers whose templates are offered, in this order. */
  featureLayers?: FeatureLayer[] | null
  /** The items to offer if there are no layers. */
  items?: CustomItem[] | null
  /** If both are "auto", the number of columns depends on the width. */
  rows?: Count
  columns?: Count
  /** Lists each layer's templates below its name. */
  grouping?: boolean
  showTooltip?: boolean
  /** Longer labels are cut. */
  maxLabelLength?: number | null
  /** Shown if there are neither layers nor items. */
  emptyMessage?: string
  /** If a layer draws only its selected features, shows the symbols of the map service that draws the others. */
  useLegend?: boolean
  /** The size of symbols in pixels. */
  surfaceWidth?: number
  surfaceHeight?: number
  style?: string
  class?: string
}

/** What the user has selected: a template, or what the picker offered instead of templates. */
export interface SelectedTemplate {
  featureLayer: FeatureLayer | null
  /** The feature type that the template belongs to, if any. */
  type: FeatureType | null
  template: FeatureTemplate | null
  /** The selected class of the renderer, if the layer has no templates. */
  symbolInfo: SymbolInfo | null
  /** The selected item, if the picker has no layers. */
  item: CustomItem | null
}

export interface TemplatePickerEvents {
  'selection-change': object
}

/** Pixels: the minimum width of a cell, and the assumed width of a picker that isn't visible yet. */
const [minCellWidth, defaultWidth] = [88, 300]
/** Milliseconds to wait for slow layers before the others are shown. */
const loadTimeout = 3000
const texts = jsapi.widgets.templatePicker

/** Lets users select what to add to feature layers. Each template has a cell with its symbol above its name. */
export default class TemplatePicker extends _EventedWidget<TemplatePickerEvents> {
  override readonly declaredClass = 'corvane.controls.editing.TemplatePicker'
  /** Changes to these properties take effect with the next `update`. */
  featureLayers: FeatureLayer[]
  items: CustomItem[] | null
  rows: Count
  columns: Count
  grouping: boolean
  showTooltip: boolean
  maxLabelLength: number
  emptyMessage: string
  useLegend: boolean
  readonly surfaceWidth: number
  readonly surfaceHeight: number

  readonly grid = this.own(new TemplateGrid(texts.label))
  /** False for as many rows as needed. */
  _rows: number | false = false
  _columns = 1
  /** The items of each layer and, in `_itItems`, those of a picker without layers. */
  _flItems: TemplateItem[][] = []
  _itItems: TemplateItem[] = []
  _selectedCell: HTMLElement | null = null
  _selectedItem: SelectedTemplate | null = null

  onSelectionChange = this.hook('selection-change')

  /** The controls in the cells by the `source` of their items, so that updates can reuse them. */
  #controls = new Map<object, TemplatePickerItem>()
  #itemsByCell = new Map<HTMLElement, TemplateItem>()
  #selectedSource: object | null = null
  #serviceSymbols = new ServiceSymbols(() => this.#scheduleUpdate())
  #tip = this.own(
    new CellTip(this.domNode, (cell) => {
      const item = this.#itemsByCell.get(cell)
      return item && this.showTooltip ? getFullText(item) : ''
    }),
  )
  #timer = 0
  #isWaiting = false
  #slowLayers = new WeakSet<FeatureLayer>()

  constructor(options: TemplatePickerOptions, node?: HTMLElement | string | null) {
    super({ baseClass: `templatePicker ${options.class ?? ''}` }, node)
    if (!options.featureLayers && !options.items)
      console.error("TemplatePicker: please provide 'featureLayers' or 'items' parameter in the constructor")
    this.featureLayers = options.featureLayers ?? []
    this.items = options.items ?? null
    this.rows = options.rows ?? 'auto'
    this.columns = options.columns ?? 'auto'
    this.grouping = options.grouping ?? true
    this.showTooltip = options.showTooltip ?? true
    this.maxLabelLength = options.maxLabelLength || Number.POSITIVE_INFINITY
    this.emptyMessage = options.emptyMessage ?? texts.creationDisabled
    this.useLegend = options.useLegend ?? true
    this.surfaceWidth = options.surfaceWidth ?? 30
    this.surfaceHeight = options.surfaceHeight ?? 30
    this.domNode.style.cssText += options.style ?? ''
    this.grid.placeAt(this.domNode)
    this.own(this.grid.on('select', (cell) => this.#selectCell(cell)))
  }

  override startup(): void {
    if (this.started) return
    super.startup()
    this.update(true)
    this.watchSize(() => this.resize(), this.domNode)
  }

  /** Fits the columns to the width. */
  override resize(): void {
    const isVisible = this.domNode.clientWidth > 0
    if (isVisible && this.#isAutomatic && this.#maxColumns !== this._columns) this.update(true)
  }

  /** Shows what the layers offer now. `recompute` also fits the number of columns to the width. */
  update(recompute = false): void {
    if (!this.started || this.destroyed || this.#waitForLayers()) return
    const { featureLayers, items } = this
    const isGrouped = this.grouping && !!featureLayers.length
    if (this.useLegend) this.#serviceSymbols.load(featureLayers)
    this._flItems = featureLayers.map((layer, position) => this._getItemsFromLayer(layer, position))
    this._itItems = featureLayers.length ? [] : (items ?? []).map((item) => this.#createCustomItem(item))

    const lists = featureLayers.length ? this._flItems : [this._itItems]
    const columnCount = recompute ? this.#maxColumns : this._columns
    const layout = calculateLayout(
      this,
      lists.map(({ length }) => length),
      isGrouped,
      columnCount,
    )
    this._rows = layout.rows
    this._columns = layout.columns
    this.#show(
      isGrouped
        ? lists.map((list, index) => ({ name: featureLayers[index]!.name, items: list }))
        : [{ items: lists.flat() }],
    )
  }

  /** Null if nothing is selected. */
  getSelected(): SelectedTemplate | null {
    return this._selectedItem
  }

  clearSelection(): void {
    this.#select(null)
    this.onSelectionChange()
  }

  /** The items to offer for a layer. Callers can replace this method to offer fewer. */
  _getItemsFromLayer(layer: FeatureLayer, position: number): TemplateItem[] {
    if (this.useLegend && this.#serviceSymbols.isLoading(layer)) {
      const label = texts.loading
      return [{ label, symbol: null, layer, source: layer, index1: position, index2: 0, loadingCell: 1 }]
    }
    return createLayerItems(layer).map((item, index) => {
      const serviceSymbol = this.useLegend && this.#serviceSymbols.getSymbol(layer, item.symbol)
      return {
        ...item,
        label: this.#truncate(item.label),
        ...(serviceSymbol && { symbol: serviceSymbol, legendOverride: true }),
        index1: position,
        index2: index,
      }
    })
  }

  override destroy(): void {
    clearTimeout(this.#timer)
    for (const control of this.#controls.values()) control.destroy()
    super.destroy()
  }

  get #isAutomatic(): boolean {
    return this.rows === 'auto' && this.columns === 'auto'
  }

  get #maxColumns(): number {
    return Math.max(1, Math.floor((this.domNode.clientWidth || defaultWidth) / minCellWidth))
  }

  /**
   * Returns whether layers are still loading, and updates the picker later. Skips layers that fail or take too long.
   */
  #waitForLayers(): boolean {
    const pendingLayers = this.featureLayers.filter((layer) => !layer.loaded && !this.#slowLayers.has(layer))
    if (!pendingLayers.length) return false
    if (!this.grid.cells.length) this.#showMessage(texts.loading)
    if (this.#isWaiting) return true
    this.#isWaiting = true
    const loads = pendingLayers.map((layer) => whenLoaded(layer))
    void settleWithin(loadTimeout, loads).then(() => {
      this.#isWaiting = false
      for (const [index, layer] of pendingLayers.entries()) {
        if (layer.loaded) continue
        this.#slowLayers.add(layer)
        loads[index]!.then(
          () => this.#scheduleUpdate(),
          () => {},
        )
      }
      this.update(true)
    })
    return true
  }

  /** Combines several responses in a row into one update. */
  #scheduleUpdate(): void {
    clearTimeout(this.#timer)
    this.#timer = window.setTimeout(() => this.update())
  }

  #createCustomItem(item: CustomItem): TemplateItem {
    const { label, description, symbol = null } = item
    return { label: this.#truncate(label), description, symbol, item, source: item }
  }

  #truncate(label: string): string {
    const characters = [...label]
    const { maxLabelLength: maxLength } = this
    return characters.length > maxLength ? `${characters.slice(0, maxLength).join('').trimEnd()}…` : label
  }

  #show(groups: { name?: string; items: TemplateItem[] }[]): void {
    const { featureLayers, items, columns, emptyMessage } = this
    this.#tip.hide()
    this.#itemsByCell.clear()
    const cellGroups = groups.map(
      ({ name, items }): CellGroup => ({ name, cells: items.map((item) => this.#getCell(item)) }),
    )
    if (!featureLayers.length && !items?.length && emptyMessage) this.#showMessage(emptyMessage)
    else
      this.grid.show(cellGroups, { columns: this._columns, rows: (columns !== 'auto' && this._rows) || null })
    this.#markSelected()
  }

  #showMessage(message: string): void {
    const { grid } = this
    const { noDataMessage } = grid
    grid.noDataMessage = message
    grid.show([], { columns: 1 })
    grid.noDataMessage = noDataMessage
  }

  #getCell(item: TemplateItem): HTMLElement {
    const { source, label, symbol, legendOverride, template } = item
    let control = this.#controls.get(source)
    if (!control || control.label !== label || control.symbol !== symbol) {
      const { surfaceWidth, surfaceHeight } = this
      const cell = control?.domNode.parentElement ?? make('div', 'cell', { role: 'option', tabIndex: -1 })
      control?.destroy()
      control = new TemplatePickerItem({
        label,
        symbol,
        legendOverride,
        template,
        surfaceWidth,
        surfaceHeight,
      }).placeAt(cell)
      control.startup()
      this.#controls.set(source, control)
    }
    const cell = control.domNode.parentElement!
    cell.ariaLabel = getFullText(item)
    cell.ariaDisabled = item.loadingCell ? 'true' : null
    this.#itemsByCell.set(cell, item)
    return cell
  }

  #selectCell(cell: HTMLElement): void {
    const item = this.#itemsByCell.get(cell)
    if (!item || item.loadingCell) return
    this.#select(item.source === this.#selectedSource ? null : item)
    this.onSelectionChange()
  }

  #select(item: TemplateItem | null): void {
    this.#selectedSource = item?.source ?? null
    this._selectedItem = item && {
      featureLayer: item.layer ?? null,
      type: item.type ?? null,
      template: item.template ?? null,
      symbolInfo: item.symbolInfo ?? null,
      item: item.item ?? null,
    }
    this.#markSelected()
  }

  /** An item stays selected even while the picker doesn't offer it. */
  #markSelected(): void {
    const [cell = null] =
      [...this.#itemsByCell].find(([, { source }]) => source === this.#selectedSource) ?? []
    this._selectedCell = cell
    this.grid.markSelected(cell)
  }
}
