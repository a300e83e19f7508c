import { handles } from 'toolkit/Handle'
import { forwardCancel } from '../deferredUtils'
import type Geometry from '../geometry/Geometry'
import Point from '../geometry/Point'
import Polyline from '../geometry/Polyline'
import type ScreenPoint from '../geometry/ScreenPoint'
import type ImageServiceLayerMixin from '../layers/ImageServiceLayerMixin'
import type CorvaneMap from '../map'
import type { MapPointerEvent } from '../map/events'
import takeClicks from '../map/takeClicks'
import type { CancellablePromise } from '../request'
import type MapSymbol from '../symbols/MapSymbol'
import SimpleFillSymbol from '../symbols/SimpleFillSymbol'
import SimpleLineSymbol from '../symbols/SimpleLineSymbol'
import SimpleMarkerSymbol from '../symbols/SimpleMarkerSymbol'
import Parameters from '../tasks/ImageServiceMeasureParameters'
import ImageServiceMeasureTask, { type MeasureResponse } from '../tasks/ImageServiceMeasureTask'
import units from '../units'
import Toolbar from './_toolbar'
import Draw, { type DrawType } from './draw'

interface Operation {
  value: string
  drawType: DrawType
  /** What the service must support for this operation. */
  capability: string
}

/** The operations by the names that controls use. 3D operations are drawn like their 2D counterparts. */
const operations: Record<string, Operation> = {
  POINT: { value: Parameters.OPERATION_POINT, drawType: 'point', capability: 'basic' },
  DISTANCE_ANGLE: { value: Parameters.OPERATION_DISTANCE_ANGLE, drawType: 'polyline', capability: 'basic' },
  AREA_PERIMETER: { value: Parameters.OPERATION_AREA_PERIMETER, drawType: 'polygon', capability: 'basic' },
  BASE_TOP: { value: Parameters.OPERATION_BASE_TOP, drawType: 'polyline', capability: 'base-top height' },
  BASE_TOP_SHADOW: {
    value: Parameters.OPERATION_BASE_TOP_SHADOW,
    drawType: 'polyline',
    capability: 'base-top shadow height',
  },
  TOP_TOP_SHADOW: {
    value: Parameters.OPERATION_TOP_TOP_SHADOW,
    drawType: 'polyline',
    capability: 'top-top shadow height',
  },
  CENTROID: { value: Parameters.OPERATION_CENTROID, drawType: 'polygon', capability: 'basic' },
  POINT_3D: { value: Parameters.OPERATION_POINT_3D, drawType: 'point', capability: '3d' },
  DISTANCE_ANGLE_3D: {
    value: Parameters.OPERATION_DISTANCE_ANGLE_3D,
    drawType: 'polyline',
    capability: '3d',
  },
  AREA_PERIMETER_3D: { value: Parameters.OPERATION_AREA_PERIMETER_3D, drawType: 'polygon', capability: '3d' },
  CENTROID_3D: { value: Parameters.OPERATION_CENTROID_3D, drawType: 'polygon', capability: '3d' },
}

/** The maximum time in milliseconds and distance in pixels between the two clicks of a double click. */
const doubleClickTime = 800
const doubleClickDistance = 12

export function operationName(value: string | null): string | undefined {
  return Object.keys(operations).find((name) => operations[name]!.value === value)
}

export interface MeasureUnits {
  linearUnits: string[]
  angularUnits: string[]
  areaUnits: string[]
}

const supportedUnits: MeasureUnits = {
  linearUnits: [
    ...[units.INCHES, units.FEET, units.YARDS, units.MILES, units.NAUTICAL_MILES],
    ...[units.MILLIMETERS, units.CENTIMETERS, units.DECIMETERS, units.METERS, units.KILOMETERS],
  ],
  angularUnits: ['corvaneDURadians', 'corvaneDUDecimalDegrees'],
  areaUnits: [
    ...[units.SQUARE_INCHES, units.SQUARE_FEET, units.SQUARE_YARDS, units.ACRES, units.SQUARE_MILES],
    ...[units.SQUARE_MILLIMETERS, units.SQUARE_CENTIMETERS, units.SQUARE_DECIMETERS, units.SQUARE_METERS],
    ...[units.ARES, units.HECTARES, units.SQUARE_KILOMETERS],
  ],
}

export interface MeasureSymbols {
  markerSymbol?: MapSymbol | null
  lineSymbol?: MapSymbol | null
  fillSymbol?: MapSymbol | null
}

interface Options extends MeasureSymbols {
  map: CorvaneMap
  layer: ImageServiceLayerMixin
  /** The tool's element on the page. While it is hidden, the tool gets no clicks. */
  node?: HTMLElement
}

interface Events {
  'draw-start': object
  'draw-end': { geometry: Geometry }
  'measure-end': { result: MeasureResponse }
  'unit-change': { kind: UnitKind; unit: string }
  /** Fires when the tool gets the map's clicks, or loses them to another tool. */
  'active-change': { isReceivingClicks: boolean }
}

export type UnitKind = 'linearUnit' | 'angularUnit' | 'areaUnit'

/** Lets the user draw a geometry, which a layer's service measures. The map doesn't change before `activate`. */
export default class ImageServiceMeasureTool extends Toolbar<Events> {
  override readonly declaredClass = 'corvane.toolbars.ImageServiceMeasureTool'
  layer: ImageServiceLayerMixin
  markerSymbol: MapSymbol
  lineSymbol: MapSymbol
  fillSymbol: MapSymbol
  linearUnit = units.METERS as string
  angularUnit = 'corvaneDUDecimalDegrees'
  areaUnit = units.SQUARE_METERS as string
  currentOperation: string | null = null

  onDrawStart = this.hook('draw-start')
  onDrawEnd = this.hook<[geometry: Geometry]>('draw-end', 'geometry')
  onMeasureEnd = this.hook<[result: MeasureResponse]>('measure-end', 'result')
  onUnitChange = this.hook<[kind: UnitKind, unit: string]>('unit-change', 'kind', 'unit')

  #draw: Draw | null = null
  #node?: HTMLElement
  /** Whether the device supports tooltips. Phones have no pointer to show them at. */
  #supportsTooltips = true
  #showsTooltips = false
  #isNavigationDisabled = false
  #handles: { remove(): void }[] = []

  constructor({ map, layer, markerSymbol, lineSymbol, fillSymbol, node }: Options) {
    super(map)
    this.#node = node
    this.layer = layer
    this.markerSymbol = markerSymbol ?? createSpeechBubble()
    this.lineSymbol = lineSymbol ?? new SimpleLineSymbol('solid', [255, 0, 0], 1.5)
    this.fillSymbol =
      fillSymbol ??
      new SimpleFillSymbol('solid', new SimpleLineSymbol('dashdot', [255, 0, 0], 2), [255, 255, 0, 0.25])
  }

  /** The values of the operations that the layer's service supports. */
  getSupportedMeasureOperations(): string[] {
    const capabilities = (this.layer.mensurationCapabilities ?? '')
      .split(',')
      .map((name) => name.trim().toLowerCase())
    return Object.values(operations)
      .filter(({ capability }) => capabilities.includes(capability))
      .map(({ value }) => value)
  }

  getSupportedUnits(): MeasureUnits {
    return structuredClone(supportedUnits)
  }

  setLinearUnit(unit: string): void {
    this.#setUnit('linearUnit', unit)
  }

  setAngularUnit(unit: string): void {
    this.#setUnit('angularUnit', unit)
  }

  setAreaUnit(unit: string): void {
    this.#setUnit('areaUnit', unit)
  }

  #setUnit(kind: UnitKind, unit: string): void {
    if (this[kind] === unit) return
    this[kind] = unit
    this.onUnitChange(kind, unit)
  }

  /** Draws for an operation until `deactivate`. In the meantime, the pointer doesn't move the map. */
  activate(operation: string): void {
    const name = operationName(operation)
    if (!name || !this.getSupportedMeasureOperations().includes(operation)) return
    this.deactivate()
    const { map } = this
    this.currentOperation = name
    this.#disableNavigation()
    if (!this.#draw) {
      const draw = (this.#draw = new Draw(map, { node: this.#node }))
      this.#supportsTooltips = draw._options.showTooltips
      draw.setMarkerSymbol(this.markerSymbol)
      draw.setLineSymbol(this.lineSymbol)
      draw.setFillSymbol(this.fillSymbol)
    }
    const draw = this.#draw
    // Keeps the clicks between two drawings, when `Draw` doesn't have them.
    const pauseNavigation = () => {
      this.#disableNavigation()
      return {
        remove: () =>
          queueMicrotask(() => draw.isReceivingClicks || clicks.isActive || this.#restoreNavigation()),
      }
    }
    const clicks = takeClicks(map, pauseNavigation, { node: this.#node })
    let isDrawing = false
    const reportDrawStart = () => {
      if (isDrawing || !draw.isReceivingClicks) return
      isDrawing = true
      this.onDrawStart()
    }
    this.#handles.push(
      clicks,
      draw.on('active-change', ({ isReceivingClicks }) => {
        if (isReceivingClicks) this.#disableNavigation()
        else if (!clicks.isActive) this.#restoreNavigation()
      }),
      map.on('mouse-down', reportDrawStart),
      map.on('click', () => {
        reportDrawStart()
        // Wait until `Draw` has handled the click.
        queueMicrotask(() => this.#endLine())
      }),
      draw.on('draw-end', ({ geometry }) => {
        isDrawing = false
        this.onDrawEnd(geometry)
      }),
    )
    this.#startDrawing(false)
  }

  /** Keeps the pointer from moving the map. */
  #disableNavigation(): void {
    const { map } = this
    if (this.#isNavigationDisabled) return
    this.#isNavigationDisabled = true
    this._deactivateMapTools(true, false, false, false)
    map.setMapCursor('crosshair')
    // Keyboard users need the keys to move the map, and click at its center.
    if (this._mapNavState?.isKeyboardNavigation) map.enableKeyboardNavigation()
    this.emit('active-change', { isReceivingClicks: true })
  }

  #restoreNavigation(): void {
    if (!this.#isNavigationDisabled) return
    this.#isNavigationDisabled = false
    this.map.setMapCursor('default')
    this._activateMapTools(true, false, false, false)
    this.emit('active-change', { isReceivingClicks: false })
  }

  #startDrawing(showTooltips: boolean): void {
    const operation = operations[this.currentOperation ?? '']
    if (operation) this.#draw!.activate(operation.drawType, { showTooltips })
  }

  /** Lines have only two points here, so the second one ends the line. */
  #endLine(): void {
    const draw = this.#draw!
    const [from, to] = draw._points.map((point) => this.map.toScreen(point))
    if (draw._geometryType !== 'polyline' || !from || !to || Math.hypot(to.x - from.x, to.y - from.y) < 3)
      return
    draw.finishDrawing()
    draw.deactivate()
    this.#delayNextLine(to)
  }

  /**
   * Delays the next line, so that another click at the end of this one doesn't start it. If the pointer moves away, the
   * next line can start at once.
   */
  #delayNextLine(end: ScreenPoint): void {
    const { map } = this
    const startNextLine = () => {
      pending.remove()
      this.#startDrawing(this.#showsTooltips)
    }
    const startIfMoved = ({ screenPoint: { x, y } }: MapPointerEvent) => {
      if (Math.hypot(x - end.x, y - end.y) > doubleClickDistance) startNextLine()
    }
    const timer = setTimeout(startNextLine, doubleClickTime)
    const pending = handles(
      { remove: () => clearTimeout(timer) },
      map.on('mouse-move', startIfMoved),
      map.on('mouse-down', startIfMoved),
    )
    this.#handles.push(pending)
  }

  /** Shows instructions at the pointer, if the device has one. */
  showDrawTooltip(): void {
    if (!this.#supportsTooltips || !this.currentOperation) return
    this.#showsTooltips = true
    this.#startDrawing(true)
  }

  deactivate(): void {
    for (const handle of this.#handles.splice(0)) handle.remove()
    if (!this.currentOperation) return
    this.currentOperation = null
    this.#showsTooltips = false
    this.#draw?.deactivate()
    this.#restoreNavigation()
  }

  /** Requests the measurements of a geometry from the service. */
  measure(geometry: Geometry, operation = this.currentOperation): CancellablePromise<MeasureResponse> {
    const parameters = Object.assign(new Parameters(), {
      operation: operations[operation ?? '']?.value ?? null,
      mosaicRule: this.layer.mosaicRule,
      linearUnit: this.linearUnit,
      angularUnit: this.angularUnit,
      areaUnit: this.areaUnit,
      fromGeometry: geometry,
    })
    if (geometry instanceof Polyline) {
      const [from, to] = geometry.paths[0]!.map(([x, y]) => new Point(x!, y!, geometry.spatialReference))
      Object.assign(parameters, { fromGeometry: from, toGeometry: to })
    }
    const request = new ImageServiceMeasureTask(this.layer.url).execute(parameters)
    const reported = request.then((result) => {
      this.onMeasureEnd(result)
      return result
    })
    return forwardCancel(request, reported)
  }
}

function createSpeechBubble(): SimpleMarkerSymbol {
  const symbol = new SimpleMarkerSymbol('path', 24, null, '#00FFFF')
  symbol.path =
    'M16,4.938c-7.732,0-14,4.701-14,10.5c0,1.981,0.741,3.833,2.016,5.414L2,25.272l5.613-1.44c2.339,1.316,5.237,2.106,8.387,2.106c7.732,0,14-4.701,14-10.5S23.732,4.938,16,4.938zM16.868,21.375h-1.969v-1.889h1.969V21.375zM16.772,18.094h-1.777l-0.176-8.083h2.113L16.772,18.094z'
  return symbol
}
