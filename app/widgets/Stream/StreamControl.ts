import type Geometry from 'corvane/geometry/Geometry'
import Graphic from 'corvane/graphic'
import type StreamLayer from 'corvane/layers/StreamLayer'
import type CorvaneMap from 'corvane/map'
import { fromJson } from 'corvane/symbols/jsonUtils'
import SimpleFillSymbol from 'corvane/symbols/SimpleFillSymbol'
import CheckBox from 'kesto/controls/CheckBox'
import DrawBox from 'kesto/controls/DrawBox'
import FilterUtils from 'kesto/filterUtils'
import showFailure from 'kesto/utils/showFailure'
import Control from 'toolkit/Control'
import type Handle from 'toolkit/Handle'
import NumberBox from 'toolkit/NumberBox'
import FilterItem from './FilterItem'
import FilterOption from './FilterOption'
import type texts from './nls/strings.json'
import type { StreamLayerEntry } from './StreamConfig'
import template from './StreamControl.html?raw'

interface Options {
  id: string
  map: CorvaneMap
  streamLayer: StreamLayer
  config: StreamLayerEntry
  nls: typeof texts
}

/** Controls one stream layer. The configuration determines what users can change. */
export default class StreamControl extends Control {
  config: StreamLayerEntry
  streamLayer: StreamLayer
  isStreaming = true
  mapExtentChangeHandler: Handle | null = null
  filterItems: FilterItem[] = []
  spatialFilterToggle: CheckBox
  attrFilterToggle: CheckBox
  mapAreaControl?: FilterOption
  drawAreaControl?: FilterOption
  drawTool?: DrawBox
  private map: CorvaneMap
  private nls: typeof texts
  private startBtn = this.attached('startBtn')
  private previousSpinner = this.own(
    new NumberBox({ min: 0, max: 100, step: 1, autoCorrect: true }, this.attached('previousSpinner')),
  )
  /** Waits until the service has applied a drawn area. */
  private filterListener?: Handle

  constructor({ id, map, streamLayer, config, nls }: Options) {
    super({ template, texts: nls, baseClass: 'kesto-widget-stream-control' })
    this.domNode.id = id
    this.config = config
    this.map = map
    this.streamLayer = streamLayer
    this.nls = nls
    const makeToggle = (attachPoint: string, label: string, onChange: (isOn: boolean) => void) =>
      this.own(new CheckBox({ text: label, onChange }, this.attached(attachPoint)))
    this.spatialFilterToggle = makeToggle('spatialFilterControl', nls.useSpatialFilter, (isOn) =>
      this._toggleSpatialFilter(isOn),
    )
    this.attrFilterToggle = makeToggle('attrFilterControl', nls.useAttributeFilter, (isOn) =>
      this._toggleAttributeFilter(isOn),
    )
    this._applyConfig()
    this._bindEvents()
    this.restoreOnDestroy()
  }

  startStreaming(): void {
    this.streamLayer.connect()
  }

  stopStreaming(): void {
    this.streamLayer.disconnect(() => this.streamLayer.clear())
  }

  _applyConfig(): void {
    const { startStop, clear, drawPrevious, spatialFilter } = this.config
    this.startBtn.hidden = startStop !== true
    this.attached('clearBtn').hidden = clear !== true
    this.attached('drawPreviousSection').hidden = drawPrevious !== true
    this.createAreaOptions()
    this.createFilterItems()
    this.attached('filterLabelSection').hidden = !spatialFilter && this.attrFilterToggle.domNode.hidden
  }

  private createAreaOptions(): void {
    const { mapExtentFilter, drawExtentFilter, spatialFilter } = this.config
    const hasAreaFilter = spatialFilter === true && !!(mapExtentFilter || drawExtentFilter)
    this.spatialFilterToggle.domNode.hidden = !hasAreaFilter
    if (!hasAreaFilter) return
    const group = mapExtentFilter && drawExtentFilter ? `${this.domNode.id}_sf` : undefined
    const addOption = (label: string, onChange: (isSelected: boolean) => void) => {
      const option = this.own(new FilterOption({ label, group }))
      option.on('change', onChange)
      return option.placeAt(this.attached('spatialFilterSection'))
    }
    const { showMapAreaObservations, showObservationsByDrawing } = this.nls
    if (mapExtentFilter)
      this.mapAreaControl = addOption(showMapAreaObservations, (isSelected) =>
        this._mapAreaFilterChange(isSelected),
      )
    if (!drawExtentFilter) return
    this.drawAreaControl = addOption(showObservationsByDrawing, (isSelected) =>
      this._drawAreaFilterChange(isSelected),
    )
    this._createDrawAreaFilterControl()
  }

  private createFilterItems(): void {
    const { attrFilter, filterList = [] } = this.config
    const utils = new FilterUtils()
    // Leave out filters that were saved unfinished, because they can't be applied.
    const entries = filterList.filter(({ filterInfo }) => utils._validatePartsObj(filterInfo))
    const hasFilters = !!attrFilter && entries.length > 0
    this.attrFilterToggle.domNode.hidden = !hasFilters
    if (!hasFilters) return
    const { streamLayer, nls } = this
    const group = entries.length > 1 ? `${this.domNode.id}_attFilterItem` : undefined
    const currentExpression = streamLayer.getDefinitionExpression()
    this.filterItems = entries.map((config) => {
      const checked = config.inherited === true && config.definitionExpression === currentExpression
      return this.own(new FilterItem({ streamLayer, config, nls, group, checked })).placeAt(
        this.attached('attrFilterSection'),
      )
    })
    if (this.filterItems.some(({ option }) => option.checked)) this.attrFilterToggle.check()
  }

  _bindEvents(): void {
    const { streamLayer, previousSpinner } = this
    this.listen(this.startBtn, 'click', () => {
      this.isStreaming = !this.isStreaming
      this.startBtn.classList.toggle('stop', this.isStreaming)
      this.attached('startBtnLabel').textContent =
        this.nls[this.isStreaming ? 'stopStreaming' : 'startStreaming']
      if (this.isStreaming) this.startStreaming()
      else this.stopStreaming()
    })
    this.listen(this.attached('clearBtn'), 'click', () => streamLayer.clear())
    if (this.config.drawPrevious === true) {
      streamLayer.setMaximumTrackPoints(streamLayer.maximumTrackPoints || 1)
      // `maximumTrackPoints` includes the latest observation, but the box doesn't.
      previousSpinner.setValue(streamLayer.maximumTrackPoints - 1)
      this.listen(previousSpinner.inputNode, 'input', () =>
        streamLayer.setMaximumTrackPoints(previousSpinner.getValue()! + 1),
      )
    }
    this.own(streamLayer.on('drawing-error-change', () => this.showErrors()))
    this.own(streamLayer.on('filter-change', ({ error }) => this.showErrors(error)))
    this.showErrors()
  }

  private showErrors(filterError?: Error): void {
    const { connected, drawingError } = this.streamLayer
    const { filterRefused, filterUnusable, connectionLost } = this.nls
    const node = this.attached('statusNode')
    if (filterError) console.warn(filterError)
    if (drawingError && !connected) showFailure(node, connectionLost, () => this.startStreaming())
    else showFailure(node, drawingError ? filterUnusable : filterError && filterRefused)
  }

  // Areas

  _toggleSpatialFilter(isOn: boolean): void {
    this.attached('spatialFilterSection').hidden = !isOn
    if (isOn) return
    this.mapAreaControl?.uncheck()
    this.drawAreaControl?.uncheck()
    this.limitTo(null)
  }

  _mapAreaFilterChange(isSelected: boolean): void {
    this.limitTo(isSelected ? 'map' : null)
  }

  _drawAreaFilterChange(isSelected: boolean): void {
    this.drawTool!.domNode.hidden = !isSelected
    if (isSelected) return
    this.drawTool!.reset()
    this.limitTo(null)
  }

  _createDrawAreaFilterControl(): void {
    const { map, config } = this
    const polygonSymbol = config.drawSymbol && fromJson(config.drawSymbol)
    const drawTool = new DrawBox({
      map,
      polygonSymbol,
      showClear: true,
      keepOneGraphic: true,
      geoTypes: ['EXTENT'],
    })
    this.drawTool = this.own(drawTool).placeAt(this.attached('spatialFilterSection'))
    drawTool.domNode.hidden = true
    drawTool.on('draw-end', (graphic) => {
      // Show only the outline, so that observations in the area stay visible.
      const outline = new Graphic(graphic.toJson())
      outline.setSymbol((outline.symbol as SimpleFillSymbol).setStyle(SimpleFillSymbol.STYLE_NULL))
      drawTool.addGraphic(outline)
      this.filterListener?.remove()
      this.filterListener = this.streamLayer.once('filter-change', ({ filter, error }) => {
        // Clear the map now, before the service sends the observations in the area.
        if (filter.geometry && !error) this._clearOutsideGraphics()
      })
      this.limitTo(outline.geometry)
    })
    drawTool.on('clear', () => this.drawAreaControl!.checked && this.limitTo('map'))
  }

  _clearOutsideGraphics(): void {
    this.streamLayer.clear()
  }

  /** Limits the stream to an area, or to what the map shows from now on. Null removes the limit. */
  private limitTo(area: Geometry | 'map' | null): void {
    const { map, streamLayer } = this
    this.mapExtentChangeHandler?.remove()
    this.mapExtentChangeHandler =
      area === 'map'
        ? map.on('extent-change', ({ extent }) => streamLayer.setGeometryDefinition(extent))
        : null
    streamLayer.setGeometryDefinition(area === 'map' ? map.extent : area)
  }

  // Attributes

  _toggleAttributeFilter(isOn: boolean): void {
    this.attached('attrFilterSection').hidden = !isOn
    if (isOn) return
    for (const item of this.filterItems) item.unCheck()
    this.streamLayer.setDefinitionExpression(null)
  }

  /** Restores the layer when this control is removed, because users could no longer change what it has set. */
  private restoreOnDestroy(): void {
    const { streamLayer } = this
    const { where, geometry } = streamLayer.getFilter()
    this.own({
      remove: () => {
        this.mapExtentChangeHandler?.remove()
        this.filterListener?.remove()
        const current = streamLayer.getFilter()
        if (current.where !== where) streamLayer.setDefinitionExpression(where)
        if (current.geometry !== geometry) streamLayer.setGeometryDefinition(geometry)
        if (!this.isStreaming && streamLayer.getMap()) this.startStreaming()
      },
    })
  }
}
