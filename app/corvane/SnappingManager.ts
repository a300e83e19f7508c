import type Handle from 'toolkit/Handle'
import { handles, listen } from 'toolkit/Handle'
import Extent from './geometry/Extent'
import type Geometry from './geometry/Geometry'
import Point from './geometry/Point'
import { project } from './geometry/projection'
import type Graphic from './graphic'
import type GraphicsLayer from './layers/GraphicsLayer'
import type { MapPointerEvent } from './map/events'
import type NavigableMap from './map/NavigableMap'
import { type Coordinates, findNearestPoint, type SnapTargets } from './map/snapping'

export interface SnappingLayer extends Partial<SnapTargets> {
  layer: GraphicsLayer
}

export interface SnappingOptions {
  /** The layers to snap to; by default, all graphics layers of the map. */
  layerInfos?: SnappingLayer[]
  /** How close the pointer has to be to snap, in pixels. */
  tolerance?: number
  /** The key that turns snapping on while it is held, named as in key events. */
  snapKey?: string
  /** Snap without the key, and turn snapping off while it is held. */
  alwaysSnap?: boolean
}

/** What snapping needs from the map. */
interface SnappingMap extends NavigableMap {
  readonly graphicsLayerIds: string[]
  getLayer(id: string): unknown
}

/** A feature layer. If it only shows its selection, its other features have to be queried. */
interface QueryableLayer extends GraphicsLayer {
  mode?: number
  queryFeatures?(query: object): Promise<{ features: Graphic[] }>
}

const selectionOnly = 2

/** The key that copies things when dragging them. */
export const copyKey = /Mac|iPhone|iPad/.test(navigator.platform) ? 'Meta' : 'Control'

/** The properties of pointer events that tell whether a key is being held. */
const modifiers: Record<string, 'ctrlKey' | 'metaKey' | 'altKey' | 'shiftKey'> = {
  Control: 'ctrlKey',
  Meta: 'metaKey',
  Alt: 'altKey',
  Shift: 'shiftKey',
}

/** Snaps the pointer to nearby features while the user draws or drags something. */
export default class SnappingManager {
  readonly declaredClass = 'corvane.SnappingManager'
  /** The point that the pointer has snapped to. */
  _snappingPoint: Point | null = null

  #layerInfos: SnappingLayer[] | undefined
  #tolerance: number
  #snapKey: string
  #alwaysSnap: boolean
  #isKeyDown = false
  #graphic: Graphic | null = null
  #listeners: Handle | null = null
  #queryHandle: Handle | null = null
  #queriedGeometries = new Map<GraphicsLayer, Geometry[]>()
  #projectedGeometries = new WeakMap<Geometry, Geometry>()
  #lastEvent: MapPointerEvent | null = null
  #marker = document.createElement('div')

  constructor(
    private map: SnappingMap,
    options: SnappingOptions = {},
  ) {
    this.#layerInfos = options.layerInfos
    this.#tolerance = options.tolerance ?? 15
    this.#snapKey = options.snapKey ?? copyKey
    this.#alwaysSnap = options.alwaysSnap ?? false
    this.#marker.className = 'corvane-snapping-mark'
  }

  /** Starts to follow the pointer and the key. */
  _setUpSnapping(): void {
    if (this.#listeners) return
    this.#projectedGeometries = new WeakMap()
    const onKey = (event: KeyboardEvent) => {
      if (event.key !== this.#snapKey || event.repeat) return
      this.#isKeyDown = event.type === 'keydown'
      if (this.#lastEvent) this._onSnappingMouseMoveHandler(this.#lastEvent)
    }
    const onMove = (event: MapPointerEvent) => {
      // The user may have pressed the key before the drag began.
      this.#isKeyDown = event[modifiers[this.#snapKey]!] ?? this.#isKeyDown
      this._onSnappingMouseMoveHandler(event)
    }
    this.#listeners = handles(
      this.map.on('mouse-move', onMove),
      this.map.on('mouse-drag', onMove),
      listen(window, 'keydown', onKey),
      listen(window, 'keyup', onKey),
      listen(window, 'blur', () => (this.#isKeyDown = false)),
    )
  }

  _killOffSnapping(): void {
    this.#listeners?.remove()
    this.#listeners = null
    this.#isKeyDown = false
    this.#lastEvent = null
    this.#snapTo(null)
  }

  /** Sets the graphic being drawn. The pointer also snaps to its finished corners. */
  _setGraphic(graphic: Graphic | null): void {
    this.#graphic = graphic
  }

  /** Queries the features in view from layers that only show their selection, now and whenever the view changes. */
  _startSelectionLayerQuery(): void {
    this._stopSelectionLayerQuery()
    const query = () => {
      const { extent } = this.map
      for (const { layer } of this.#getLayers()) {
        const { mode, queryFeatures } = layer as QueryableLayer
        if (mode !== selectionOnly || !queryFeatures) continue
        queryFeatures.call(layer, { geometry: extent, outFields: [], returnGeometry: true }).then(
          ({ features }) => {
            if (!this.#queryHandle || extent !== this.map.extent) return
            this.#queriedGeometries.set(
              layer,
              features.flatMap(({ geometry }) => geometry ?? []),
            )
          },
          (error: Error) => console.error(`The snapping features of "${layer.id}" could not be read.`, error),
        )
      }
    }
    this.#queryHandle = this.map.on('extent-change', query)
    query()
  }

  _stopSelectionLayerQuery(): void {
    this.#queryHandle?.remove()
    this.#queryHandle = null
    this.#queriedGeometries.clear()
  }

  _onSnappingMouseMoveHandler(event: MapPointerEvent): void {
    this.#lastEvent = event
    this.#snapTo(this.#isKeyDown !== this.#alwaysSnap ? this.#findNearest(event.mapPoint) : null)
  }

  destroy(): void {
    this._killOffSnapping()
    this._stopSelectionLayerQuery()
  }

  #getLayers(): SnappingLayer[] {
    const { map } = this
    return (
      this.#layerInfos ?? map.graphicsLayerIds.map((id) => ({ layer: map.getLayer(id) as GraphicsLayer }))
    )
  }

  #findNearest(pointer: Point): Coordinates | null {
    const maxDistance = this.#tolerance * this.map.getResolution()
    const searchBox = new Extent(
      pointer.x - maxDistance,
      pointer.y - maxDistance,
      pointer.x + maxDistance,
      pointer.y + maxDistance,
      pointer.spatialReference,
    )
    let best: Coordinates | null = null
    let minDistance = maxDistance
    const check = (original: Geometry | null | undefined, targets: SnapTargets) => {
      const geometry = original && this.#projectToMap(original)
      if (!geometry?.getExtent()?.intersects(searchBox)) return
      const candidate = findNearestPoint(geometry, pointer, minDistance, targets)
      if (!candidate) return
      minDistance = Math.hypot(candidate.x - pointer.x, candidate.y - pointer.y)
      best = candidate
    }
    for (const { layer, snapToPoint = true, snapToVertex = true, snapToEdge = true } of this.#getLayers()) {
      if (layer.suspended) continue
      const targets = { snapToPoint, snapToVertex, snapToEdge }
      for (const graphic of layer.graphics)
        if (graphic.visible && graphic !== this.#graphic) check(graphic.geometry, targets)
      for (const geometry of this.#queriedGeometries.get(layer) ?? []) check(geometry, targets)
    }
    check(this.#graphic?.geometry, { snapToPoint: false, snapToVertex: true, snapToEdge: false })
    return best
  }

  /** Converts a geometry to the map's coordinate system. */
  #projectToMap(geometry: Geometry): Geometry {
    const { spatialReference } = this.map
    if (geometry.spatialReference.equals(spatialReference)) return geometry
    let projected = this.#projectedGeometries.get(geometry)
    if (!projected) this.#projectedGeometries.set(geometry, (projected = project(geometry, spatialReference)))
    return projected
  }

  #snapTo(point: Coordinates | null): void {
    const { map } = this
    this._snappingPoint = point && new Point(point.x, point.y, map.spatialReference)
    if (!point) {
      this.#marker.remove()
      return
    }
    const { x, y } = map.toScreen(point, true)
    this.#marker.style.translate = `${x}px ${y}px`
    if (!this.#marker.isConnected) map.root.append(this.#marker)
  }
}
