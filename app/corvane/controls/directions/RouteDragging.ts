import type Handle from 'toolkit/Handle'
import { handles, listen } from 'toolkit/Handle'
import make from 'toolkit/make'
import Point from '../../geometry/Point'
import type Polyline from '../../geometry/Polyline'
import ScreenPoint from '../../geometry/ScreenPoint'
import Graphic from '../../graphic'
import type GraphicsLayer from '../../layers/GraphicsLayer'
import type CorvaneMap from '../../map'
import type { MapPointerEvent } from '../../map/events'
import { nearestOn } from '../../map/snapping'
import type RouteDrawing from './RouteDrawing'
import type { RoutePiece } from './RouteDrawing'
import { type DirectionsStop, inserted, isWaypoint, type Stops, waypointName } from './stops'

/** What the map shows while something is dragged. */
export interface PartialRoute {
  line: Polyline | null
  /** What the whole way costs. */
  text: string
}

export interface DraggingHost {
  map: CorvaneMap
  drawing: RouteDrawing
  theme: string
  stops: Stops
  canDragStops: boolean
  canDragRoute: boolean
  returnsToStart: boolean
  /** Something else is changing the route. */
  isBusy: boolean
  startDrag(): void
  solvePart(stops: Stops): Promise<PartialRoute>
  describe(piece: RoutePiece): HTMLElement
  /** The stop was put somewhere else. */
  dropStop(index: number, place: Point): Promise<unknown>
  /** The route is to lead through a place, as the stop of that index. */
  dropWaypoint(index: number, place: Point): Promise<unknown>
  pressStop(index: number, marker: Graphic): void
}

interface Drag {
  start: MapPointerEvent
  /** Of the stop, or of the one that the route gets. */
  index: number
  isNew: boolean
  marker: Graphic
  label: Graphic | null
  /** Beside the place that was pressed. */
  offset: { x: number; y: number }
  place: Point | null
}

/** Pixels: a press that slips less moves nothing; nearer than this the route is taken hold of. */
const slack = 10
const reach = 15
const finger = 14

/** Lets stops and the route be dragged on the map, and shows meanwhile what becomes of the way. */
export default class RouteDragging {
  /** Stands on the route below the pointer. */
  #knob: Graphic
  #piece: RoutePiece | null = null
  #drag: Drag | null = null
  #isSolving = false
  #tooltip: HTMLElement
  #listeners: Handle

  constructor(private host: DraggingHost) {
    const { map, drawing, theme } = host
    this.#knob = new Graphic(null, drawing.look.waypointSymbol, { isWaypoint: true })
    this.#tooltip = make('div', `corvaneDirectionsRouteTooltip ${theme}`, { hidden: true })
    map.root.append(this.#tooltip)
    this.#listeners = handles(
      map.on('mouse-move', (event) => this.#hover(event)),
      map.on('mouse-out', () => this.hide()),
      map.on('click', (event) => this.#click(event)),
      map.on('mouse-down', (event) => this.#press(event)),
      map.on('mouse-drag', (event) => this.#follow(event)),
      map.on('mouse-up', () => void this.#release()),
      listen(window, 'keydown', (event) => event.key === 'Escape' && this.#drag?.place && this.#cancel()),
    )
  }

  get isDragging(): boolean {
    return !!this.#drag?.place
  }

  destroy(): void {
    this.#drag = null
    this.hide()
    this.#listeners.remove()
    this.#tooltip.remove()
  }

  /** Takes the knob off the route. */
  hide(): void {
    if (this.isDragging) return
    this.#knob.getLayer()?.remove(this.#knob)
    this.#piece = null
    this.#tell(null)
  }

  /** Whether a click there is meant for the route or a stop. */
  isAt(event: MapPointerEvent): boolean {
    const { drawing } = this.host
    return [drawing.stopLayer, drawing.eventLayer].some((layer) => under(event, layer).length)
  }

  #hover(event: MapPointerEvent): void {
    const { host } = this
    const stop = this.#stopAt(event)
    if (this.#drag) return
    if (stop >= 0 || !host.canDragRoute || host.isBusy) this.hide()
    else this.#showKnob(event)
  }

  #showKnob(event: MapPointerEvent): void {
    const { mapPoint, screenPoint } = event
    const { drawing, map, describe } = this.host
    const line = under(event, drawing.eventLayer).find(({ geometry }) => geometry?.type === 'polyline')
    const targets = { snapToPoint: false, snapToVertex: false, snapToEdge: true }
    const place = line && nearestOn(line.geometry!, mapPoint, reach * map.getResolution(), targets)
    if (!place) {
      this.hide()
      return
    }
    const piece = drawing.pieceOf(line)!
    if (piece.step !== this.#piece?.step) this.#tell(describe.call(this.host, piece))
    this.#piece = piece
    this.#knob.setGeometry(new Point(place.x, place.y, map.spatialReference))
    drawing.stopLayer.add(this.#knob)
    this.#placeTooltip(screenPoint)
  }

  /** A finger doesn't hover: its first tap on the route shows the knob. */
  #click(event: MapPointerEvent): void {
    const index = this.#stopAt(event)
    const { host } = this
    if (index >= 0) host.pressStop(index, host.drawing.stopGraphics[index]!)
    else if (event.pointerType === 'touch' && host.canDragRoute) this.#showKnob(event)
  }

  #stopAt(event: MapPointerEvent): number {
    const { drawing } = this.host
    const found = under(event, drawing.stopLayer).map((graphic) => drawing.indexOfStop(graphic))
    return found.find((index) => index >= 0) ?? -1
  }

  #press(event: MapPointerEvent): void {
    const { drawing, stops, canDragStops, map, isBusy } = this.host
    if (this.#drag || isBusy) return
    const index = this.#stopAt(event)
    const isOnKnob = under(event, drawing.stopLayer).includes(this.#knob)
    let drag: Pick<Drag, 'index' | 'isNew' | 'marker' | 'label'>
    if (index >= 0) {
      if (!canDragStops && !isWaypoint(stops[index])) return
      const label = drawing.textGraphics[index] ?? null
      drag = { index, isNew: false, marker: drawing.stopGraphics[index]!, label }
    } else if (isOnKnob && this.#piece)
      drag = { index: this.#piece.leg + 1, isNew: true, marker: this.#knob, label: null }
    else return
    event.preventDefault()
    const from = map.toScreen(drag.marker.geometry as Point, true)
    const offset = { x: from.x - event.screenPoint.x, y: from.y - event.screenPoint.y }
    this.#drag = { ...drag, start: event, offset, place: null }
  }

  #follow({ screenPoint }: MapPointerEvent): void {
    const drag = this.#drag
    if (!drag) return
    const { map, drawing, stops } = this.host
    const { start, offset, marker, label, isNew, index } = drag
    const { x, y } = start.screenPoint
    if (!drag.place) {
      if (Math.hypot(screenPoint.x - x, screenPoint.y - y) <= slack) return
      this.host.startDrag()
      if (!isNew) marker.setSymbol(drawing.symbolOf(stops, index, true))
      this.#tell(null)
    }
    drag.place = map.toMap({ x: screenPoint.x + offset.x, y: screenPoint.y + offset.y })
    marker.setGeometry(drag.place)
    label?.setGeometry(drag.place)
    this.#placeTooltip(screenPoint)
    if (!this.#isSolving) void this.#solve(drag)
  }

  /** One request at a time; the next one is for where the pointer is by then. */
  async #solve(drag: Drag): Promise<void> {
    const { host } = this
    this.#isSolving = true
    let solved: Point | null = null
    while (drag === this.#drag && drag.place && drag.place !== solved) {
      solved = drag.place
      const { index, isNew } = drag
      const all = isNew
        ? inserted(host.stops, index, waypointAt(solved))
        : withPlace(host.stops, index, solved)
      const way = host.returnsToStart ? [...all, all[0]!] : all
      const part = way.slice(Math.max(0, index - 1), index + 2)
      const isReplaced = (leg: number) => leg === index - 1 || (!isNew && leg === index)
      const { line, text } = await host
        .solvePart(part)
        .catch((error: Error): PartialRoute => ({ line: null, text: error.message }))
      if (drag !== this.#drag) break
      host.drawing.showPart(line, isReplaced)
      this.#tell(text)
    }
    this.#isSolving = false
    if (this.#drag?.place && this.#drag !== drag) void this.#solve(this.#drag)
  }

  async #release(): Promise<void> {
    const drag = this.#drag
    this.#drag = null
    if (!drag?.place) return
    this.#tell(null)
    const { index, isNew, place } = drag
    try {
      await (isNew ? this.host.dropWaypoint(index, place) : this.host.dropStop(index, place))
    } catch {
      // The control has told what failed.
    }
    if (!this.#drag) this.hide()
  }

  /** Back to how it was. */
  #cancel(): void {
    this.#drag = null
    this.hide()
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

/** What a pointer means; a finger is broader than a mouse. */
function under({ screenPoint: { x, y }, pointerType }: MapPointerEvent, layer: GraphicsLayer): Graphic[] {
  if (!layer.getMap()) return []
  const exact = layer._graphicsAt(new ScreenPoint(x, y))
  if (exact.length || pointerType !== 'touch') return exact
  const around = Array.from({ length: 8 }, (_, turn) => (turn / 4) * Math.PI)
  const found = around.flatMap((angle) =>
    layer._graphicsAt(new ScreenPoint(x + finger * Math.cos(angle), y + finger * Math.sin(angle))),
  )
  return [...new Set(found)]
}

/** A point that the route is led through, from whatever side. */
export function waypointAt(place: Point): DirectionsStop {
  return { name: waypointName, feature: new Graphic(place, null, { isWaypoint: true, CurbApproach: 3 }) }
}

export function withPlace(stops: Stops, index: number, place: Point): Stops {
  const stop = stops[index]!
  return stops.with(index, { ...stop, feature: new Graphic(place, null, stop.feature?.attributes) })
}
