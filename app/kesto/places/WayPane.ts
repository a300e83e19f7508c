import type Directions from 'corvane/controls/Directions'
import Graphic from 'corvane/graphic'
import type CorvaneMap from 'corvane/map'
import type MapSymbol from 'corvane/symbols/MapSymbol'
import type SimpleLineSymbol from 'corvane/symbols/SimpleLineSymbol'
import Control from 'toolkit/Control'
import make from 'toolkit/make'
import Message from '../controls/Message'
import findRouteServices, { type RouteServices } from './findRouteServices'
import type PlaceFinder from './PlaceFinder'
import './css/wayPane.css'

/** Without a route service, the portal's finds the way. */
export interface WayOptions extends RouteServices {
  map: CorvaneMap
  /** Its geocoders find the stops, too. */
  finder: PlaceFinder
  portalUrl?: string
  /** As services name it. */
  lengthUnit?: string
  routeSymbol: MapSymbol | null
  /** What is said when the way can't be looked for. */
  failure: string
}

/** The way from a place to what was found there, looked for when somebody wants to see it. */
export default class WayPane extends Control {
  _directionsWidget: Directions | null = null
  _routeCalculated = false
  /** Only the way between these counts. */
  #stops: Graphic[] = []

  constructor(private options: WayOptions) {
    super({ baseClass: 'kesto-way-pane' })
    this.own({ remove: () => this.close() })
  }

  /** Once for each two places; the way between others is looked for after `clear`. */
  show(place: Graphic, target: Graphic, name?: unknown): void {
    if (this._routeCalculated) return
    this._routeCalculated = true
    // It would lie on the way.
    this.options.finder.hideAddress()
    this.#stops = [named(place, place.attributes['Match_addr']), named(target, name)]
    void this.load(
      () =>
        Promise.all([
          import('corvane/controls/Directions'),
          findRouteServices(this.options, this.options.portalUrl),
        ]),
      ([{ default: Control }, services]) =>
        void this.route((this._directionsWidget ??= this.makeDirections(Control, services))),
    )
  }

  /** The control stays as it was set, for the next way. */
  clear(): void {
    this.forget()
    this._directionsWidget?.updateStops(['', '']).catch(() => undefined)
  }

  /** Takes the way off the map, too. */
  close(): void {
    this.forget()
    this._directionsWidget?.destroy()
    this._directionsWidget = null
  }

  private forget(): void {
    this.stopLoading()
    this._routeCalculated = false
    this.#stops = []
  }

  private makeDirections(
    Control: typeof Directions,
    { routeService, travelModeService }: RouteServices,
  ): Directions {
    const { map, finder, lengthUnit, routeSymbol } = this.options
    const node = make('div')
    this.domNode.append(node)
    // The control adds the task's name by itself.
    const travelModes = travelModeService?.replace(/\/GetTravelModes\/?$/i, '')
    const sources = finder.searchBox?.search.sources.filter(({ locator }) => locator) ?? []
    const directions = new Control(
      {
        map,
        dragging: false,
        showTrafficOption: false,
        showActivateButton: false,
        directionsLengthUnits: lengthUnit,
        routeSymbol: routeSymbol as SimpleLineSymbol,
        routeTaskUrl: routeService,
        travelModesServiceUrl: travelModes || undefined,
        doNotFetchTravelModesFromOwningSystem: !travelModes,
        ...(sources.length && { searchOptions: { sources: sources.map((source) => ({ ...source })) } }),
      },
      node,
    )
    directions.startup()
    return directions
  }

  private async route(directions: Directions): Promise<void> {
    const stops = this.#stops
    try {
      await directions.updateStops(stops)
    } catch (error) {
      if (stops !== this.#stops || directions.destroyed) return
      console.error(error)
      this._routeCalculated = false
      new Message({ text: this.options.failure })
      return
    }
    // The control tells what fails from here on.
    if (stops === this.#stops) await directions._solveAndZoom().catch(() => undefined)
    // A phone has room for the stops or for the way.
    if (stops === this.#stops && appInfo.isRunInMobile)
      directions.domNode.querySelector('.corvaneResultsContainer')?.scrollIntoView({ block: 'nearest' })
  }
}

/** As a stop it bears this name; without one that of its address. */
function named({ geometry }: Graphic, Name: unknown): Graphic {
  return new Graphic(geometry, null, Name ? { Name } : {})
}
