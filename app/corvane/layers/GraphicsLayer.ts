import type ScreenPoint from '../geometry/ScreenPoint'
import type Graphic from '../graphic'
import type InfoTemplate from '../InfoTemplate'
import type CorvaneMap from '../map'
import type { MapPointerEvent } from '../map/events'
import type Renderer from '../renderers/Renderer'
import ScaleDependentRenderer from '../renderers/ScaleDependentRenderer'
import type MapSymbol from '../symbols/MapSymbol'
import Drawing from './drawing/Drawing'
import forwardPointerEvents from './drawing/forwardPointerEvents'
import Layer, { createClassName, type LayerEvents, type LayerOptions } from './layer'

export type GraphicPointerEvent = MapPointerEvent & { graphic: Graphic }

export interface GraphicsLayerEvents extends LayerEvents {
  'graphic-add': { graphic: Graphic }
  'graphic-remove': { graphic: Graphic }
  'graphics-clear': object
  'renderer-change': object
  click: GraphicPointerEvent
  'dbl-click': GraphicPointerEvent
  'mouse-over': GraphicPointerEvent
  'mouse-out': GraphicPointerEvent
  'mouse-move': GraphicPointerEvent
  'mouse-down': GraphicPointerEvent
  /** Drag and release events go to the graphic that was pressed, even if the pointer has left it. */
  'mouse-drag': GraphicPointerEvent
  'mouse-up': GraphicPointerEvent
}

export interface GraphicsLayerOptions extends LayerOptions {
  infoTemplate?: InfoTemplate | null
}

/** A layer of graphics that the page itself holds and draws. */
export default class GraphicsLayer<
  Events extends GraphicsLayerEvents = GraphicsLayerEvents,
> extends Layer<Events> {
  readonly declaredClass: string = 'corvane.layers.GraphicsLayer'
  override readonly isGraphicsLayer = true
  /** In the order in which they were added. */
  graphics: Graphic[] = []
  renderer: Renderer | null = null
  infoTemplate: InfoTemplate | null

  onGraphicAdd = this.hook<[graphic: Graphic]>('graphic-add', 'graphic')
  onGraphicRemove = this.hook<[graphic: Graphic]>('graphic-remove', 'graphic')
  onGraphicsClear = this.hook('graphics-clear')
  onRendererChange = this.hook('renderer-change')
  onClick = this.hook<[event: GraphicPointerEvent]>('click')
  onDblClick = this.hook<[event: GraphicPointerEvent]>('dbl-click')
  onMouseOver = this.hook<[event: GraphicPointerEvent]>('mouse-over')
  onMouseOut = this.hook<[event: GraphicPointerEvent]>('mouse-out')
  onMouseMove = this.hook<[event: GraphicPointerEvent]>('mouse-move')
  onMouseDown = this.hook<[event: GraphicPointerEvent]>('mouse-down')
  onMouseDrag = this.hook<[event: GraphicPointerEvent]>('mouse-drag')
  onMouseUp = this.hook<[event: GraphicPointerEvent]>('mouse-up')

  #isMouseEnabled = true
  #drawing: Drawing

  /** The layer counts as loaded at once, unless a subclass passes a URL or null, and loads its description itself. */
  constructor(options: GraphicsLayerOptions = {}, url?: string | null) {
    super(url ?? null, options)
    this.infoTemplate = options.infoTemplate ?? null
    this.#drawing = new Drawing(this, createClassName(options.className), () => this._map)
    if (url === undefined) this.finishLoad()
  }

  get engineLayer() {
    return this.#drawing.engineLayer
  }

  /** The second argument marks graphics that are only on the map temporarily. */
  add(graphic: Graphic, _isTemporary = false): Graphic {
    if (graphic._layer === this) return graphic
    graphic._layer?.remove(graphic)
    graphic._layer = this as unknown as GraphicsLayer
    this.graphics.push(graphic)
    this.#drawing.add(graphic)
    this.onGraphicAdd(graphic)
    return graphic
  }

  remove(graphic: Graphic, _isTemporary = false): Graphic | null {
    return this.removeAll([graphic]) ? graphic : null
  }

  /** Removes many graphics at once, and returns how many of them were in the layer. */
  removeAll(graphics: Iterable<Graphic>): number {
    const removed = new Set<Graphic>()
    for (const graphic of graphics) if (graphic._layer === (this as unknown)) removed.add(graphic)
    if (!removed.size) return 0
    this.graphics = this.graphics.filter((graphic) => !removed.has(graphic))
    for (const graphic of removed) {
      this.#drawing.remove(graphic)
      graphic._layer = null
      this.onGraphicRemove(graphic)
    }
    return removed.size
  }

  clear(): void {
    const { graphics } = this
    this.graphics = []
    this.#drawing.clear()
    for (const graphic of graphics) graphic._layer = null
    this.onGraphicsClear()
  }

  setRenderer(renderer: Renderer | null): void {
    this.renderer = renderer
    this.redraw()
    this.onRendererChange()
  }

  setInfoTemplate(infoTemplate: InfoTemplate | null): void {
    this.infoTemplate = infoTemplate
  }

  /** Redraws everything, including changes inside symbols and the renderer. */
  redraw(): void {
    this.#drawing.restyleAll()
  }

  /** The symbol that a graphic is drawn with: its own, or else the renderer's. */
  _getSymbol(graphic: Graphic): MapSymbol | null {
    return graphic.symbol ?? this._currentRenderer?.getSymbol(graphic) ?? null
  }

  /** Whether the layer contains a user's drawings, not data. */
  get _isSketch(): boolean {
    return !this.url && !this.renderer && this.graphics.length > 0
  }

  /** The renderer for the map's current scale. */
  get _currentRenderer(): Renderer | null {
    return this._map ? this._rendererAt(this._map.getScale()) : this.renderer
  }

  _rendererAt(scale: number): Renderer | null {
    const { renderer, _map: map } = this
    if (!(renderer instanceof ScaleDependentRenderer)) return renderer
    return renderer.getRenderer(renderer.rangeType === 'zoom' ? (map?.getLevel() ?? 0) : scale)
  }

  // Pointers

  /** Lets the pointer find the layer's graphics. */
  enableMouseEvents(): void {
    this.#isMouseEnabled = true
  }

  disableMouseEvents(): void {
    this.#isMouseEnabled = false
  }

  override _graphicsAt(pixel: ScreenPoint): Graphic[] {
    return this.suspended || !this.#isMouseEnabled ? [] : this.#drawing.hitTest(pixel)
  }

  /** What the pop-up shows after a click that hits one of the layer's graphics. A cluster returns its features. */
  _popupFeaturesOf(graphic: Graphic): Graphic[] {
    return [graphic]
  }

  override _setMap(map: CorvaneMap): void {
    super._setMap(map)
    this.#drawing.reshapeAll()
    this.addMapHandle(forwardPointerEvents(this as unknown as GraphicsLayer, map))
  }
}
