import type Polygon from 'corvane/geometry/Polygon'
import type Polyline from 'corvane/geometry/Polyline'
import Graphic from 'corvane/graphic'
import GraphicsLayer from 'corvane/layers/GraphicsLayer'
import TextSymbol from 'corvane/symbols/TextSymbol'
import UndoManager from 'corvane/undoManager'
import BaseWidget from 'kesto/BaseWidget'
import DrawBox, { type CommonType, type GeoType } from 'kesto/controls/DrawBox'
import LoadingIndicator from 'kesto/controls/LoadingIndicator'
import SymbolChooser, { type SymbolChooserOptions } from 'kesto/controls/SymbolChooser'
import ViewStack from 'kesto/controls/ViewStack'
import LayerInfos from 'kesto/LayerInfos/LayerInfos'
import setAriaDisabled from 'kesto/utils/setAriaDisabled'
import topic from 'toolkit/topic'
import UnloadGuard from 'toolkit/UnloadGuard'
import createLabel from './createLabel'
import DrawOperation from './DrawOperation'
import {
  createFeatureLayers,
  createGraphicsLayers,
  type DisplayLayers,
  layerFor,
  objectIdName,
} from './displayLayers'
import measure from './measure'
import type texts from './nls/strings.json'
import {
  type AreaUnit,
  areaUnits,
  type DistanceUnit,
  type DrawConfig,
  distanceUnits,
  getConfiguredUnits,
} from './units'

/** Draws on the map with symbols that the user selects. Drawings stay when the widget is closed. */
export default class Widget extends BaseWidget<typeof texts> {
  static override baseClass = 'kesto-widget-draw'

  override name = 'Draw'
  declare config: DrawConfig
  /** All drawings and their measurement labels. The map shows copies of them. */
  _graphicsLayer = new GraphicsLayer()
  _undoManager = this.own(new UndoManager({ maxOperations: -1 }))
  drawBox = this.own(
    new DrawBox(
      { types: ['point', 'polyline', 'polygon', 'text'], deactivateAfterDrawing: false, texts: this.nls },
      this.attached('drawBox'),
    ),
  )
  pointSymChooser = this.createChooser('pointSection', { symbol: this.drawBox.pointSymbol })
  lineSymChooser = this.createChooser('lineSection', { symbol: this.drawBox.polylineSymbol })
  fillSymChooser = this.createChooser('polygonSection', { symbol: this.drawBox.polygonSymbol })
  textSymChooser = this.createChooser('textSection', { type: 'text' })
  viewStack = this.own(
    new ViewStack({ views: Object.values(this.sections) }, this.attached('settingContent')),
  )
  showMeasure = this.attached<HTMLInputElement>('showMeasure')
  distanceUnitSelect = this.attached<HTMLSelectElement>('distanceUnitSelect')
  areaUnitSelect = this.attached<HTMLSelectElement>('areaUnitSelect')
  btnUndo = this.attached('btnUndo')
  btnRedo = this.attached('btnRedo')
  btnClear = this.attached('btnClear')

  private layers!: DisplayLayers
  /** The copy of each graphic that the map shows. */
  private copies = new Map<Graphic, Graphic>()
  private lastId = 0
  private unloadGuard = this.own(new UnloadGuard())

  override postCreate(): void {
    this._initLayers()
    this.drawBox.setMap(this.map)
    this._initUnitSelect()
    this._bindEvents()
    this._setDrawDefaultSymbols()
    this._onUndoManagerChanged()
  }

  override onClose(): void {
    this.deactivateTool()
  }

  private get sections(): Record<CommonType, HTMLElement> {
    return {
      point: this.attached('pointSection'),
      polyline: this.attached('lineSection'),
      polygon: this.attached('polygonSection'),
      text: this.attached('textSection'),
    }
  }

  private createChooser(section: string, options: SymbolChooserOptions): SymbolChooser {
    return this.own(new SymbolChooser(options)).placeAt(this.attached(section))
  }

  // Layers

  _initLayers(): void {
    this.own({ remove: () => this.removeLayers() })
    if (!this.config.isOperationalLayer) this.showGraphicsLayers()
    else {
      this.layers = createFeatureLayers(this.nls)
      void this.addCollection()
    }
  }

  private async addCollection(): Promise<void> {
    const indicator = this.own(new LoadingIndicator()).placeAt(this)
    try {
      const layerInfos = await LayerInfos.getInstance(this.map, this.map.itemInfo)
      if (this.destroyed) return
      layerInfos.addFeatureCollection(Object.values(this.layers), `${this.label}_${this.nls.results}`)
    } catch (error) {
      console.error('Can not get LayerInfos instance', error)
      if (!this.destroyed) this.showGraphicsLayers()
    } finally {
      indicator.destroy()
    }
  }

  private showGraphicsLayers(): void {
    this.layers = createGraphicsLayers()
    this.map.addLayers(Object.values(this.layers))
    this.copies.clear()
    this._syncGraphicsToLayers()
  }

  private removeLayers(): void {
    for (const layer of Object.values(this.layers)) this.map.removeLayer(layer)
  }

  // Drawing

  _bindEvents(): void {
    const { drawBox } = this
    drawBox.on('icon-selected', (_item, _tool, kind) => this._onIconSelected(kind))
    drawBox.on('draw-end', (graphic, tool, kind) => this._onDrawEnd(graphic, tool, kind))
    for (const chooser of [
      this.pointSymChooser,
      this.lineSymChooser,
      this.fillSymChooser,
      this.textSymChooser,
    ])
      chooser.on('change', () => this._setDrawDefaultSymbols())
    // When the user selects a tool in the middle of a line, finish the line.
    this.listen(drawBox.domNode, 'click', () => drawBox.drawToolBar?.finishDrawing(), { capture: true })
    this.listen(this.showMeasure, 'change', () => this._setMeasureVisibility())
    this._undoManager.on('change', () => this._onUndoManagerChanged())
    this.listen(this.btnUndo, 'click', () => this.undo())
    this.listen(this.btnRedo, 'click', () => this._undoManager.redo())
    this.listen(this.btnClear, 'click', () => this.clear())
    // An unfinished line isn't in `_graphicsLayer` yet, so `unloadGuard` doesn't make the browser ask.
    this.listen(window, 'beforeunload', (event) => {
      if (drawBox.drawToolBar?._points.length) event.preventDefault()
    })
    // Another tool takes the map's clicks. Widgets that are just a button on the map don't interrupt drawing.
    this.own(
      topic.subscribe('widgetActived', (widget) => {
        if (widget.id !== this.id && widget.inPanel !== false) this.deactivateTool()
      }),
    )
  }

  _setDrawDefaultSymbols(): void {
    this.drawBox.setPointSymbol(this.pointSymChooser.getSymbol()!)
    this.drawBox.setLineSymbol(this.lineSymChooser.getSymbol()!)
    this.drawBox.setPolygonSymbol(this.fillSymChooser.getSymbol()!)
    this.drawBox.setTextSymbol(this.textSymChooser.getSymbol())
  }

  _onIconSelected(kind: CommonType): void {
    this.viewStack.switchView(this.sections[kind])
    this._setMeasureVisibility()
  }

  _onDrawEnd(graphic: Graphic, _tool: GeoType, kind: CommonType): void {
    const { symbol } = graphic
    if (symbol instanceof TextSymbol && !symbol.text.trim()) {
      // Nobody could see blank text.
      this.drawBox.removeGraphic(graphic)
      this.textSymChooser.domNode.querySelector('input')?.focus()
    } else if (this.showMeasure.checked && (kind === 'polyline' || kind === 'polygon'))
      void this.addWithMeasurements(graphic)
    else this._pushAddOperation([graphic])
  }

  /** Deactivates the tool, and keeps an unfinished line or area as far as it was drawn. */
  private deactivateTool(): void {
    this.drawBox.drawToolBar?.finishDrawing()
    this.drawBox.deactivate()
  }

  /** Adds graphics as one step that can be undone. */
  _pushAddOperation(graphics: Graphic[]): void {
    for (const graphic of graphics) graphic.attributes[objectIdName] = ++this.lastId
    this.perform(graphics, true)
  }

  private perform(graphics: Graphic[], isAdding: boolean): void {
    const operation = new DrawOperation((...args) => this.toggleGraphics(...args), graphics, isAdding)
    operation.performRedo()
    this._undoManager.add(operation)
  }

  private toggleGraphics(graphics: Graphic[], isAdded: boolean): void {
    if (isAdded) for (const graphic of graphics) this._graphicsLayer.add(graphic)
    else this._graphicsLayer.removeAll(graphics)
    this._syncGraphicsToLayers()
  }

  _getAllGraphics(): Graphic[] {
    return this._graphicsLayer.graphics
  }

  /** Copies only new graphics, so that it stays fast with many drawings. */
  _syncGraphicsToLayers(): void {
    const { copies, layers } = this
    const all = new Set(this._getAllGraphics())
    const removed = [...copies.keys()].filter((graphic) => !all.has(graphic))
    for (const layer of Object.values(layers)) layer.removeAll(removed.map((graphic) => copies.get(graphic)!))
    for (const graphic of removed) copies.delete(graphic)
    for (const graphic of all) {
      if (copies.has(graphic)) continue
      const copy = new Graphic(structuredClone(graphic.toJson()))
      if (isRTL && copy.symbol instanceof TextSymbol) copy.symbol.rightToLeft = true
      copies.set(graphic, copy)
      layerFor(copy, layers)?.add(copy)
    }
  }

  // Undo and redo

  /** Drawings that are still being measured; the drawing box shows them. */
  private get pendingDrawings(): Graphic[] {
    return this.drawBox.drawLayer.graphics
  }

  /** Finishes the current drawing. If it has too few vertices, discards it and returns true. */
  private endDrawing(): boolean {
    const { drawToolBar } = this.drawBox
    drawToolBar?.finishDrawing()
    if (!drawToolBar?._points.length) return false
    drawToolBar.discardDrawing()
    return true
  }

  private undo(): void {
    if (this.endDrawing()) return
    const last = this.pendingDrawings.at(-1)
    if (last) this._pushAddOperation([last])
    this._undoManager.undo()
  }

  private clear(): void {
    this.endDrawing()
    if (this.pendingDrawings.length) this._pushAddOperation([...this.pendingDrawings])
    if (this._getAllGraphics().length) this.perform([...this._getAllGraphics()], false)
  }

  _onUndoManagerChanged(): void {
    const { canUndo, canRedo } = this._undoManager
    const hasPending = this.pendingDrawings.length > 0
    const hasDrawings = this._getAllGraphics().length > 0 || hasPending
    this.unloadGuard.setActive(hasDrawings)
    this._enableBtn(this.btnUndo, canUndo || hasPending)
    this._enableBtn(this.btnRedo, canRedo)
    this._enableBtn(this.btnClear, hasDrawings)
  }

  _enableBtn(button: HTMLElement, isEnabled: boolean): void {
    setAriaDisabled(button, !isEnabled)
  }

  // Measurements

  _initUnitSelect(): void {
    const fillSelect = (select: HTMLSelectElement, units: (DistanceUnit | AreaUnit)[]) =>
      select.append(...units.map(({ unit, name }) => new Option(this.nls[name], unit)))
    fillSelect(this.distanceUnitSelect, getConfiguredUnits(distanceUnits, this.config.distanceUnits))
    fillSelect(this.areaUnitSelect, getConfiguredUnits(areaUnits, this.config.areaUnits))
  }

  _setMeasureVisibility(): void {
    const { currentView } = this.viewStack
    const isArea = currentView === this.sections.polygon
    const isMeasurable = isArea || currentView === this.sections.polyline
    this.attached('measureSection').hidden = !isMeasurable
    this.attached('distanceMeasure').hidden = !this.showMeasure.checked
    this.attached('areaMeasure').hidden = !isArea || !this.showMeasure.checked
  }

  /** Adds a drawing with its measurements, or without them if measuring fails. */
  private async addWithMeasurements(graphic: Graphic): Promise<void> {
    const distance = distanceUnits.find(({ unit }) => unit === this.distanceUnitSelect.value)!
    const area = areaUnits.find(({ unit }) => unit === this.areaUnitSelect.value)!
    const geometry = graphic.geometry as Polyline | Polygon
    const graphics = [graphic]
    this._onUndoManagerChanged()
    try {
      const measured = await measure(geometry, distance, area)
      graphics.push(createLabel(geometry, measured, this.nls[distance.name], this.nls[area.name]))
    } catch (error) {
      console.error('A drawing could not be measured.', error)
    }
    // The user may have undone the drawing in the meantime.
    if (!this.destroyed && this.pendingDrawings.includes(graphic)) this._pushAddOperation(graphics)
  }
}
