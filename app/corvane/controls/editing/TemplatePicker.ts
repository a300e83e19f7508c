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
import countRows, { type Count } from './templatePicker/countRows'
import fullText from './templatePicker/fullText'
import layerItems from './templatePicker/layerItems'
import ServicePictures from './templatePicker/ServicePictures'
import TemplateGrid, { type CellGroup } from './templatePicker/TemplateGrid'
import type TemplateItem from './templatePicker/TemplateItem'
import type { FreeItem, SymbolInfo } from './templatePicker/TemplateItem'

export type { FreeItem, SymbolInfo, TemplateItem }

export interface TemplatePickerOptions {
  /** The layers whose templates are offered, in this order. */
  featureLayers?: FeatureLayer[] | null
  /** The items to offer if there are no layers. */
  items?: FreeItem[] | null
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
  item: FreeItem | null
}

export interface TemplatePickerEvents {
  'selection-change': object
}

/** Pixels: the minimum width of a cell, and the assumed width of a picker that isn't visible yet. */
const [cellWidth, firstWidth] = [88, 300]
/** Milliseconds to wait for slow layers before the others are shown. */
const patience = 3000
const texts = jsapi.widgets.templatePicker

/** Lets users select what to add to feature layers. Each template has a cell with its symbol above its name. */
export default class TemplatePicker extends _EventedWidget<TemplatePickerEvents> {
  override readonly declaredClass = 'corvane.controls.editing.TemplatePicker'
  /** Changes to these properties take effect with the next `update`. */
  featureLayers: FeatureLayer[]
  items: FreeItem[] | null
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
  #shown = new Map<HTMLElement, TemplateItem>()
  #selectedSource: object | null = null
  #pictures = new ServicePictures(() => this.#updateSoon())
  #tip = this.own(
    new CellTip(this.domNode, (cell) => {
      const item = this.#shown.get(cell)
      return item && this.showTooltip ? fullText(item) : ''
    }),
  )
  #timer = 0
  #isWaiting = false
  #late = new WeakSet<FeatureLayer>()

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
    this.own(this.grid.on('choose', (cell) => this.#choose(cell)))
  }

  override startup(): void {
    if (this.started) return
    super.startup()
    this.update(true)
    this.watchSize(() => this.resize(), this.domNode)
  }

  /** Fits the columns to the width. */
  override resize(): void {
    const isSeen = this.domNode.clientWidth > 0
    if (isSeen && this.#isAutomatic && this.#fittingColumns !== this._columns) this.update(true)
  }

  /** Shows what the layers offer now. `recompute` also fits the number of columns to the width. */
  update(recompute = false): void {
    if (!this.started || this.destroyed || this.#waitForLayers()) return
    const { featureLayers, items } = this
    const isGrouped = this.grouping && !!featureLayers.length
    if (this.useLegend) this.#pictures.read(featureLayers)
    this._flItems = featureLayers.map((layer, position) => this._getItemsFromLayer(layer, position))
    this._itItems = featureLayers.length ? [] : (items ?? []).map((item) => this.#freeItem(item))

    const lists = featureLayers.length ? this._flItems : [this._itItems]
    const fitting = recompute ? this.#fittingColumns : this._columns
    const counts = countRows(
      this,
      lists.map(({ length }) => length),
      isGrouped,
      fitting,
    )
    this._rows = counts.rows
    this._columns = counts.columns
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
    if (this.useLegend && this.#pictures.isLoading(layer)) {
      const label = texts.loading
      return [{ label, symbol: null, layer, source: layer, index1: position, index2: 0, loadingCell: 1 }]
    }
    return layerItems(layer).map((item, index) => {
      const picture = this.useLegend && this.#pictures.pictureOf(layer, item.symbol)
      return {
        ...item,
        label: this.#cut(item.label),
        ...(picture && { symbol: picture, legendOverride: true }),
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

  get #fittingColumns(): number {
    return Math.max(1, Math.floor((this.domNode.clientWidth || firstWidth) / cellWidth))
  }

  /**
   * Returns whether layers are still loading, and updates the picker later. Skips layers that fail or take too long.
   */
  #waitForLayers(): boolean {
    const waiting = this.featureLayers.filter((layer) => !layer.loaded && !this.#late.has(layer))
    if (!waiting.length) return false
    if (!this.grid.cells.length) this.#say(texts.loading)
    if (this.#isWaiting) return true
    this.#isWaiting = true
    const loads = waiting.map((layer) => whenLoaded(layer))
    void settleWithin(patience, loads).then(() => {
      this.#isWaiting = false
      for (const [index, layer] of waiting.entries()) {
        if (layer.loaded) continue
        this.#late.add(layer)
        loads[index]!.then(
          () => this.#updateSoon(),
          () => {},
        )
      }
      this.update(true)
    })
    return true
  }

  /** Combines several responses in a row into one update. */
  #updateSoon(): void {
    clearTimeout(this.#timer)
    this.#timer = window.setTimeout(() => this.update())
  }

  #freeItem(item: FreeItem): TemplateItem {
    const { label, description, symbol = null } = item
    return { label: this.#cut(label), description, symbol, item, source: item }
  }

  #cut(label: string): string {
    const letters = [...label]
    const { maxLabelLength: most } = this
    return letters.length > most ? `${letters.slice(0, most).join('').trimEnd()}…` : label
  }

  #show(groups: { name?: string; items: TemplateItem[] }[]): void {
    const { featureLayers, items, columns, emptyMessage } = this
    this.#tip.hide()
    this.#shown.clear()
    const filled = groups.map(
      ({ name, items }): CellGroup => ({ name, cells: items.map((item) => this.#cellOf(item)) }),
    )
    if (!featureLayers.length && !items?.length && emptyMessage) this.#say(emptyMessage)
    else this.grid.show(filled, { columns: this._columns, rows: (columns !== 'auto' && this._rows) || null })
    this.#markSelected()
  }

  #say(message: string): void {
    const { grid } = this
    const { noDataMessage } = grid
    grid.noDataMessage = message
    grid.show([], { columns: 1 })
    grid.noDataMessage = noDataMessage
  }

  #cellOf(item: TemplateItem): HTMLElement {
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
    cell.ariaLabel = fullText(item)
    cell.ariaDisabled = item.loadingCell ? 'true' : null
    this.#shown.set(cell, item)
    return cell
  }

  #choose(cell: HTMLElement): void {
    const item = this.#shown.get(cell)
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
    const [cell = null] = [...this.#shown].find(([, { source }]) => source === this.#selectedSource) ?? []
    this._selectedCell = cell
    this.grid.mark(cell)
  }
}
