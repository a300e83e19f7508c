import type Handle from 'toolkit/Handle'
import { handles, listen } from 'toolkit/Handle'
import make from 'toolkit/make'
import Point from '../../geometry/Point'
import type Polyline from '../../geometry/Polyline'
import Graphic from '../../graphic'
import { graphicsUnder } from '../../layers/drawing/GraphicDragger'
import type { Matrix } from '../../layers/drawing/matrix'
import type CorvaneMap from '../../map'
import type { MapPointerEvent } from '../../map/events'
import { findNearestPoint } from '../../map/snapping'
import Edit from '../../toolbars/edit'
import { ignoreErrors } from './DirectionsPanel'
import type RouteDrawing from './RouteDrawing'
import type { RoutePiece } from './RouteDrawing'
import { type DirectionsStop, insertStops, isWaypoint, type Stops, waypointName } from './stops'

/** What the map shows while the user drags a stop or the route. */
export interface PartialRoute {
  line: Polyline | null
  /** The length and time to the nearby stops, or an error message. */
  text: string
}

export interface DraggingHost {
  map: CorvaneMap
  drawing: RouteDrawing
  theme: string
  editToolbar: Edit
  stops: Stops
  canDragStops: boolean
  canDragRoute: boolean
  returnsToStart: boolean
  /** Whether something else is changing the route. */
  isBusy: boolean
  /** Whether another tool has the map's clicks. It may start to draw or measure at a stop. */
  isSuspended: boolean
  startDrag(): void
  solvePartialRoute(stops: Stops): Promise<PartialRoute>
  describe(piece: RoutePiece): HTMLElement
  /** Called when the user has dragged a stop to another location. */
  dropStop(index: number, point: Point): Promise<unknown>
  /** Called when the user has dragged the route to a location. It becomes a waypoint with this index. */
  dropWaypoint(index: number, point: Point): Promise<unknown>
  clickStop(index: number): void
}

/** What the user can drag, or is dragging. */
interface DragTarget {
  /** The index of the stop, or of the new waypoint. */
  index: number
  isNew: boolean
  marker: Graphic
  label?: Graphic
  /** Where it was dragged to. */
  point?: Point
}

/** Pixels that the pointer has to move before a press becomes a drag. */
const dragThreshold = 10
/** Pixels from the route within which it can be dragged. */
const grabDistance = 15

/** Lets the user drag stops and the route on the map, and shows the new route in the meantime. */
export default class RouteDragging {
  /** The knob on the route below the pointer, which the user can drag. */
  #knob: Graphic
  #step: RoutePiece['step'] | null = null
  #target: DragTarget | null = null
  #isSolving = false
  #tooltip: HTMLElement
  #listeners: Handle

  constructor(private host: DraggingHost) {
    const { map, drawing, theme, editToolbar } = host
    this.#knob = new Graphic(null, drawing.settings.waypointSymbol, { isWaypoint: true })
    this.#tooltip = make('div', `corvaneDirectionsRouteTooltip ${theme}`, { hidden: true })
    map.root.append(this.#tooltip)
    this.#listeners = handles(
      // A finger can't hover: "mouse-over" is the only event before it presses.
      map.on('mouse-over', (event) => this.#hover(event)),
      map.on('mouse-move', (event) => this.#hover(event)),
      map.on('mouse-out', () => this.hide()),
      map.on('click', (event) => this.#click(event)),
      editToolbar.on('graphic-move', ({ transform }) => this.#moveTarget(transform)),
      editToolbar.on('graphic-move-stop', ({ transform: { dx, dy } }) => (dx || dy) && this.#drop()),
      editToolbar.on(
        'graphic-click',
        () => this.#target?.isNew === false && host.clickStop(this.#target.index),
      ),
      listen(window, 'keydown', (event) => event.key === 'Escape' && this.isDragging && this.#cancelDrag()),
    )
  }

  get isDragging(): boolean {
    return !!this.#target?.point
  }

  destroy(): void {
    this.#releaseTarget()
    this.#listeners.remove()
    this.#tooltip.remove()
  }

  /** Removes the knob from the route. */
  hide(): void {
    if (!this.isDragging) this.#releaseTarget()
  }

  #releaseTarget(): void {
    this.#target = this.#step = null
    this.host.editToolbar.deactivate()
    this.#knob.getLayer()?.remove(this.#knob)
    this.#updateTooltip(null)
  }

  /** Whether an event is on the route or on a stop. */
  isOnRoute(event: MapPointerEvent): boolean {
    const { drawing } = this.host
    return [drawing.stopLayer, drawing.eventLayer].some((layer) => graphicsUnder(event, layer).length)
  }

  #hover(event: MapPointerEvent): void {
    const { drawing, stops, canDragStops, isBusy, isSuspended } = this.host
    if (this.isDragging) return
    if (isSuspended) {
      this.hide()
      return
    }
    const index = this.#findStopIndex(event)
    if (index < 0) {
      if (event.pointerType !== 'touch') this.#showKnob(event)
    } else if (isBusy || !(canDragStops || isWaypoint(stops[index]))) this.hide()
    else {
      const [marker, label] = [drawing.stopGraphics[index]!, drawing.textGraphics[index]]
      if (this.#target?.marker === marker) return
      this.hide()
      this.#setTarget({ index, isNew: false, marker, label })
    }
  }

  #setTarget(target: DragTarget): void {
    const { editToolbar } = this.host
    if (this.#target?.marker !== target.marker) editToolbar.activate(Edit.MOVE, target.marker)
    this.#target = target
  }

  #showKnob(event: MapPointerEvent): void {
    const { mapPoint, screenPoint } = event
    const { drawing, map, canDragRoute, isBusy } = this.host
    const graphics = canDragRoute && !isBusy ? graphicsUnder(event, drawing.eventLayer) : []
    const line = graphics.find(({ geometry }) => geometry?.type === 'polyline')
    const snapOptions = { snapToPoint: false, snapToVertex: false, snapToEdge: true }
    const snapped =
      line && findNearestPoint(line.geometry!, mapPoint, grabDistance * map.getResolution(), snapOptions)
    if (!snapped) {
      this.hide()
      return
    }
    const { step, leg } = drawing.getPiece(line)!
    if (step !== this.#step) this.#updateTooltip(this.host.describe({ step, leg }))
    this.#step = step
    this.#knob.setGeometry(new Point(snapped.x, snapped.y, map.spatialReference))
    drawing.stopLayer.add(this.#knob)
    this.#setTarget({ index: leg + 1, isNew: true, marker: this.#knob })
    this.#positionTooltip(screenPoint)
  }

  /** For touch, the first tap on the route shows the knob. */
  #click(event: MapPointerEvent): void {
    if (this.host.isSuspended) return
    const index = this.#findStopIndex(event)
    if (index >= 0) this.host.clickStop(index)
    else if (event.pointerType === 'touch') this.#showKnob(event)
  }

  #findStopIndex(event: MapPointerEvent): number {
    const { drawing } = this.host
    const indexes = graphicsUnder(event, drawing.stopLayer).map((graphic) => drawing.indexOfStop(graphic))
    return indexes.find((index) => index >= 0) ?? -1
  }

  #moveTarget({ dx, dy }: Matrix): void {
    const target = this.#target
    if (!target) return
    const { map, drawing, stops, startDrag } = this.host
    const { marker, label, isNew, index } = target
    if (!target.point) {
      if (Math.hypot(dx, dy) <= dragThreshold) return
      startDrag()
      if (!isNew) marker.setSymbol(drawing.getSymbol(stops, index, true))
      this.#updateTooltip(null)
    }
    const from = map.toScreen(marker.geometry as Point, true)
    const screenPoint = { x: from.x + dx, y: from.y + dy }
    target.point = map.toMap(screenPoint)
    label?.setGeometry(target.point)
    this.#positionTooltip(screenPoint)
    if (!this.#isSolving) void this.#solve()
  }

  /** Sends one request at a time. The next one is for the location that the pointer has by then. */
  async #solve(): Promise<void> {
    const { host } = this
    this.#isSolving = true
    let solvedPoint: Point | null = null
    for (let target = this.#target; target?.point && target.point !== solvedPoint; target = this.#target) {
      solvedPoint = target.point
      const { index, isNew } = target
      const stops = isNew
        ? insertStops(host.stops, index, createWaypoint(solvedPoint))
        : withStopAt(host.stops, index, solvedPoint)
      const routeStops = host.returnsToStart ? [...stops, stops[0]!] : stops
      const isReplaced = (leg: number) => leg === index - 1 || (!isNew && leg === index)
      const { line, text } = await host
        .solvePartialRoute(routeStops.slice(Math.max(0, index - 1), index + 2))
        .catch((error: Error): PartialRoute => ({ line: null, text: error.message }))
      if (target !== this.#target) continue
      host.drawing.showPartialRoute(line, isReplaced)
      this.#updateTooltip(text)
    }
    this.#isSolving = false
  }

  #drop(): void {
    const target = this.#target
    if (target?.point) {
      this.#releaseTarget()
      const drop = target.isNew ? this.host.dropWaypoint : this.host.dropStop
      // The control reports errors itself.
      ignoreErrors(drop(target.index, target.marker.geometry as Point))
    } else if (target) this.#cancelDrag()
  }

  #cancelDrag(): void {
    this.#releaseTarget()
    const { drawing, stops } = this.host
    drawing.showPartialRoute(null, () => false)
    drawing.showStops(stops)
  }

  #updateTooltip(content: string | HTMLElement | null): void {
    this.#tooltip.hidden = !content
    if (content) this.#tooltip.replaceChildren(content)
  }

  #positionTooltip({ x, y }: { x: number; y: number }): void {
    const { width, height } = this.host.map
    // On the side where there is more room.
    const getOffset = (position: number, size: number) =>
      position > size / 2 ? `calc(${position - 14}px - 100%)` : `${position + 14}px`
    this.#tooltip.style.translate = `${getOffset(x, width)} ${getOffset(y, height)}`
  }
}

/** A waypoint that the route can pass on either side, without turning around there. */
export function createWaypoint(point: Point): DirectionsStop {
  return { name: waypointName, feature: new Graphic(point, null, { isWaypoint: true, CurbApproach: 3 }) }
}

function withStopAt(stops: Stops, index: number, point: Point): Stops {
  const stop = stops[index]!
  return stops.with(index, { ...stop, feature: new Graphic(point, null, stop.feature?.attributes) })
}
