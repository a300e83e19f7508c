import { handles } from 'toolkit/Handle'
import { locale } from 'toolkit/i18n'
import Polyline from '../geometry/Polyline'
import Graphic from '../graphic'
import type { MapPointerEvent } from '../map/events'
import { openPopupFor } from '../map/showFeatures'
import takeClicks, { areClicksTaken, type Clicks } from '../map/takeClicks'
import jsapi from '../nls/jsapi'
import NAMessage from '../tasks/NAMessage'
import type { ServiceDescription } from '../tasks/NAServiceDescription'
import type RouteParameters from '../tasks/RouteParameters'
import type RouteTask from '../tasks/RouteTask'
import type { RouteSolveResult } from '../tasks/RouteTask'
import Edit from '../toolbars/edit'
import { isSameUrl } from '../urlUtils'
import { ignoreErrors } from './directions/DirectionsPanel'
import type { StopValue } from './directions/findStop'
import formatCost from './directions/formatCost'
import {
  createDefaults,
  createTrafficLayer,
  type DirectionsOptions,
  getRouteServiceUrl,
} from './directions/options'
import RouteDragging, { createWaypoint } from './directions/RouteDragging'
import RouteDrawing from './directions/RouteDrawing'
import RouteService, { getErrorMessages } from './directions/RouteService'
import readSolveResult from './directions/readSolveResult'
import StopEditor from './directions/StopEditor'
import { replaceStopNames, type SentStop } from './directions/sentNames'
import {
  countStops,
  type DirectionsStop,
  insertStops,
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
  #requestCount = 0
  #lastRequest: Promise<RouteSolveResult | Error> = Promise.resolve(new Error())
  /** Whether a route was requested since the last `clearDirections`. */
  #hasRoute = false

  constructor(options: DirectionsOptions, srcNodeRef: HTMLElement | string) {
    const missing = !options?.map ? 'map' : !srcNodeRef ? 'srcNodeRef' : ''
    if (missing)
      throw new Error(`Required "${missing}" parameter is missing. Cannot instantiate Directions Widget.`)
    super(srcNodeRef)
    const definedOptions = Object.fromEntries(
      Object.entries(options).filter(([, value]) => value !== undefined),
    )
    this.defaults = { ...createDefaults(), ...definedOptions } as DirectionsOptions
    this.defaults.routeTaskUrl ||= getRouteServiceUrl()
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
    ignoreErrors(this._configure())
  }

  override destroy(): void {
    if (this.destroyed) return
    this.cancelRequest()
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
    if (this.dragging) this.#dragging ??= this.own(new RouteDragging(this.#createDraggingHost()))
    const { stops: initial = [] } = this.defaults
    if (initial.some(Boolean)) await this.updateStops(initial)
    await this.#connect()
    if (countStops(this.stops) >= this.minStops && !this.#hasRoute)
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
      this.throwIfDestroyed()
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
            ignoreErrors(this._solveAndZoom())
          },
          () => undefined,
        )
      })
      if (this.mapClickActive) this.deactivate()
      throw error
    }
    this.throwIfDestroyed()
    const { serviceLimits, trafficSupport, networkDataset } = service.description!
    this.maxStops = serviceLimits?.Route_MaxStops || this.maxStops
    this.showTrafficOption =
      this.defaults.showTrafficOption !== false && /Live|Historical/.test(trafficSupport ?? '')
    const { parameters } = service
    parameters.directionsLanguage = this.directionsLanguage || parameters.directionsLanguage || locale.current
    const defaultMode = service.defaultTravelMode
    if (defaultMode && !parameters.travelMode) service.setTravelMode(defaultMode)
    this.showTravelModes(service.travelModes, service.travelMode, networkDataset!.networkAttributes)
    this.updateOptions()
    this.reportChanges()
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
    const solving = this.#solve(++this.#requestCount)
    this.#lastRequest = solving
    ignoreErrors(solving)
    return solving
  }

  override async _solveAndZoom(): Promise<RouteSolveResult | Error> {
    const result = await this._getDirections()
    if (!(result instanceof Error)) await this.zoomToFullRoute()
    return result
  }

  async #solve(requestId: number): Promise<RouteSolveResult | Error> {
    const isCurrent = () => requestId === this.#requestCount
    this.throwIfDestroyed()
    this.stops = this.#getRoutableStops()
    if (countStops(this.stops) < this.minStops) {
      await this._clearDirections(true)
      throw new Error(texts.error.notEnoughStops)
    }
    this.onDirectionsStart()
    this.clearErrors()
    this.#setSolving(true)
    try {
      await this.locateTypedStops(isCurrent)
    } catch (error) {
      if (!isCurrent()) return this.#lastRequest
      this.#setSolving(false)
      this.clearRoute()
      this.onDirectionsFinish(error as Error)
      throw error
    }
    if (!isCurrent()) return this.#lastRequest
    this.#hasRoute = true
    let sentStops: SentStop[] = []
    try {
      if (!this.#service?.description) await this.#connect()
      if (!isCurrent()) return this.#lastRequest
      const service = this.#service!
      const usesTraffic = this.traffic && service.supportsTraffic
      this.#showTraffic(usesTraffic)
      const { optimalRoute: findsBestOrder, returnToStart: returnsToStart } = this
      const lengthUnit = (service.parameters.directionsLengthUnits = this.displayUnit)
      const options = { returnsToStart, findsBestOrder, usesTraffic }
      const request = service.solve(this.stops, options)
      sentStops = request.sentStops
      const result = await request.result
      if (!isCurrent()) return this.#lastRequest
      if (!result.routeResults[0]?.directions) throw new Error('The response has no directions.')
      this.#setSolving(false)
      this.#showResult(result, sentStops, lengthUnit)
      return result
    } catch (cause) {
      if (!isCurrent()) return this.#lastRequest
      this.#setSolving(false)
      return this.#handleError(cause as Error, sentStops)
    }
  }

  #handleError(error: Error, sentStops: SentStop[]): Error {
    this.clearRoute()
    this.stops = this.stops.map((stop) => withStatus(stop, 5))
    // If the service can't be reached, the user was already told.
    if (this.#service?.description) {
      console.error(error)
      for (const sentence of getErrorMessages(error, sentStops)) this._resultError(sentence)
    }
    this.onDirectionsFinish(error)
    return error
  }

  /**
   * Leaves out waypoints that make no sense: all if the service may reorder the stops, else those after the last stop,
   * unless the route returns to the start.
   */
  #getRoutableStops(): Stops {
    const stops = withoutEmpty(this.stops, this.minStops)
    if (this.optimalRoute) return withoutWaypoints(stops)
    const end = this.returnToStart ? stops.length : stops.findLastIndex((stop) => !isWaypoint(stop)) + 1
    return stops.slice(0, end)
  }

  /** Cancels the current request because the stops have changed. Its callers get an `AbortError`. */
  protected override cancelRequest(): void {
    this.#requestCount++
    if (!this._solveInProgress) return
    const reason = new DOMException('The stops have changed in the meantime.', 'AbortError')
    this.#lastRequest = Promise.resolve(reason)
    this.#setSolving(false)
    this.onDirectionsFinish(reason)
  }

  #setSolving(isSolving: boolean): void {
    this._solveInProgress = isSolving
    this.updateSpinner()
  }

  protected override updateSpinner(): void {
    if (!this.destroyed) this._showLoadingSpinner(this._solveInProgress || this.jobs.isBusy)
  }

  #showResult(result: RouteSolveResult, sentStops: SentStop[], lengthUnit: string): void {
    const { stops, steps } = readSolveResult(result, this.stops, sentStops, texts.waypoint)
    this.clearRoute()
    this.stops = stops
    this.showGuide(result, steps, lengthUnit)
    for (const { type, description } of result.messages ?? [])
      if (type === NAMessage.TYPE_WARNING || type === NAMessage.TYPE_ERROR)
        this._resultError(replaceStopNames(description ?? '', sentStops).text)
    this.onDirectionsFinish(result)
  }

  /** Removes the route and keeps the stops. If there is no route, restores the initial stops. */
  clearDirections(): Promise<void> {
    return this._clearDirections()
  }

  async _clearDirections(isInternal = false): Promise<void> {
    this.cancelRequest()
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
    if (isShown && isSameUrl(routeTaskUrl, getRouteServiceUrl())) this.trafficLayer ??= createTrafficLayer()
    const { trafficLayer } = this
    if (!trafficLayer) return
    trafficLayer.title ??= texts.traffic
    if (isShown) map.addLayer(trafficLayer)
    else map.removeLayer(trafficLayer)
  }

  // Options

  protected override handleOptionChange(): void {
    this.createRouteSymbols()
    if (this.autoSolve) ignoreErrors(this._solveAndZoom())
  }

  protected override selectTravelMode(name: string): void {
    ignoreErrors(this._setTravelMode(name))
  }

  async _setTravelMode(name: string): Promise<string> {
    const service = this.#service
    const mode = service?.travelModes.find((candidate) => candidate.name === name)
    if (!service || !mode) throw name
    this.setSelectedTravelMode(name)
    const isNew = service.setTravelMode(mode)
    this.updateOptions()
    if (isNew) await this._solveAndZoom().catch(() => undefined)
    return name
  }

  protected override updateOptions(): void {
    this.showOptions({
      rowCount: this.stops.length,
      stopCount: countStops(this.stops),
      canUseTraffic: !!this.#service?.supportsTraffic,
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

  #clickHandle: Clicks | null = null

  _activate(time?: number): void {
    const { map, mapClickActive } = this
    this.#clickHandle?.remove()
    this.#clickHandle = null
    this.#setListening(false)
    if (mapClickActive) {
      const other = map.activeDirectionsWidget
      if (other && other !== this) other.deactivate()
      map.activeDirectionsWidget = this
      const startListening = () => {
        this.#setListening(true)
        return handles(
          map.on('click', (event) => this.#handleClick(event)),
          { remove: () => this.#setListening(false) },
        )
      }
      this.#clickHandle = takeClicks(map, startListening, { time, node: this.domNode })
    }
    if (mapClickActive) this.onActivate()
    else this.onDeactivate()
    this.emit('map-click-active', { mapClickActive })
  }

  #setListening(isListening: boolean): void {
    this.drawing.setDraggable(isListening)
    if (!isListening) this.#dragging?.hide()
    this.showActive(isListening)
  }

  #handleClick(event: MapPointerEvent): void {
    if (!this.canModifyStops || this._solveInProgress || this.#dragging?.isOnRoute(event)) return
    this.map.infoWindow.hide()
    ignoreErrors(this.addStop(new Graphic(event.mapPoint)))
  }

  #createDraggingHost(): ConstructorParameters<typeof RouteDragging>[0] {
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
      get isSuspended() {
        return areClicksTaken(control.map) && !control.#clickHandle?.isActive
      },
      startDrag: () => {
        for (const search of control.geocoders) search.blur()
        control.map.infoWindow.hide()
      },
      solvePartialRoute: (stops) => control.#solvePartialRoute(stops),
      describe: ({ step }) => control.createTooltip(step),
      dropStop: (index, point) => {
        const stop = isWaypoint(control.stops[index]) ? createWaypoint(point) : new Graphic(point)
        return control.updateStop(stop, index, true)
      },
      dropWaypoint: (index, point) => {
        control.optimalRoute = false
        control.stops = insertStops(control.stops, index, createWaypoint(point))
        return control._getDirections()
      },
      clickStop: (index) => {
        if (!isWaypoint(control.stops[index])) void openPopupFor(control.map, [control.stopGraphics[index]!])
        else if (control.canModifyWaypoints) ignoreErrors(control.removeStop(index))
      },
    }
  }

  async #solvePartialRoute(stops: Stops): Promise<{ line: Polyline | null; text: string }> {
    const service = this.#service
    const located = stops.every(({ feature }) => feature) ? stops : stops.filter(({ feature }) => feature)
    if (!service?.description || located.length < 2) return { line: null, text: '' }
    const route = await service.solveLine(located).catch((error) => {
      throw new Error(getErrorMessages(error)[0])
    })
    if (!(route?.geometry instanceof Polyline)) return { line: null, text: '' }
    const { travelMode } = service.parameters
    const network = service.description.networkDataset?.networkAttributes ?? []
    const text = formatCost(route.attributes, network, { travelMode, unit: this.displayUnit })
    return { line: route.geometry, text }
  }
}

function withStatus(stop: ListedStop, Status: number): ListedStop {
  const { feature } = stop
  if (!feature) return stop
  return { ...stop, feature: new Graphic(feature.geometry, null, { ...feature.attributes, Status }) }
}
