import type Handle from 'toolkit/Handle'
import { handles, listen } from 'toolkit/Handle'
import make from 'toolkit/make'
import Point from '../../geometry/Point'
import type Polyline from '../../geometry/Polyline'
import Graphic from '../../graphic'
import { graphicsUnder } from '../../layers/drawing/GraphicDragging'
import type { Matrix } from '../../layers/drawing/matrix'
import type CorvaneMap from '../../map'
import type { MapPointerEvent } from '../../map/events'
import { nearestOn } from '../../map/snapping'
import Edit from '../../toolbars/edit'
import { quiet } from './DirectionsPanel'
import type RouteDrawing from './RouteDrawing'
import type { RoutePiece } from './RouteDrawing'
import { type DirectionsStop, inserted, isWaypoint, type Stops, waypointName } from './stops'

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
  startDrag(): void
  solvePart(stops: Stops): Promise<PartialRoute>
  describe(piece: RoutePiece): HTMLElement
  /** Called when the user has dragged a stop to another location. */
  dropStop(index: number, place: Point): Promise<unknown>
  /** Called when the user has dragged the route to a location. It becomes a waypoint with this index. */
  dropWaypoint(index: number, place: Point): Promise<unknown>
  pressStop(index: number): void
}

/** What the user can drag, or is dragging. */
interface Held {
  /** The index of the stop, or of the new waypoint. */
  index: number
  isNew: boolean
  marker: Graphic
  label?: Graphic
  /** Where it was dragged to. */
  place?: Point
}

/** Pixels: a press that moves less than `slack` isn't a drag, and the route can be dragged from within `reach`. */
const slack = 10
const reach = 15

/** Lets the user drag stops and the route on the map, and shows the new route in the meantime. */
export default class RouteDragging {
  /** The knob on the route below the pointer, which the user can drag. */
  #knob: Graphic
  #step: RoutePiece['step'] | null = null
  #held: Held | null = null
  #isSolving = false
  #tooltip: HTMLElement
  #listeners: Handle

  constructor(private host: DraggingHost) {
    const { map, drawing, theme, editToolbar } = host
    this.#knob = new Graphic(null, drawing.look.waypointSymbol, { isWaypoint: true })
    this.#tooltip = make('div', `corvaneDirectionsRouteTooltip ${theme}`, { hidden: true })
    map.root.append(this.#tooltip)
    this.#listeners = handles(
      // A finger can't hover: "mouse-over" is the only event before it presses.
      map.on('mouse-over', (event) => this.#hover(event)),
      map.on('mouse-move', (event) => this.#hover(event)),
      map.on('mouse-out', () => this.hide()),
      map.on('click', (event) => this.#click(event)),
      editToolbar.on('graphic-move', ({ transform }) => this.#follow(transform)),
      editToolbar.on('graphic-move-stop', ({ transform: { dx, dy } }) => (dx || dy) && this.#drop()),
      editToolbar.on('graphic-click', () => this.#held?.isNew === false && host.pressStop(this.#held.index)),
      listen(window, 'keydown', (event) => event.key === 'Escape' && this.isDragging && this.#putBack()),
    )
  }

  get isDragging(): boolean {
    return !!this.#held?.place
  }

  destroy(): void {
    this.#letGo()
    this.#listeners.remove()
    this.#tooltip.remove()
  }

  /** Removes the knob from the route. */
  hide(): void {
    if (!this.isDragging) this.#letGo()
  }

  #letGo(): void {
    this.#held = this.#step = null
    this.host.editToolbar.deactivate()
    this.#knob.getLayer()?.remove(this.#knob)
    this.#tell(null)
  }

  /** Whether an event is on the route or on a stop. */
  isAt(event: MapPointerEvent): boolean {
    const { drawing } = this.host
    return [drawing.stopLayer, drawing.eventLayer].some((layer) => graphicsUnder(event, layer).length)
  }

  #hover(event: MapPointerEvent): void {
    const { drawing, stops, canDragStops, isBusy } = this.host
    if (this.isDragging) return
    const index = this.#stopAt(event)
    if (index < 0) {
      if (event.pointerType !== 'touch') this.#showKnob(event)
    } else if (isBusy || !(canDragStops || isWaypoint(stops[index]))) this.hide()
    else {
      const [marker, label] = [drawing.stopGraphics[index]!, drawing.textGraphics[index]]
      if (this.#held?.marker === marker) return
      this.hide()
      this.#offer({ index, isNew: false, marker, label })
    }
  }

  #offer(held: Held): void {
    const { editToolbar } = this.host
    if (this.#held?.marker !== held.marker) editToolbar.activate(Edit.MOVE, held.marker)
    this.#held = held
  }

  #showKnob(event: MapPointerEvent): void {
    const { mapPoint, screenPoint } = event
    const { drawing, map, canDragRoute, isBusy } = this.host
    const found = canDragRoute && !isBusy ? graphicsUnder(event, drawing.eventLayer) : []
    const line = found.find(({ geometry }) => geometry?.type === 'polyline')
    const targets = { snapToPoint: false, snapToVertex: false, snapToEdge: true }
    const place = line && nearestOn(line.geometry!, mapPoint, reach * map.getResolution(), targets)
    if (!place) {
      this.hide()
      return
    }
    const { step, leg } = drawing.pieceOf(line)!
    if (step !== this.#step) this.#tell(this.host.describe({ step, leg }))
    this.#step = step
    this.#knob.setGeometry(new Point(place.x, place.y, map.spatialReference))
    drawing.stopLayer.add(this.#knob)
    this.#offer({ index: leg + 1, isNew: true, marker: this.#knob })
    this.#placeTooltip(screenPoint)
  }

  /** For touch, the first tap on the route shows the knob. */
  #click(event: MapPointerEvent): void {
    const index = this.#stopAt(event)
    if (index >= 0) this.host.pressStop(index)
    else if (event.pointerType === 'touch') this.#showKnob(event)
  }

  #stopAt(event: MapPointerEvent): number {
    const { drawing } = this.host
    const found = graphicsUnder(event, drawing.stopLayer).map((graphic) => drawing.indexOfStop(graphic))
    return found.find((index) => index >= 0) ?? -1
  }

  #follow({ dx, dy }: Matrix): void {
    const held = this.#held
    if (!held) return
    const { map, drawing, stops, startDrag } = this.host
    const { marker, label, isNew, index } = held
    if (!held.place) {
      if (Math.hypot(dx, dy) <= slack) return
      startDrag()
      if (!isNew) marker.setSymbol(drawing.symbolOf(stops, index, true))
      this.#tell(null)
    }
    const from = map.toScreen(marker.geometry as Point, true)
    const at = { x: from.x + dx, y: from.y + dy }
    held.place = map.toMap(at)
    label?.setGeometry(held.place)
    this.#placeTooltip(at)
    if (!this.#isSolving) void this.#solve()
  }

  /** Sends one request at a time. The next one is for the location that the pointer has by then. */
  async #solve(): Promise<void> {
    const { host } = this
    this.#isSolving = true
    let solved: Point | null = null
    for (let held = this.#held; held?.place && held.place !== solved; held = this.#held) {
      solved = held.place
      const { index, isNew } = held
      const all = isNew
        ? inserted(host.stops, index, waypointAt(solved))
        : withPlace(host.stops, index, solved)
      const way = host.returnsToStart ? [...all, all[0]!] : all
      const isReplaced = (leg: number) => leg === index - 1 || (!isNew && leg === index)
      const { line, text } = await host
        .solvePart(way.slice(Math.max(0, index - 1), index + 2))
        .catch((error: Error): PartialRoute => ({ line: null, text: error.message }))
      if (held !== this.#held) continue
      host.drawing.showPart(line, isReplaced)
      this.#tell(text)
    }
    this.#isSolving = false
  }

  #drop(): void {
    const held = this.#held
    if (held?.place) {
      this.#letGo()
      const drop = held.isNew ? this.host.dropWaypoint : this.host.dropStop
      // The control reports errors itself.
      quiet(drop(held.index, held.marker.geometry as Point))
    } else if (held) this.#putBack()
  }

  #putBack(): void {
    this.#letGo()
    const { drawing, stops } = this.host
    drawing.showPart(null, () => false)
    drawing.showStops(stops)
  }

  #tell(content: string | HTMLElement | null): void {
    this.#tooltip.hidden = !content
    if (content) this.#tooltip.replaceChildren(content)
  }

  #placeTooltip({ x, y }: { x: number; y: number }): void {
    const { width, height } = this.host.map
    // On the side where there is more room.
    const beside = (at: number, size: number) =>
      at > size / 2 ? `calc(${at - 14}px - 100%)` : `${at + 14}px`
    this.#tooltip.style.translate = `${beside(x, width)} ${beside(y, height)}`
  }
}

/** A waypoint that the route can pass on either side, without turning around there. */
export function waypointAt(place: Point): DirectionsStop {
  return { name: waypointName, feature: new Graphic(place, null, { isWaypoint: true, CurbApproach: 3 }) }
}

function withPlace(stops: Stops, index: number, place: Point): Stops {
  const stop = stops[index]!
  return stops.with(index, { ...stop, feature: new Graphic(place, null, stop.feature?.attributes) })
}
