import type Handle from 'toolkit/Handle'
import Color from '../../Color'
import Point from '../../geometry/Point'
import Polyline from '../../geometry/Polyline'
import Graphic from '../../graphic'
import InfoTemplate from '../../InfoTemplate'
import GraphicsLayer from '../../layers/GraphicsLayer'
import type CorvaneMap from '../../map'
import jsapi from '../../nls/jsapi'
import CartographicLineSymbol from '../../symbols/CartographicLineSymbol'
import type Font from '../../symbols/Font'
import type MapSymbol from '../../symbols/MapSymbol'
import type SimpleLineSymbol from '../../symbols/SimpleLineSymbol'
import TextSymbol from '../../symbols/TextSymbol'
import { toPixels } from '../../symbols/units'
import createTurnArrow from './createTurnArrow'
import { maneuverTypes, type Step } from './mergeManeuvers'
import { getLabelAt, indexOf, isReached, isWaypoint, type Stops } from './stops'

/** The symbols and settings for the drawing, which are properties of the control. */
export interface DrawingSettings {
  map: CorvaneMap
  alphabet: string | readonly string[]
  returnToStart: boolean
  fromSymbol: MapSymbol
  fromSymbolDrag: MapSymbol
  stopSymbol: MapSymbol
  stopSymbolDrag: MapSymbol
  toSymbol: MapSymbol
  toSymbolDrag: MapSymbol
  unreachedSymbol: MapSymbol
  unreachedSymbolDrag: MapSymbol
  waypointSymbol: MapSymbol
  maneuverSymbol: MapSymbol
  routeSymbol: SimpleLineSymbol
  segmentSymbol: SimpleLineSymbol
  textSymbolFont: Font
  textSymbolColor: Color
  /** In points. */
  textSymbolOffset: { x: number; y: number } | null
  stopsInfoTemplate: InfoTemplate
  waypointInfoTemplate: InfoTemplate
  segmentInfoTemplate: InfoTemplate
  showSegmentHighlight: boolean
}

/** What a piece of the route on the map belongs to: a leg and a step. */
export interface RoutePiece {
  /** The index of the stop where the leg starts. */
  leg: number
  step: Step
}

/** An invisible line, wider than the visible one, for easier dragging. The hit test ignores lines without any color. */
const dragLineSymbol = new CartographicLineSymbol('solid', [0, 255, 0, 0.001], 20, 'round', 'round')

/** Everything that the directions show on the map: the route, its stops, and its maneuvers. */
export default class RouteDrawing {
  readonly routeLayer: GraphicsLayer
  readonly stopLayer: GraphicsLayer
  /** The wide lines for dragging, and the points of the maneuvers. */
  readonly eventLayer: GraphicsLayer
  /** By index of the stop. Undefined for stops that haven't been located yet. */
  stopGraphics: (Graphic | undefined)[] = []
  textGraphics: (Graphic | undefined)[] = []
  routeGraphics: Graphic[] = []
  maneuverPoints: Graphic[] = []
  highlight: Graphic[] = []
  #highlighted: [steps: readonly Step[], index: number] | null = null
  #pieces = new WeakMap<Graphic, RoutePiece>()
  #partialRoute: Graphic | null = null
  #zoomListener: Handle

  constructor(
    readonly settings: DrawingSettings,
    id: string,
  ) {
    const createLayer = (name: string) => new GraphicsLayer({ id: `directions_${name}_${id}` })
    this.routeLayer = createLayer('routeLayer')
    this.eventLayer = createLayer('waypointsEventLayer')
    this.stopLayer = createLayer('stopLayer')
    settings.map.addLayers([this.routeLayer, this.stopLayer])
    // Redraw the arrow, because it has the same size on the screen at every scale.
    this.#zoomListener = settings.map.on(
      'zoom-end',
      () => this.#highlighted && this.showHighlight(...this.#highlighted),
    )
  }

  destroy(): void {
    this.#zoomListener.remove()
    for (const layer of [this.routeLayer, this.eventLayer, this.stopLayer])
      this.settings.map.removeLayer(layer)
  }

  setDraggable(isDraggable: boolean): void {
    const { map } = this.settings
    if (isDraggable) map.addLayer(this.eventLayer)
    else map.removeLayer(this.eventLayer)
    this.bringToFront()
  }

  bringToFront(): void {
    const { map } = this.settings
    for (const layer of [this.routeLayer, this.eventLayer, this.stopLayer])
      if (map.getLayer(layer.id) === layer) map.reorderLayer(layer, map.graphicsLayerIds.length - 1)
  }

  getPiece(graphic: Graphic): RoutePiece | undefined {
    return this.#pieces.get(graphic)
  }

  // Stops

  showStops(stops: Stops): void {
    const { settings, stopLayer } = this
    stopLayer.clear()
    this.stopGraphics = []
    this.textGraphics = []
    for (const [index, stop] of stops.entries()) {
      const { feature, name } = stop
      if (!(feature?.geometry instanceof Point)) continue
      const { Status = 0, CurbApproach = null } = feature.attributes
      const isWaypointStop = isWaypoint(stop)
      const attributes = { address: name, Status, CurbApproach, isWaypoint: isWaypointStop, error: '' }
      const template = isWaypointStop ? settings.waypointInfoTemplate : settings.stopsInfoTemplate
      const marker = new Graphic(feature.geometry, this.getSymbol(stops, index), attributes, template)
      const textSymbol = isWaypointStop
        ? null
        : this.#createLabel(getLabelAt(stops, index, settings.alphabet))
      const textGraphic = new Graphic(
        feature.geometry,
        textSymbol,
        { ...attributes },
        settings.stopsInfoTemplate,
      )
      this.stopGraphics[index] = stopLayer.add(marker)
      this.textGraphics[index] = textSymbol ? stopLayer.add(textGraphic) : textGraphic
    }
  }

  getSymbol(stops: Stops, index: number, isDragged = false): MapSymbol {
    const { settings } = this
    const visibleStops = stops.filter((stop) => !isWaypoint(stop))
    const stop = stops[index]!
    if (isWaypoint(stop)) return settings.waypointSymbol
    const isLast = stop === visibleStops.at(-1) && !settings.returnToStart
    const kind = !isReached(stop) ? 'unreached' : stop === visibleStops[0] ? 'from' : isLast ? 'to' : 'stop'
    return isDragged ? settings[`${kind}SymbolDrag`] : settings[`${kind}Symbol`]
  }

  /** The index of the stop that a marker or label belongs to, or -1. */
  indexOfStop(graphic: Graphic | undefined): number {
    if (!graphic) return -1
    return Math.max(this.stopGraphics.indexOf(graphic), this.textGraphics.indexOf(graphic))
  }

  #createLabel(text: string): TextSymbol {
    const { textSymbolFont, textSymbolColor, textSymbolOffset } = this.settings
    const symbol = new TextSymbol(text, textSymbolFont, textSymbolColor)
    return textSymbolOffset
      ? symbol.setOffset(toPixels(textSymbolOffset.x), toPixels(textSymbolOffset.y))
      : symbol
  }

  // The route

  /** Draws the route. Where clicks on the map open pop-ups, a click on the line describes its maneuver. */
  showRoute(steps: readonly Step[], stops: Stops, describe: (step: Step) => HTMLElement): void {
    this.clearRoute()
    const { settings } = this
    let leg = 0
    for (const step of steps) {
      const template = new InfoTemplate(jsapi.widgets.directions.maneuver, () => describe(step))
      for (const maneuver of step.parts) {
        const { geometry, attributes } = maneuver.graphic
        if (maneuver.stop && attributes['maneuverType'] === maneuverTypes.departure)
          leg = Math.max(0, indexOf(stops, maneuver.stop.key))
        if (!(geometry instanceof Polyline)) continue
        const piece = { leg, step }
        const line = new Graphic(geometry, settings.routeSymbol, attributes, template)
        const dragLine = new Graphic(geometry, dragLineSymbol, attributes)
        this.#pieces.set(line, piece)
        this.#pieces.set(dragLine, piece)
        this.routeGraphics.push(this.routeLayer.add(line))
        this.eventLayer.add(dragLine)
      }
      const start = step.graphic.geometry instanceof Polyline && step.graphic.geometry.paths[0]?.[0]
      if (!start || step.graphic.attributes['maneuverType'] === maneuverTypes.departure) continue
      const position = new Point(start, step.graphic.geometry!.spatialReference)
      const marker = new Graphic(position, settings.maneuverSymbol, step.graphic.attributes)
      this.#pieces.set(marker, { leg, step })
      this.maneuverPoints.push(marker)
    }
    for (const point of this.maneuverPoints) this.eventLayer.add(point)
    this.bringToFront()
  }

  clearRoute(): void {
    this.unhighlight()
    this.#partialRoute = null
    this.routeGraphics = []
    this.maneuverPoints = []
    this.routeLayer.clear()
    this.eventLayer.clear()
  }

  /** While the user drags a stop, replaces the legs before and after it with one line. */
  showPartialRoute(line: Polyline | null, isReplaced: (leg: number) => boolean): void {
    for (const graphic of [...this.routeGraphics, ...this.maneuverPoints]) {
      const isHidden = isReplaced(this.#pieces.get(graphic)!.leg)
      if (isHidden === graphic.visible) graphic[isHidden ? 'hide' : 'show']()
    }
    if (!line) {
      if (this.#partialRoute) this.routeLayer.remove(this.#partialRoute)
      this.#partialRoute = null
    } else if (this.#partialRoute) this.#partialRoute.setGeometry(line)
    else this.#partialRoute = this.routeLayer.add(new Graphic(line, this.settings.routeSymbol))
  }

  // One maneuver

  /** Highlights a maneuver's line, with an arrow that shows the turn at its start. */
  showHighlight(steps: readonly Step[], index: number): void {
    this.unhighlight()
    this.#highlighted = [steps, index]
    const { graphic } = steps[index]!
    const line = graphic.geometry
    if (!(line instanceof Polyline) || !this.settings.showSegmentHighlight) return
    const { routeSymbol, segmentSymbol, segmentInfoTemplate, map } = this.settings
    const previousLine = steps[index - 1]?.graphic.geometry
    const isArrival = graphic.attributes['maneuverType'] === maneuverTypes.arrival
    const paths =
      previousLine instanceof Polyline && previousLine.paths[0]
        ? [
            createTurnArrow(
              previousLine.paths[0],
              isArrival ? null : (line.paths[0] ?? null),
              map.getResolution(),
            ),
          ]
        : line.paths
    const turnArrow = new Polyline({ paths, spatialReference: line.spatialReference.toJson() })
    const { r, g, b, a } = segmentSymbol.color ?? new Color('white')
    const darker = [r, g, b].map((channel) => Math.trunc(channel * 0.9))
    const createRoundLine = (color: Color | null, width: number) =>
      new CartographicLineSymbol('solid', color, width, 'round', 'round')
    const lines: [Polyline, SimpleLineSymbol][] = [
      [line, createRoundLine(new Color([...darker, a]), segmentSymbol.width)],
      [turnArrow, routeSymbol],
      [turnArrow, segmentSymbol],
    ]
    this.highlight = lines.map(([geometry, symbol]) => {
      const highlight = new Graphic(geometry, symbol, graphic.attributes, segmentInfoTemplate)
      highlight.markup = graphic.markup
      return this.routeLayer.add(highlight)
    })
  }

  unhighlight(): void {
    this.#highlighted = null
    this.routeLayer.removeAll(this.highlight.splice(0))
  }
}
