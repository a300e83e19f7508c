import Point from '../../geometry/Point'
import Graphic from '../../graphic'
import jsapi from '../../nls/jsapi'
import type { ServiceDescription } from '../../tasks/NAServiceDescription'
import type { RouteSolveResult } from '../../tasks/RouteTask'
import worldGeocoder from '../../tasks/worldGeocoder'
import Search, { type SearchOptions, type SearchResult } from '../Search'
import { ignoreErrors } from './DirectionsPanel'
import findStop, { resultToStop, type StopValue } from './findStop'
import JobQueue from './JobQueue'
import RouteGuide from './RouteGuide'
import StopTable from './StopTable'
import {
  addStop,
  countStops,
  type DirectionsStop,
  findAdjacentWaypoints,
  getLabelAt,
  indexOf,
  insertStops,
  isEmpty,
  type ListedStop,
  moveStop,
  padStops,
  removeStop,
  replaceStop,
  type Stops,
  withKey,
} from './stops'

const texts = jsapi.widgets.directions

/** Manages the stops, and all changes to them by the user or by callers. */
export default abstract class StopEditor extends RouteGuide {
  protected jobs = new JobQueue(() => this.updateSpinner())
  #stops: Stops = []
  #table: StopTable
  /** Finds the locations and names of all stops. */
  #search: Search | null = null
  #preparing: Promise<void> | null = null
  /** The last request for each stop, by key, so that late results of earlier ones can be ignored. */
  #lastRequests = new Map<number, object>()

  constructor(node: HTMLElement | string) {
    super(node)
    this.#table = this.own(new StopTable(() => this.#getSearchOptions()))
    this.tableContainer.prepend(this.#table.domNode)
    this.#table.on('type', (stop, text) => this.#applyText(stop, text))
    this.#table.on('select', (stop, result) => this.#applyResult(stop, result))
    this.#table.on('locate', (stop, location) =>
      ignoreErrors(this.#relocateStop(stop, () => this.#locateOrReport(location), true)),
    )
    this.#table.on('remove', (index) => ignoreErrors(this.removeStop(index)))
    this.#table.on('move', (from, to) => ignoreErrors(this._changeStopOrder(from, to)))
    this.#table.on('center', ({ feature }) => feature && void this.map.centerAt(feature.geometry as Point))
  }

  abstract get serviceDescription(): ServiceDescription | null
  abstract _getDirections(): Promise<RouteSolveResult | Error>
  /** Cancels the current request for a route. */
  protected abstract cancelRequest(): void
  protected abstract clearRoute(): void
  protected abstract updateOptions(): void
  protected abstract updateSpinner(): void

  /** Resolves when the search for stops is ready. */
  protected prepare(): Promise<void> {
    this.#preparing ??= this.#prepare()
    return this.#preparing
  }

  /** Creates the search for stops. */
  async #prepare(): Promise<void> {
    const { map } = this
    if (!map.loaded) await new Promise((resolve) => this.own(map.once('load', resolve)))
    this.throwIfDestroyed()
    const search = this.own(new Search({ ...this.#getSearchOptions(), autoSelect: false }))
    const loaded = new Promise((resolve) => search.once('load', resolve))
    search.startup()
    await loaded
    this.throwIfDestroyed()
    this.#search = search
    requestFullAddresses(search)
    this.showSources(search, (index) => {
      for (const searchBox of [search, ...this.geocoders]) searchBox.activeSourceIndex = index
    })
  }

  protected throwIfDestroyed(): void {
    if (this.destroyed) throw new Error('The directions were closed.')
  }

  /** The options of the search boxes, which don't show anything on the map by themselves. */
  #getSearchOptions(): SearchOptions {
    const mapOptions = { autoNavigate: false, enableHighlight: false, enableLabel: false }
    const menuOptions = { enableInfoWindow: false, showInfoWindowOnSelect: false, enableSourcesMenu: false }
    const sourceOptions = this.#search && { activeSourceIndex: this.#search.activeSourceIndex }
    return { ...this.searchOptions, map: this.map, ...mapOptions, ...menuOptions, ...sourceOptions }
  }

  get stops(): Stops {
    return this.#stops
  }

  set stops(stops: readonly DirectionsStop[]) {
    this.#setStops(stops.map((stop) => ('key' in stop ? (stop as ListedStop) : withKey(stop))))
  }

  /** The search boxes, one for each stop. */
  get geocoders(): Search[] {
    return this.#table.searches
  }

  get stopGraphics() {
    return this.drawing.stopGraphics
  }

  get textGraphics() {
    return this.drawing.textGraphics
  }

  get displayedRouteGraphics(): Graphic[] {
    return this.drawing.routeGraphics
  }

  get displayedManeuverPointGraphics(): Graphic[] {
    return this.drawing.maneuverPoints
  }

  get maxStopsReached(): boolean {
    return this.#stops.filter((stop) => !isEmpty(stop)).length >= this.maxStops
  }

  /** All changes to the stops go through here, so that search boxes, markers, and labels always match. */
  #setStops(stops: Stops): void {
    // A search may end after the control was destroyed.
    if (this.destroyed) return
    this.#stops = padStops(stops, this.minStops)
    this.createRouteSymbols()
    this.updateOptions()
    this.reportChanges()
  }

  /** Redraws the markers and labels on the map and in the list. */
  createRouteSymbols(): void {
    this.addRouteSymbols()
    this.setListIcons()
  }

  addRouteSymbols(): void {
    this.drawing.showStops(this.#stops)
  }

  setListIcons(): void {
    const { alphabet, canModifyStops: canChange, returnToStart: returnsToStart } = this
    this.#table.show(this.#stops, { alphabet, canChange, returnsToStart })
  }

  protected override getStopLabel({ key }: ListedStop): string {
    return this._getLetter(indexOf(this.#stops, key))
  }

  _getLetter(stop: number | Graphic): string {
    const index = typeof stop === 'number' ? stop : this.drawing.indexOfStop(stop)
    return index < 0 ? '' : getLabelAt(this.#stops, index, this.alphabet)
  }

  /**
   * Adds a stop, in the first empty row if there is one. Without a value, adds an empty row. Resolves with the stop
   * once the route has been updated.
   */
  async addStop(value?: StopValue, index?: number): Promise<DirectionsStop> {
    if (!value) {
      if (this.#stops.length >= this.maxStops) throw this.#reportError(texts.error.maximumStops)
      this.#setStops(insertStops(this.#stops, index ?? this.#stops.length, { name: '' }))
      return this.#stops[index ?? this.#stops.length - 1]!
    }
    const isWaypoint = value instanceof Graphic && value.attributes['isWaypoint']
    if (isWaypoint && !this.#canInsertWaypoint(index, this.#stops.length))
      throw this.#reportError(texts.error.waypointShouldBeInBetweenStops)
    const stop = await this._enqueue(async () => {
      if (this.maxStopsReached) throw this.#reportError(texts.error.maximumStops)
      const located = await this.#locateOrReport(value)
      this.#setStops(addStop(this.#stops, located, index))
      return located
    })
    if (this.autoSolve && stop.name) await this._getDirections().catch(() => undefined)
    return stop
  }

  /** Adds as many stops as there is room for, in their order. Shows errors after adding the others. */
  async addStops<T extends StopValue>(values: T[], index?: number): Promise<T[]> {
    const failures = await this._enqueue(async () => {
      const room = Math.max(0, this.maxStops - countStops(this.#stops))
      const outcomes = await Promise.allSettled(values.slice(0, room).map((value) => this.#locate(value)))
      let position = index ?? this.#stops.findLastIndex((stop) => !isEmpty(stop)) + 1
      let stops = this.#stops
      for (const outcome of outcomes)
        if (outcome.status === 'fulfilled') stops = addStop(stops, outcome.value, position++)
      this.#setStops(stops)
      return outcomes.flatMap((outcome) => (outcome.status === 'rejected' ? [outcome.reason as Error] : []))
    })
    await this._getDirections().catch(() => undefined)
    for (const { message } of failures) this._resultError(message)
    return values
  }

  /** Replaces all stops. */
  updateStops(values: StopValue[]): Promise<void> {
    this.cancelRequest()
    return this._enqueue(async () => {
      const stops = await Promise.all(
        values.map((value) =>
          // Texts are located when the first route is requested.
          typeof value === 'string' ? { name: value } : this.#locateOrReport(value),
        ),
      )
      this.clearRoute()
      this.#setStops(stops.map((stop) => withKey(stop)))
    })
  }

  /** Replaces a stop. With `isForced`, requests a new route even if the location is the same. */
  async updateStop(
    value: StopValue,
    index: number,
    isForced = false,
  ): Promise<DirectionsStop | RouteSolveResult | Error> {
    const stop = this.#stops[index]
    if (!stop) throw this.#reportError(texts.error.couldNotUpdateStop)
    const isWaypoint = value instanceof Graphic && value.attributes['isWaypoint']
    if (isWaypoint && !this.#canInsertWaypoint(index, this.#stops.length - 1))
      throw this.#reportError(texts.error.waypointShouldBeInBetweenStops)
    return this.#relocateStop(stop, () => this.#locateOrReport(value), isForced)
  }

  /** Removes a stop and the waypoints around it. Without an index, removes the last stop. */
  async removeStop(index?: number, isZooming = false): Promise<void> {
    const isValid = index !== undefined && index >= 0 && index < this.#stops.length
    this.#setStops(removeStop(this.#stops, isValid ? index : this.#stops.length - 1))
    await (isZooming ? this._solveAndZoom() : this._getDirections()).catch(() => undefined)
  }

  /** Moves a stop, or reverses the whole list, and updates the route. */
  async _changeStopOrder(from?: number, to?: number): Promise<void> {
    const stops = this.#stops
    if (from === undefined || to === undefined) this.#setStops(stops.toReversed())
    else if (!stops[from] || !stops[to] || from === to) throw new Error('Invalid From and To values.')
    else this.#setStops(moveStop(stops, from, to))
    await this._solveAndZoom().catch(() => undefined)
  }

  /** Requests the route. If there aren't enough stops for one, focuses the first empty stop. */
  protected override requestRoute(): void {
    this._solveAndZoom().catch(() => {
      const emptyIndex = this.#stops.findIndex(isEmpty)
      this.geocoders[emptyIndex]?.inputNode.focus()
    })
  }

  override _addStopButton(): void {
    this.addStop().then(
      () => this.focusOnNewStop && this.geocoders.at(-1)?.inputNode.focus(),
      () => undefined,
    )
  }

  #applyResult({ key }: ListedStop, result: SearchResult): void {
    this.#lastRequests.set(key, result)
    try {
      this.#setStops(replaceStop(this.#stops, key, resultToStop(result)))
      ignoreErrors(this._getDirections())
    } catch (error) {
      this.#reportError((error as Error).message)
    }
  }

  async #relocateStop(
    { key }: ListedStop,
    locate: () => Promise<DirectionsStop>,
    isForced: boolean,
  ): Promise<DirectionsStop | RouteSolveResult | Error> {
    this.#lastRequests.set(key, locate)
    const stop = await this._enqueue(locate)
    const old = this.#stops[indexOf(this.#stops, key)]
    if (!old || this.#lastRequests.get(key) !== locate) return stop
    this.#setStops(replaceStop(this.#stops, key, stop))
    const hasMoved = !!old.feature && !isSameLocation(old, stop)
    return isForced || (hasMoved && this.autoSolve) ? this._getDirections() : stop
  }

  /** Applies the text immediately, and removes the route, which was for another stop. */
  #applyText(stop: ListedStop, text: string): void {
    if (text === stop.name) return
    this.#lastRequests.delete(stop.key)
    this.cancelRequest()
    this.clearRoute()
    // If the service couldn't be reached, keep that message and its button to try again.
    if (this.serviceDescription) this.clearErrors()
    const stops = replaceStop(this.#stops, stop.key, { name: text })
    const obsolete = text ? [] : findAdjacentWaypoints(stops, indexOf(stops, stop.key))
    this.#setStops(stops.filter((other) => !obsolete.includes(other)))
  }

  #canInsertWaypoint(index: number | undefined, end: number): boolean {
    return !!index && index < end && countStops(this.#stops) > 1
  }

  async #locate(value: StopValue): Promise<DirectionsStop> {
    // Callers may add stops before the map has loaded.
    await this.#preparing
    return findStop(value, { search: this.#search, map: this.map })
  }

  /** Like `#locate`, but also shows the error message. */
  #locateOrReport(value: StopValue): Promise<DirectionsStop> {
    return this.#locate(value).catch((error: Error) => {
      throw this.#reportError(error.message)
    })
  }

  #reportError(message: string): Error {
    if (!this.destroyed) this._resultError(message)
    return new Error(message)
  }

  /** Jobs that change the stops run one after another. */
  _enqueue<T>(job: () => T | PromiseLike<T>): Promise<T> {
    return this.jobs.add(job)
  }

  protected async locateTypedStops(isCurrent: () => boolean): Promise<void> {
    const typedStops = this.#stops.filter((stop) => !stop.feature && stop.name)
    if (!typedStops.length) return
    const outcomes = await Promise.allSettled(typedStops.map(({ name }) => this.#locate(name)))
    if (!isCurrent()) return
    let stops = this.#stops
    for (const [i, outcome] of outcomes.entries())
      if (outcome.status === 'fulfilled') stops = replaceStop(stops, typedStops[i]!.key, outcome.value)
    this.#setStops(stops)
    const failures = outcomes.flatMap((outcome) => (outcome.status === 'rejected' ? [outcome.reason] : []))
    for (const { message } of failures) this._resultError(message)
    if (failures.length) throw failures[0]
  }
}

function isSameLocation({ feature: a }: DirectionsStop, { feature: b }: DirectionsStop): boolean {
  const [from, to] = [a?.geometry, b?.geometry]
  return from instanceof Point && to instanceof Point && from.x === to.x && from.y === to.y
}

/** By default, the world geocoding service returns streets without their towns. */
function requestFullAddresses({ sources }: Search): void {
  const source = sources.find(
    ({ locator, searchTemplate }) => locator && !searchTemplate && worldGeocoder.matchesUrl(locator.url),
  )
  if (source) source.searchTemplate = '${Address}, ${City}, ${Region}'
}
