import type Handle from 'toolkit/Handle'
import type Geometry from '../geometry/Geometry'
import { fromJson } from '../geometry/jsonUtils'
import type Point from '../geometry/Point'
import Polygon from '../geometry/Polygon'
import ScreenPoint from '../geometry/ScreenPoint'
import transform from '../geometry/transform'
import { webMercatorToGeographic } from '../geometry/webMercatorUtils'
import Graphic from '../graphic'
import type CorvaneMap from '../map'
import type { MapPointerEvent } from '../map/events'
import takeClicks, { type Clicks } from '../map/takeClicks'
import jsapi from '../nls/jsapi'
import type MapSymbol from '../symbols/MapSymbol'
import SimpleFillSymbol from '../symbols/SimpleFillSymbol'
import SimpleLineSymbol from '../symbols/SimpleLineSymbol'
import SimpleMarkerSymbol from '../symbols/SimpleMarkerSymbol'
import Toolbar from './_toolbar'
import createGeometry from './draw/createGeometry'
import onWorldWrap from './draw/onWorldWrap'
import SnappingPointer from './draw/SnappingPointer'
import { defaultRadius, draggedShape, type Offset, placedShape } from './draw/shapes'
import Tooltip from './draw/Tooltip'
import { type DrawType, drawModes, isFreehand, isShape, nextStep, type ShapeType } from './draw/types'

export type { DrawType } from './draw/types'

export interface DrawOptions {
  /** Shows instructions at the pointer. On phones, only `activate` can turn them on. */
  showTooltips: boolean
  /** The minimum time between two vertices of a freehand line in milliseconds. */
  drawTime: number
  /** The minimum distance between two vertices of a freehand line in pixels, along one axis. */
  tolerance: number
  /** Pixels between the pointer and the tooltip. */
  tooltipOffset: number
  /** The tool's element on the page. While it is hidden, the tool gets no clicks. */
  node?: HTMLElement
}

export interface DrawResult {
  /** In the map's coordinate system. */
  geometry: Geometry
  /** In longitude and latitude. Only for maps in Web Mercator or WGS 84. */
  geographicGeometry?: Geometry
}

interface DrawEvents {
  'draw-end': { geometry: Geometry }
  'draw-complete': DrawResult
  /** Fires when the tool gets the map's clicks, or loses them to another tool. */
  'active-change': { isReceivingClicks: boolean }
  /** Fires when vertices were added or removed. */
  'vertices-change': object
  /** Fires when the tool is deactivated with an unfinished drawing that has enough vertices. */
  leave: { geometry: Geometry }
}

const isPhone =
  /Android|iPhone|iPad|iPod/.test(navigator.userAgent) ||
  // Some tablets identify themselves as desktop computers.
  (navigator.platform === 'MacIntel' && navigator.maxTouchPoints > 1)

/**
 * Turns the user's clicks and drags on the map into geometries of one type, until it is deactivated. The unfinished
 * drawing is on the map's own graphics layer.
 */
export default class Draw extends Toolbar<DrawEvents> {
  static readonly POINT = 'point'
  static readonly MULTI_POINT = 'multipoint'
  static readonly LINE = 'line'
  static readonly EXTENT = 'extent'
  static readonly POLYLINE = 'polyline'
  static readonly POLYGON = 'polygon'
  static readonly FREEHAND_POLYLINE = 'freehandpolyline'
  static readonly FREEHAND_POLYGON = 'freehandpolygon'
  static readonly ARROW = 'arrow'
  static readonly LEFT_ARROW = 'leftarrow'
  static readonly RIGHT_ARROW = 'rightarrow'
  static readonly UP_ARROW = 'uparrow'
  static readonly DOWN_ARROW = 'downarrow'
  static readonly TRIANGLE = 'triangle'
  static readonly CIRCLE = 'circle'
  static readonly ELLIPSE = 'ellipse'
  static readonly RECTANGLE = 'rectangle'

  override readonly declaredClass = 'corvane.toolbars.Draw'
  markerSymbol: MapSymbol = new SimpleMarkerSymbol('circle', 10, createRedLine(), [0, 0, 0, 0.25])
  lineSymbol: MapSymbol = createRedLine()
  fillSymbol: MapSymbol = new SimpleFillSymbol('solid', createRedLine(), [0, 0, 0, 0.25])
  /** Keeps the order of the vertices. Otherwise, all polygons are made clockwise. */
  respectDrawingVertexOrder = false

  onDrawEnd = this.hook<[geometry: Geometry]>('draw-end', 'geometry')
  onDrawComplete = this.hook<[drawn: DrawResult]>('draw-complete')

  _options: DrawOptions
  _geometryType: DrawType | null = null
  /** The vertices so far, in the map's coordinate system. */
  _points: Point[] = []
  /** The drawing so far. */
  _graphic: Graphic | null = null
  /** The line from the last vertex to the pointer. */
  _tGraphic: Graphic | null = null

  #pointer: SnappingPointer
  #tooltip: Tooltip | null = null
  #handles: Handle[] = []
  #clicks: Clicks | null = null
  /** Marks the first vertex on touch screens, where no line leads from it to a pointer. */
  #startMarker: Graphic | null = null
  #isDragged = false
  /** The position and time of a freehand line's last vertex. */
  #lastSample = { point: new ScreenPoint(0, 0), time: -Infinity }

  constructor(map: CorvaneMap, options: Partial<DrawOptions> = {}) {
    super(map)
    this.#pointer = new SnappingPointer(map)
    this._options = { showTooltips: true, drawTime: 75, tolerance: 8, tooltipOffset: 15, ...options }
    if (isPhone) this._options.showTooltips = false
  }

  /** Called after a type was activated. */
  onActivate(_type: DrawType): void {}

  /** Called with the type that was active, if any. */
  onDeactivate(_type: DrawType | null): void {}

  /**
   * The options also apply to later activations. With a `time`, tools that the user selected after it keep the clicks.
   */
  activate(type: DrawType, options: Partial<DrawOptions> = {}, time?: number): void {
    const { map } = this
    if (this._geometryType) this.deactivate()
    Object.assign(this._options, options)
    if (!drawModes[type]) {
      console.error(`Unsupported geometry type: ${type}`)
      return
    }
    this._geometryType = type
    this.#handles.push(
      onWorldWrap(map, (distance) => this.#shiftDrawing(distance)),
      map.on('before-unload', () => this.deactivate()),
    )
    this.#clicks = takeClicks(map, () => this.#startListening(type), { time, node: this._options.node })
    this.onActivate(type)
  }

  /** Discards an unfinished drawing and releases the map. */
  deactivate(): void {
    const { _geometryType: type } = this
    if (type) {
      const geometry = this._points.length ? this.#currentGeometry : null
      this.#clear()
      if (geometry) this.emit('leave', { geometry })
      for (const handle of this.#handles.splice(0)) handle.remove()
      this._geometryType = null
      const clicks = this.#clicks
      this.#clicks = null
      clicks?.remove()
    }
    this.onDeactivate(type)
  }

  /** Whether the tool has the map's clicks. While another tool has them, the unfinished drawing waits. */
  get isReceivingClicks(): boolean {
    return !!this.#clicks?.isActive
  }

  /** Takes the clicks back when the user returns to this tool. False if no other tool had them. */
  resume(): boolean {
    const wasSuspended = !!this.#clicks && !this.#clicks.isActive
    if (wasSuspended) this.#clicks!.reclaim()
    return wasSuspended
  }

  /** Starts listening to the pointer, and turns off the map navigation that would interfere. */
  #startListening(type: DrawType): Handle {
    const { map } = this
    const mode = drawModes[type]
    const handles: Handle[] = []
    map.navigationManager.setImmediateClick(mode === 'clicks')
    // Snapping has to listen first, so that its point is known when the tool handles an event.
    if (!isFreehand(type)) handles.push(this.#pointer.startSnapping())
    if (mode !== 'drag') handles.push(map.on('click', (event) => this.#click(event)))
    if (mode === 'clicks') {
      const { isDoubleClickZoom } = map
      map.disableDoubleClickZoom()
      handles.push(
        map.on('dbl-click', (event) => this.#doubleClick(event)),
        map.on('mouse-move', (event) => this.#drawLineTo(this.#pointer.pointOf(event))),
        { remove: () => isDoubleClickZoom && map.enableDoubleClickZoom() },
      )
    } else if (mode !== 'click') {
      this._deactivateMapTools(true, false, false, true)
      handles.push(
        map.on('mouse-down', (event) => this.#press(event)),
        map.on('mouse-drag', (event) => this.#drag(event)),
        map.on('mouse-up', (event) => this.#release(event)),
        { remove: () => this._activateMapTools(true, false, false, true) },
      )
    }
    handles.push(map.on('key-down', ({ key }) => key === 'Escape' && this.discardDrawing()))
    if (this._options.showTooltips) this.#tooltip = new Tooltip(map, this._options.tooltipOffset)
    // Listeners may change the texts for the tooltip.
    this.emit('active-change', { isReceivingClicks: true })
    this.#updateTooltip()
    return {
      remove: () => {
        for (const handle of handles) handle.remove()
        map.navigationManager.setImmediateClick(false)
        this.#tooltip?.destroy()
        this.#tooltip = null
        this.emit('active-change', { isReceivingClicks: false })
      },
    }
  }

  /** Finishes a drawing made by clicks if it has enough vertices. Discards drawings of other types. */
  finishDrawing(): void {
    if (!this.#lacksVertices) this.#end(this.#currentGeometry)
  }

  get #lacksVertices(): boolean {
    const { _geometryType: type, _points: points } = this
    return points.length < (type === 'polygon' ? 3 : type === 'polyline' ? 2 : 0)
  }

  /** The drawing made by clicks, if it has enough vertices. A multipoint may be empty. */
  get #currentGeometry(): Geometry | null {
    const { _geometryType: type, _points: points } = this
    return type && drawModes[type] === 'clicks' && !this.#lacksVertices
      ? this.#createFinalGeometry(points)
      : null
  }

  /** Discards the unfinished drawing. The tool stays active. */
  discardDrawing(): void {
    this.#end(null)
  }

  /** Returns false if there is none. */
  removeLastVertex(): boolean {
    if (!this._points.pop()) return false
    const last = this._points.at(-1)
    if (last) {
      this.#show(this.#createGeometry(this._points))
      this.#drawLineTo(last)
      this.#updateTooltip()
      this.emit('vertices-change', {})
    } else this.discardDrawing()
    return true
  }

  setMarkerSymbol(symbol: MapSymbol): void {
    this.markerSymbol = symbol
  }

  setLineSymbol(symbol: MapSymbol): void {
    this.lineSymbol = symbol
  }

  setFillSymbol(symbol: MapSymbol): void {
    this.fillSymbol = symbol
  }

  setRespectDrawingVertexOrder(respects: boolean): void {
    this.respectDrawingVertexOrder = respects
  }

  // Clicks

  #click(event: MapPointerEvent): void {
    const point = this.#pointer.pointOf(event)
    const type = this._geometryType!
    if (type === 'point') this.#report(point)
    else if (isShape(type)) {
      preventNavigation(event)
      this.#placeShape(type, this.map.toScreen(point, true))
    } else if (event.pointerType === 'keyboard' && this.#isLastVertex(point)) {
      this.finishDrawing()
    } else {
      if (event.pointerType === 'touch' && !this._points.length)
        this.#startMarker = this.map.graphics.add(new Graphic(point, this.markerSymbol), true)
      this.#addVertex(point)
    }
    this.#updateTooltip()
  }

  /** Whether a point is the last vertex again, within a pixel, because the map may have been coming to rest. */
  #isLastVertex({ x, y }: Point): boolean {
    const last = this._points.at(-1)
    return !!last && Math.hypot(x - last.x, y - last.y) < this.map.getResolution()
  }

  #addVertex(point: Point): void {
    const { map } = this
    this._points.push(point)
    this.emit('vertices-change', {})
    this.#show(this.#createGeometry(this._points))
    if (this._geometryType === 'multipoint') return
    this._tGraphic ??= map.graphics.add(new Graphic(point, this.#symbol), true)
    this.#drawLineTo(point)
  }

  /** Draws the line from the last vertex to the pointer. */
  #drawLineTo(end: Point): void {
    const createLine = () => createGeometry('line', [this._points.at(-1)!, end], this.map.spatialReference)
    this._tGraphic?.setGeometry(createLine())
  }

  #doubleClick(event: MapPointerEvent): void {
    preventNavigation(event)
    const points = [...this._points]
    const [before, last] = points.slice(-2)
    // Both clicks have added a vertex. With a finger or a pen, the two are never exactly the same.
    const isSame = before && last && before.x === last.x && before.y === last.y
    if (isSame || (last && ['touch', 'pen'].includes(event.pointerType))) points.pop()
    if (points.length >= 2 || this._geometryType === 'multipoint') {
      this.#end(this.#createFinalGeometry(points))
      return
    }
    this.#clear()
    this.#click(event)
  }

  // Drags

  #press(event: MapPointerEvent): void {
    this.#isDragged = false
    this.#lastSample.point = event.screenPoint
    this._points.push(this.#pointer.pointOf(event))
  }

  #drag(event: MapPointerEvent): void {
    const [start] = this._points
    const type = this._geometryType!
    if (!start) return
    this.#isDragged = true
    if (isFreehand(type)) {
      this.#tooltip?.hide()
      if (!this.#shouldSample(event)) return
      this._points.push(event.mapPoint)
      this.#show(this.#createGeometry(this._points))
    } else if (isShape(type)) {
      this.#tooltip?.hide()
      this.#show(this.#dragShape(type, start, this.#pointer.pointOf(event)))
    } else {
      this.#tooltip?.follow(event)
      this.#show(this.#createGeometry([start, this.#pointer.pointOf(event)]))
    }
  }

  #release(event: MapPointerEvent): void {
    const { _points: points, _graphic: graphic } = this
    // A click has its own event, and a drag that the system canceled doesn't count.
    const isDrawn = points.length > 0 && this.#isDragged && event.type !== 'pointercancel'
    let geometry: Geometry | null = null
    if (isDrawn && isShape(this._geometryType!)) geometry = graphic!.geometry
    else if (isDrawn) geometry = this.#createFinalGeometry([...points, this.#pointer.pointOf(event)])
    this.#clear()
    this.#report(geometry)
  }

  #shouldSample({ screenPoint: point }: MapPointerEvent): boolean {
    const { drawTime, tolerance } = this._options
    const last = this.#lastSample
    const time = performance.now()
    if (Math.abs(point.x - last.point.x) < tolerance && Math.abs(point.y - last.point.y) < tolerance)
      return false
    if (time - last.time < drawTime) return false
    this.#lastSample = { point, time }
    return true
  }

  // Shapes, calculated in pixels so that they look the same at every scale

  /** A polygon whose vertices are offsets from a pixel of the map. */
  _toPolygon(offsets: Offset[], x: number, y: number): Polygon {
    const { map } = this
    return new Polygon(map.spatialReference).addRing(
      offsets.map(([dx, dy]) => map.toMap(new ScreenPoint(x + dx, y + dy))),
    )
  }

  _addShape(offsets: Offset[], x: number, y: number): void {
    this.#end(this._toPolygon(offsets, x, y))
  }

  #placeShape(type: ShapeType, point: ScreenPoint): void {
    if (type === 'circle') this.#end(this.#createEllipse(point, defaultRadius, defaultRadius))
    else if (type === 'ellipse') this.#end(this.#createEllipse(point, defaultRadius, defaultRadius / 2))
    else this._addShape(placedShape(type), point.x, point.y)
  }

  #dragShape(type: ShapeType, start: Point, end: Point): Polygon {
    const { map } = this
    const [from, to] = [map.toScreen(start, true), map.toScreen(end, true)]
    const [dx, dy] = [to.x - from.x, to.y - from.y]
    const length = Math.hypot(dx, dy)
    if (type === 'circle') return this.#createEllipse(from, length, length)
    if (type === 'ellipse') return this.#createEllipse(from, dx, dy)
    return this._toPolygon(draggedShape(type, dx, dy), from.x, from.y)
  }

  #createEllipse(center: ScreenPoint, longAxis: number, shortAxis: number): Polygon {
    return Polygon.createEllipse({ center, longAxis, shortAxis, numberOfPoints: 60, map: this.map })
  }

  // The unfinished drawing

  get #symbol(): MapSymbol {
    const type = this._geometryType!
    if (type === 'multipoint') return this.markerSymbol
    return type.endsWith('line') ? this.lineSymbol : this.fillSymbol
  }

  #show(geometry: Geometry): void {
    const { map } = this
    if (this._graphic) {
      this._graphic.setGeometry(geometry).setSymbol(this.#symbol)
      return
    }
    this._graphic = map.graphics.add(new Graphic(geometry, this.#symbol), true)
    // The pointer can snap to vertices that stay in place. With those that follow it, it would snap to itself.
    if (drawModes[this._geometryType!] === 'clicks') map.snappingManager?._setGraphic(this._graphic)
  }

  #updateTooltip(): void {
    const type = this._geometryType
    if (type) this.#tooltip?.setText(jsapi.toolbars.draw[nextStep(type, this._points.length)])
  }

  /** Moves the unfinished drawing to another copy of the world. */
  #shiftDrawing(distance: number): void {
    const shiftGeometry = <T extends Geometry>(geometry: T) =>
      transform(geometry, ([x, y]) => [x + distance, y])
    this._points = this._points.map(shiftGeometry)
    for (const graphic of [this._graphic, this._tGraphic, this.#startMarker])
      if (graphic?.geometry) graphic.setGeometry(shiftGeometry(graphic.geometry))
  }

  #clear(): void {
    const { map } = this
    for (const graphic of [this._graphic, this._tGraphic, this.#startMarker])
      if (graphic) map.graphics.remove(graphic, true)
    this._graphic = this._tGraphic = this.#startMarker = null
    this._points = []
    this.emit('vertices-change', {})
    map.snappingManager?._setGraphic(null)
  }

  // The end of a drawing

  #createGeometry(points: Point[]): Geometry {
    return createGeometry(this._geometryType!, points, this.map.spatialReference)
  }

  /** Like `#createGeometry`, but closes polygons and makes them clockwise if necessary. */
  #createFinalGeometry(points: Point[]): Geometry {
    const geometry = this.#createGeometry(points)
    if (!(geometry instanceof Polygon)) return geometry
    const ring = [...points, points[0]!]
    if (!this.respectDrawingVertexOrder && !geometry.isClockwise(ring)) {
      console.debug(
        `${this.declaredClass} :  Polygons drawn in anti-clockwise direction will be reversed to be clockwise.`,
      )
      ring.reverse()
    }
    return this.#createGeometry(ring)
  }

  #end(geometry: Geometry | null): void {
    this.#clear()
    this.#updateTooltip()
    this.#report(geometry)
  }

  #report(geometry: Geometry | null): void {
    if (!geometry) return
    this.onDrawEnd(geometry)
    const { spatialReference } = geometry
    const geographicGeometry = spatialReference.isWebMercator()
      ? webMercatorToGeographic(geometry, true)
      : spatialReference.wkid === 4326 && fromJson(geometry.toJson())
    this.onDrawComplete({ geometry, ...(geographicGeometry && { geographicGeometry }) })
  }
}

function createRedLine(): SimpleLineSymbol {
  return new SimpleLineSymbol('solid', [255, 0, 0], 2)
}

/** If a listener deactivates the tool, the map's navigation is on again, but it must not handle this click. */
function preventNavigation(event: MapPointerEvent): void {
  // Events that other code fires may have only a location.
  event.preventDefault?.()
}
