import type Handle from 'toolkit/Handle'
import { handles } from 'toolkit/Handle'
import { locale } from 'toolkit/i18n'
import Polyline from '../geometry/Polyline'
import Graphic from '../graphic'
import type { MapPointerEvent } from '../map/events'
import { openPopupFor } from '../map/showFeatures'
import takeClicks from '../map/takeClicks'
import jsapi from '../nls/jsapi'
import NAMessage from '../tasks/NAMessage'
import type { ServiceDescription } from '../tasks/NAServiceDescription'
import type RouteParameters from '../tasks/RouteParameters'
import type RouteTask from '../tasks/RouteTask'
import type { RouteSolveResult } from '../tasks/RouteTask'
import Edit from '../toolbars/edit'
import { isSameAddress } from '../urlUtils'
import costText from './directions/costText'
import { quiet } from './directions/DirectionsPanel'
import type { StopValue } from './directions/findStop'
import { type DirectionsOptions, defaults, usualRouteService, usualTrafficLayer } from './directions/options'
import RouteDragging, { waypointAt } from './directions/RouteDragging'
import RouteDrawing from './directions/RouteDrawing'
import RouteService, { sentencesFor } from './directions/RouteService'
import readAnswer from './directions/readAnswer'
import StopEditor from './directions/StopEditor'
import { readable, type SentName } from './directions/sentNames'
import {
  countOf,
  type DirectionsStop,
  inserted,
  isWaypoint,
  type ListedStop,
  type Stops,
  withoutEmpty,
  withoutWaypoints,
} from './directions/stops'

export type { DirectionsOptions, DirectionsStop, StopValue }

const texts = jsapi.widgets.directions
let count = 0

/** Finds a route. The user types, clicks, and drags stops, and sees the route on the map and in words. */
export default class Directions extends StopEditor {
  override readonly declaredClass = 'corvane.controls.Directions'
  readonly id: string
  /** The caller's options, merged with the default ones. */
  readonly defaults: DirectionsOptions
  loaded = false
  _solveInProgress = false
  /** Moves stops and the route on the map. Null if they can't be dragged. */
  editToolbar: Edit | null = null

  onLoad = this.hook('load')
  onDirectionsStart = this.hook('directions-start')
  onDirectionsFinish = this.hook<[result: RouteSolveResult | Error]>('directions-finish', 'result')
  onDirectionsClear = this.hook('directions-clear')
  onActivate = this.hook('activate')
  onDeactivate = this.hook('deactivate')

  protected override drawing: RouteDrawing
  #dragging: RouteDragging | null = null
  #service: RouteService | null = null
  #routeParams: Partial<RouteParameters> = {}
  #connecting: Promise<void> | null = null
  /** Counts requests for a route, as only the response to the last one counts. */
  #turn = 0
  #newest: Promise<RouteSolveResult | Error> = Promise.resolve(new Error())
  /** Whether a route was requested since the last `clearDirections`. */
  #hasRoute = false

  constructor(options: DirectionsOptions, srcNodeRef: HTMLElement | string) {
    const missing = !options?.map ? 'map' : !srcNodeRef ? 'srcNodeRef' : ''
    if (missing)
      throw new Error(`Required "${missing}" parameter is missing. Cannot instantiate Directions Widget.`)
    super(srcNodeRef)
    const given = Object.fromEntries(Object.entries(options).filter(([, value]) => value !== undefined))
    this.defaults = { ...defaults(), ...given } as DirectionsOptions
    this.defaults.routeTaskUrl ||= usualRouteService()
    const { id, stops: _stops, directionsLengthUnits, ...settings } = this.defaults
    this.id = this.domNode.id = id || this.domNode.id || `corvaneDirections_${count++}`
    Object.assign(this, settings)
    if (this.theme) this.domNode.classList.add(...this.theme.split(/\s+/))

    this.drawing = this.own(new RouteDrawing(this, this.id))
    this.directionsLengthUnits = directionsLengthUnits || this.routeParams.directionsLengthUnits || null
    this.stops = []
    this._activate()
  }

  override startup(): void {
    super.startup()
    quiet(this._configure())
  }

  override destroy(): void {
    if (this.destroyed) return
    this.abandon()
    const { map } = this
    if (this.mapClickActive) this.deactivate()
    if (map.activeDirectionsWidget === this) map.activeDirectionsWidget = null
    if (this.trafficLayer) map.removeLayer(this.trafficLayer)
    super.destroy()
  }

  // Setup

  /** Prepares the search for stops and routes. If the route service fails, stops can still be entered. */
  async _configure(): Promise<true> {
    await this.prepare()
    if (this.dragging) this.#dragging ??= this.own(new RouteDragging(this.#draggingHost()))
    const { stops: initial = [] } = this.defaults
    if (initial.some(Boolean)) await this.updateStops(initial)
    await this.#connect()
    if (countOf(this.stops) >= this.minStops && !this.#hasRoute)
      await this._solveAndZoom().catch(() => undefined)
    this.#finishLoading()
    return true
  }

  /** Reads what the route service can do. If that fails, the panel shows the error, with a button to try again. */
  #connect(): Promise<void> {
    this.#connecting ??= this.#readService().finally(() => (this.#connecting = null))
    return this.#connecting
  }

  async #readService(): Promise<void> {
    const { travelModesServiceUrl, doNotFetchTravelModesFromOwningSystem, map } = this
    this.#service ??= new RouteService(this.routeTaskUrl, this.#routeParams, map.spatialReference)
    const service = this.#service
    if (service.description) return
    try {
      await service.connect(travelModesServiceUrl, doNotFetchTravelModesFromOwningSystem)
    } catch (error) {
      this.refuseIfDestroyed()
      console.error(error)
      this.clearErrors()
      this._resultError((error as Error).message)
      this.offerRetry(() => {
        const time = performance.now()
        this.clearErrors()
        this.#connect().then(
          () => {
            this.#finishLoading()
            if (this.defaults.mapClickActive) this.activate(time)
            quiet(this._solveAndZoom())
          },
          () => undefined,
        )
      })
      if (this.mapClickActive) this.deactivate()
      throw error
    }
    this.refuseIfDestroyed()
    const { serviceLimits, trafficSupport, networkDataset } = service.description!
    this.maxStops = serviceLimits?.Route_MaxStops || this.maxStops
    this.showTrafficOption =
      this.defaults.showTrafficOption !== false && /Live|Historical/.test(trafficSupport ?? '')
    const { parameters } = service
    parameters.directionsLanguage = this.directionsLanguage || parameters.directionsLanguage || locale.current
    const usual = service.defaultTravelMode
    if (usual && !parameters.travelMode) service.setTravelMode(usual)
    this.showTravelModes(service.travelModes, service.travelMode, networkDataset!.networkAttributes)
    this.showChoices()
    this.changed()
  }

  #finishLoading(): void {
    if (this.loaded || this.destroyed) return
    this.loaded = true
    this.onLoad()
  }

  /** The parameters of each request besides its stops. Changes apply from the next request on. */
  get routeParams(): Partial<RouteParameters> {
    return this.#service?.parameters ?? this.#routeParams
  }

  set routeParams(fields: Partial<RouteParameters>) {
    Object.assign(this.routeParams, fields)
  }

  get routeTask(): RouteTask | null {
    return this.#service?.task ?? null
  }

  get serviceDescription(): ServiceDescription | null {
    return this.#service?.description ?? null
  }

  // The route

  /**
   * Finds the route through the stops, and shows it. Resolves with the service's response, or with an error that was
   * already shown. Rejects if there are too few stops, or one can't be found. Earlier calls get the last one's result.
   */
  getDirections(): Promise<RouteSolveResult | Error> {
    return this._getDirections()
  }

  _getDirections(): Promise<RouteSolveResult | Error> {
    const solving = this.#solve(++this.#turn)
    this.#newest = solving
    quiet(solving)
    return solving
  }

  override async _solveAndZoom(): Promise<RouteSolveResult | Error> {
    const answer = await this._getDirections()
    if (!(answer instanceof Error)) await this.zoomToFullRoute()
    return answer
  }

  async #solve(turn: number): Promise<RouteSolveResult | Error> {
    const isLast = () => turn === this.#turn
    this.refuseIfDestroyed()
    this.stops = this.#routable()
    if (countOf(this.stops) < this.minStops) {
      await this._clearDirections(true)
      throw new Error(texts.error.notEnoughStops)
    }
    this.onDirectionsStart()
    this.clearErrors()
    this.#setSolving(true)
    try {
      await this.locateTyped(isLast)
    } catch (error) {
      if (!isLast()) return this.#newest
      this.#setSolving(false)
      this.clearRoute()
      this.onDirectionsFinish(error as Error)
      throw error
    }
    if (!isLast()) return this.#newest
    this.#hasRoute = true
    let sent: SentName[] = []
    try {
      if (!this.#service?.description) await this.#connect()
      if (!isLast()) return this.#newest
      const service = this.#service!
      const usesTraffic = this.traffic && service.knowsTraffic
      this.#showTraffic(usesTraffic)
      const { optimalRoute: findsBestOrder, returnToStart: returnsToStart } = this
      const told = (service.parameters.directionsLengthUnits = this.shownUnit)
      const how = { returnsToStart, findsBestOrder, usesTraffic }
      const request = service.solve(this.stops, how)
      sent = request.sent
      const answer = await request.answer
      if (!isLast()) return this.#newest
      if (!answer.routeResults[0]?.directions) throw new Error('The response has no directions.')
      this.#setSolving(false)
      this.#show(answer, sent, told)
      return answer
    } catch (cause) {
      if (!isLast()) return this.#newest
      this.#setSolving(false)
      return this.#failed(cause as Error, sent)
    }
  }

  #failed(error: Error, sent: SentName[]): Error {
    this.clearRoute()
    this.stops = this.stops.map((stop) => withStatus(stop, 5))
    // If the service can't be reached, the user was already told.
    if (this.#service?.description) {
      console.error(error)
      for (const sentence of sentencesFor(error, sent)) this._resultError(sentence)
    }
    this.onDirectionsFinish(error)
    return error
  }

  /**
   * Leaves out waypoints that make no sense: all if the service may reorder the stops, else those after the last stop,
   * unless the route returns to the start.
   */
  #routable(): Stops {
    const stops = withoutEmpty(this.stops, this.minStops)
    if (this.optimalRoute) return withoutWaypoints(stops)
    const end = this.returnToStart ? stops.length : stops.findLastIndex((stop) => !isWaypoint(stop)) + 1
    return stops.slice(0, end)
  }

  /** Cancels the current request because the stops have changed. Its callers get an `AbortError`. */
  protected override abandon(): void {
    this.#turn++
    if (!this._solveInProgress) return
    const reason = new DOMException('The stops have changed in the meantime.', 'AbortError')
    this.#newest = Promise.resolve(reason)
    this.#setSolving(false)
    this.onDirectionsFinish(reason)
  }

  #setSolving(isSolving: boolean): void {
    this._solveInProgress = isSolving
    this.showBusy()
  }

  protected override showBusy(): void {
    if (!this.destroyed) this._showLoadingSpinner(this._solveInProgress || this.jobs.isBusy)
  }

  #show(answer: RouteSolveResult, sent: SentName[], lengthUnit: string): void {
    const { stops, steps } = readAnswer(answer, this.stops, sent, texts.waypoint)
    this.clearRoute()
    this.stops = stops
    this.showGuide(answer, steps, lengthUnit)
    for (const { type, description } of answer.messages ?? [])
      if (type === NAMessage.TYPE_WARNING || type === NAMessage.TYPE_ERROR)
        this._resultError(readable(description ?? '', sent).text)
    this.onDirectionsFinish(answer)
  }

  /** Removes the route and keeps the stops. If there is no route, restores the initial stops. */
  clearDirections(): Promise<void> {
    return this._clearDirections()
  }

  async _clearDirections(isInternal = false): Promise<void> {
    this.abandon()
    const hadRoute = this.#hasRoute
    this.#hasRoute = false
    this.clearRoute()
    this.#showTraffic(false)
    if (hadRoute) this.onDirectionsClear()
    else if (!isInternal) await this.#reset()
  }

  async #reset(): Promise<void> {
    this.clearErrors()
    await this.updateStops(this.defaults.stops ?? [])
  }

  protected override clearRoute(): void {
    this.#dragging?.hide()
    this.clearGuide()
  }

  #showTraffic(isShown: boolean): void {
    const { map, routeTaskUrl } = this
    if (isShown && isSameAddress(routeTaskUrl, usualRouteService())) this.trafficLayer ??= usualTrafficLayer()
    const { trafficLayer } = this
    if (!trafficLayer) return
    trafficLayer.title ??= texts.traffic
    if (isShown) map.addLayer(trafficLayer)
    else map.removeLayer(trafficLayer)
  }

  // Options

  protected override optionChanged(): void {
    this.createRouteSymbols()
    if (this.autoSolve) quiet(this._solveAndZoom())
  }

  protected override travelModeChosen(name: string): void {
    quiet(this._setTravelMode(name))
  }

  async _setTravelMode(name: string): Promise<string> {
    const service = this.#service
    const mode = service?.travelModes.find((each) => each.name === name)
    if (!service || !mode) throw name
    this.chooseTravelMode(name)
    const isNew = service.setTravelMode(mode)
    this.showChoices()
    if (isNew) await this._solveAndZoom().catch(() => undefined)
    return name
  }

  protected override showChoices(): void {
    this.showOptions({
      entries: this.stops.length,
      count: countOf(this.stops),
      canUseTraffic: !!this.#service?.knowsTraffic,
    })
  }

  // Clicks on the map

  /**
   * From now on, clicks on the map add stops here, and in no other `Directions` of the map. Tools that were activated
   * after `time` take precedence.
   */
  activate(time?: number): void {
    this.mapClickActive = true
    this._activate(time)
  }

  deactivate(): void {
    this.mapClickActive = false
    this._activate()
  }

  #clicks: Handle | null = null

  _activate(time?: number): void {
    const { map, mapClickActive } = this
    this.#clicks?.remove()
    this.#clicks = null
    this.#showClicks(false)
    if (mapClickActive) {
      const other = map.activeDirectionsWidget
      if (other && other !== this) other.deactivate()
      map.activeDirectionsWidget = this
      const begin = () => {
        this.#showClicks(true)
        return handles(
          map.on('click', (event) => this.#clicked(event)),
          { remove: () => this.#showClicks(false) },
        )
      }
      this.#clicks = takeClicks(map, begin, { time, node: this.domNode })
    }
    if (mapClickActive) this.onActivate()
    else this.onDeactivate()
    this.emit('map-click-active', { mapClickActive })
  }

  #showClicks(areMine: boolean): void {
    this.drawing.setTouchable(areMine)
    if (!areMine) this.#dragging?.hide()
    this.showActive(areMine)
  }

  #clicked(event: MapPointerEvent): void {
    if (!this.canModifyStops || this._solveInProgress || this.#dragging?.isAt(event)) return
    this.map.infoWindow.hide()
    quiet(this.addStop(new Graphic(event.mapPoint)))
  }

  #draggingHost(): ConstructorParameters<typeof RouteDragging>[0] {
    const control = this
    return {
      map: this.map,
      drawing: this.drawing,
      theme: this.theme,
      editToolbar: (this.editToolbar ??= new Edit(this.map)),
      get stops() {
        return control.stops
      },
      get canDragStops() {
        return control.canModifyStops
      },
      get canDragRoute() {
        return control.canModifyWaypoints && !!control.directions && !control.maxStopsReached
      },
      get returnsToStart() {
        return control.returnToStart
      },
      get isBusy() {
        return control._solveInProgress || control.jobs.isBusy
      },
      startDrag: () => {
        for (const search of control.geocoders) search.blur()
        control.map.infoWindow.hide()
      },
      solvePart: (stops) => control.#solvePart(stops),
      describe: ({ step }) => control.tooltipOf(step),
      dropStop: (index, place) => {
        const stop = isWaypoint(control.stops[index]) ? waypointAt(place) : new Graphic(place)
        return control.updateStop(stop, index, true)
      },
      dropWaypoint: (index, place) => {
        control.optimalRoute = false
        control.stops = inserted(control.stops, index, waypointAt(place))
        return control._getDirections()
      },
      pressStop: (index) => {
        if (!isWaypoint(control.stops[index])) void openPopupFor(control.map, [control.stopGraphics[index]!])
        else if (control.canModifyWaypoints) quiet(control.removeStop(index))
      },
    }
  }

  async #solvePart(stops: Stops): Promise<{ line: Polyline | null; text: string }> {
    const service = this.#service
    const found = stops.every(({ feature }) => feature) ? stops : stops.filter(({ feature }) => feature)
    if (!service?.description || found.length < 2) return { line: null, text: '' }
    const route = await service.solveLine(found).catch((error) => {
      throw new Error(sentencesFor(error)[0])
    })
    if (!(route?.geometry instanceof Polyline)) return { line: null, text: '' }
    const { travelMode } = service.parameters
    const network = service.description.networkDataset?.networkAttributes ?? []
    const text = costText(route.attributes, network, { travelMode, unit: this.shownUnit })
    return { line: route.geometry, text }
  }
}

function withStatus(stop: ListedStop, Status: number): ListedStop {
  const { feature } = stop
  if (!feature) return stop
  return { ...stop, feature: new Graphic(feature.geometry, null, { ...feature.attributes, Status }) }
}
