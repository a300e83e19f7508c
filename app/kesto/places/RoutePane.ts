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
import './css/routePane.css'

/** If there is no route service, the portal's is used. */
export interface RoutePaneOptions extends RouteServices {
  map: CorvaneMap
  /** Finds the place where the route starts. The directions use the same geocoders to find stops. */
  finder: PlaceFinder
  portalUrl?: string
  /** The unit's name in services. */
  lengthUnit?: string
  routeSymbol: MapSymbol | null
  /** The message if directions can't be requested. */
  failureMessage: string
}

/** Shows directions from a place to what was found there. They are requested only when the user wants to see them. */
export default class RoutePane extends Control {
  _directionsWidget: Directions | null = null
  _routeCalculated = false
  /** The current stops. Directions between others are ignored. */
  #stops: Graphic[] = []

  constructor(private options: RoutePaneOptions) {
    super({ baseClass: 'kesto-route-pane' })
    this.own({ remove: () => this.close() })
  }

  /** Shows directions between two places. Further calls are ignored until `clear` is called. */
  show(start: Graphic, target: Graphic, name?: unknown): void {
    if (this._routeCalculated) return
    this._routeCalculated = true
    // The address would cover the route.
    this.options.finder.hideAddress()
    this.#stops = [createStop(start, start.attributes['Match_addr']), createStop(target, name)]
    void this.load(
      () =>
        Promise.all([
          import('corvane/controls/Directions'),
          findRouteServices(this.options, this.options.portalUrl),
        ]),
      ([{ default: DirectionsControl }, services]) =>
        void this.route((this._directionsWidget ??= this.makeDirections(DirectionsControl, services))),
    )
  }

  /** Removes the stops. The control keeps its settings for the next route. */
  clear(): void {
    this.reset()
    this._directionsWidget?.updateStops(['', '']).catch(() => undefined)
  }

  /** Also removes the route from the map. */
  close(): void {
    this.reset()
    this._directionsWidget?.destroy()
    this._directionsWidget = null
  }

  private reset(): void {
    this.stopLoading()
    this._routeCalculated = false
    this.#stops = []
  }

  private makeDirections(
    DirectionsControl: typeof Directions,
    { routeService, travelModeService }: RouteServices,
  ): Directions {
    const { map, finder, lengthUnit, routeSymbol } = this.options
    const node = make('div')
    this.domNode.append(node)
    // The directions control appends the task's name to the URL itself.
    const travelModes = travelModeService?.replace(/\/GetTravelModes\/?$/i, '')
    const sources = finder.searchBox?.search.sources.filter(({ locator }) => locator) ?? []
    const directions = new DirectionsControl(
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
      new Message({ text: this.options.failureMessage })
      return
    }
    // From here on, the control shows errors itself.
    if (stops === this.#stops) await directions._solveAndZoom().catch(() => undefined)
    // Phones have room for either the stops or the directions.
    if (stops === this.#stops && appInfo.isRunInMobile)
      directions.domNode.querySelector('.corvaneResultsContainer')?.scrollIntoView({ block: 'nearest' })
  }
}

/** Creates a stop with this name. Without one, the control shows its address. */
function createStop({ geometry }: Graphic, Name: unknown): Graphic {
  return new Graphic(geometry, null, Name ? { Name } : {})
}
