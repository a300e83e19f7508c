import Point from '../../geometry/Point'
import Graphic from '../../graphic'
import jsapi from '../../nls/jsapi'
import type { ServiceDescription } from '../../tasks/NAServiceDescription'
import type { RouteSolveResult } from '../../tasks/RouteTask'
import worldGeocoder from '../../tasks/worldGeocoder'
import Search, { type SearchOptions, type SearchResult } from '../Search'
import { quiet } from './DirectionsPanel'
import findStop, { type StopValue, stopOfResult } from './findStop'
import JobQueue from './JobQueue'
import RouteGuide from './RouteGuide'
import StopTable from './StopTable'
import {
  added,
  changed,
  countOf,
  type DirectionsStop,
  indexOf,
  inserted,
  isEmpty,
  type ListedStop,
  labelAt,
  listed,
  moved,
  refilled,
  removed,
  type Stops,
  waypointsBeside,
} from './stops'

const texts = jsapi.widgets.directions

/** Holds the stops, and does all that changes them: what people type, click and move, and what callers bring. */
export default abstract class StopEditor extends RouteGuide {
  protected jobs = new JobQueue(() => this.showBusy())
  #stops: Stops = []
  #table: StopTable
  /** Finds and names places for all stops. */
  #search: Search | null = null
  #preparing: Promise<void> | null = null
  /** By stop, who wanted something of it last: what an earlier one finds comes too late. */
  #wishes = new Map<number, object>()

  constructor(node: HTMLElement | string) {
    super(node)
    this.#table = this.own(new StopTable(() => this.#inputOptions()))
    this.tableContainer.prepend(this.#table.domNode)
    this.#table.on('type', (stop, text) => this.#typed(stop, text))
    this.#table.on('choose', (stop, result) => this.#chosen(stop, result))
    this.#table.on('locate', (stop, place) => quiet(this.#update(stop, () => this.#find(place), true)))
    this.#table.on('remove', (index) => quiet(this.removeStop(index)))
    this.#table.on('move', (from, to) => quiet(this._changeStopOrder(from, to)))
    this.#table.on('center', ({ feature }) => feature && void this.map.centerAt(feature.geometry as Point))
  }

  abstract get serviceDescription(): ServiceDescription | null
  abstract _getDirections(): Promise<RouteSolveResult | Error>
  /** Nobody waits for the route any more that was asked for. */
  protected abstract abandon(): void
  protected abstract clearRoute(): void
  protected abstract showChoices(): void
  protected abstract showBusy(): void

  /** Resolves once stops can be found and named. */
  protected prepare(): Promise<void> {
    this.#preparing ??= this.#prepare()
    return this.#preparing
  }

  /** What finds and names stops. */
  async #prepare(): Promise<void> {
    const { map } = this
    if (!map.loaded) await new Promise((resolve) => this.own(map.once('load', resolve)))
    this.refuseIfDestroyed()
    const search = this.own(new Search({ ...this.#inputOptions(), autoSelect: false }))
    const loaded = new Promise((resolve) => search.once('load', resolve))
    search.startup()
    await loaded
    this.refuseIfDestroyed()
    this.#search = search
    nameWholeAddresses(search)
    this.showSources(search, (index) => {
      for (const each of [search, ...this.geocoders]) each.activeSourceIndex = index
    })
  }

  protected refuseIfDestroyed(): void {
    if (this.destroyed) throw new Error('The directions were closed.')
  }

  /** Settings of the boxes to type in, which themselves show nothing on the map. */
  #inputOptions(): SearchOptions {
    const silent = { autoNavigate: false, enableHighlight: false, enableLabel: false }
    const plain = { enableInfoWindow: false, showInfoWindowOnSelect: false, enableSourcesMenu: false }
    const active = this.#search && { activeSourceIndex: this.#search.activeSourceIndex }
    return { ...this.searchOptions, map: this.map, ...silent, ...plain, ...active }
  }

  get stops(): Stops {
    return this.#stops
  }

  set stops(stops: readonly DirectionsStop[]) {
    this.#setStops(stops.map((stop) => ('key' in stop ? (stop as ListedStop) : listed(stop))))
  }

  /** One box for each stop. */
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

  /** The only place where the stops change: boxes, lines, markers and labels follow. */
  #setStops(stops: Stops): void {
    // A place that was still being looked for.
    if (this.destroyed) return
    this.#stops = refilled(stops, this.minStops)
    this.createRouteSymbols()
    this.showChoices()
    this.changed()
  }

  /** Draws markers and labels anew, on the map and in the list. */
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

  protected override letterOf({ key }: ListedStop): string {
    return this._getLetter(indexOf(this.#stops, key))
  }

  _getLetter(stop: number | Graphic): string {
    const index = typeof stop === 'number' ? stop : this.drawing.indexOfStop(stop)
    return index < 0 ? '' : labelAt(this.#stops, index, this.alphabet)
  }

  /**
   * Adds a stop, or an empty place without a value: where there is an empty one first. Resolves with the stop once the
   * route is there.
   */
  async addStop(value?: StopValue, index?: number): Promise<DirectionsStop> {
    if (!value) {
      if (this.#stops.length >= this.maxStops) throw this.#refuse(texts.error.maximumStops)
      this.#setStops(inserted(this.#stops, index ?? this.#stops.length, { name: '' }))
      return this.#stops[index ?? this.#stops.length - 1]!
    }
    const isOnTheWay = value instanceof Graphic && value.attributes['isWaypoint']
    if (isOnTheWay && !this.#canLeadThrough(index, this.#stops.length))
      throw this.#refuse(texts.error.waypointShouldBeInBetweenStops)
    const stop = await this._enqueue(async () => {
      if (this.maxStopsReached) throw this.#refuse(texts.error.maximumStops)
      const found = await this.#find(value)
      this.#setStops(added(this.#stops, found, index))
      return found
    })
    if (this.autoSolve && stop.name) await this._getDirections().catch(() => undefined)
    return stop
  }

  /** Adds as many as there is room for, in their order; what can't be found is named once the others are there. */
  async addStops<T extends StopValue>(values: T[], index?: number): Promise<T[]> {
    const failures = await this._enqueue(async () => {
      const room = Math.max(0, this.maxStops - countOf(this.#stops))
      const outcomes = await Promise.allSettled(values.slice(0, room).map((value) => this.#look(value)))
      let at = index ?? this.#stops.findLastIndex((stop) => !isEmpty(stop)) + 1
      let stops = this.#stops
      for (const outcome of outcomes)
        if (outcome.status === 'fulfilled') stops = added(stops, outcome.value, at++)
      this.#setStops(stops)
      return outcomes.flatMap((outcome) => (outcome.status === 'rejected' ? [outcome.reason as Error] : []))
    })
    await this._getDirections().catch(() => undefined)
    for (const { message } of failures) this._resultError(message)
    return values
  }

  /** Puts other stops in the place of all that there are. */
  updateStops(values: StopValue[]): Promise<void> {
    this.abandon()
    return this._enqueue(async () => {
      const stops = await Promise.all(
        values.map((value) =>
          // What is only typed is looked for with the first route.
          typeof value === 'string' ? { name: value } : this.#find(value),
        ),
      )
      this.clearRoute()
      this.#setStops(stops.map((stop) => listed(stop)))
    })
  }

  /** Puts something else in the place of a stop; with `isForced` there is a new route even if it lies where it lay. */
  async updateStop(
    value: StopValue,
    index: number,
    isForced = false,
  ): Promise<DirectionsStop | RouteSolveResult | Error> {
    const stop = this.#stops[index]
    if (!stop) throw this.#refuse(texts.error.couldNotUpdateStop)
    const isOnTheWay = value instanceof Graphic && value.attributes['isWaypoint']
    if (isOnTheWay && !this.#canLeadThrough(index, this.#stops.length - 1))
      throw this.#refuse(texts.error.waypointShouldBeInBetweenStops)
    return this.#update(stop, () => this.#find(value), isForced)
  }

  /** Takes a stop out, with the waypoints around it. Without an index the last one goes. */
  async removeStop(index?: number, isZooming = false): Promise<void> {
    const isThere = index !== undefined && index >= 0 && index < this.#stops.length
    this.#setStops(removed(this.#stops, isThere ? index : this.#stops.length - 1))
    await (isZooming ? this._solveAndZoom() : this._getDirections()).catch(() => undefined)
  }

  /** Moves a stop, or turns the whole list round, and finds the way anew. */
  async _changeStopOrder(from?: number, to?: number): Promise<void> {
    const stops = this.#stops
    if (from === undefined || to === undefined) this.#setStops(stops.toReversed())
    else if (!stops[from] || !stops[to] || from === to) throw new Error('Invalid From and To values.')
    else this.#setStops(moved(stops, from, to))
    await this._solveAndZoom().catch(() => undefined)
  }

  /** Who wants a route without enough stops goes on where one is missing. */
  protected override getPressed(): void {
    this._solveAndZoom().catch(() => {
      const missing = this.#stops.findIndex(isEmpty)
      this.geocoders[missing]?.inputNode.focus()
    })
  }

  override _addStopButton(): void {
    this.addStop().then(
      () => this.focusOnNewStop && this.geocoders.at(-1)?.inputNode.focus(),
      () => undefined,
    )
  }

  #chosen({ key }: ListedStop, result: SearchResult): void {
    this.#wishes.set(key, result)
    try {
      this.#setStops(changed(this.#stops, key, stopOfResult(result)))
      quiet(this._getDirections())
    } catch (error) {
      this.#refuse((error as Error).message)
    }
  }

  async #update(
    { key }: ListedStop,
    find: () => Promise<DirectionsStop>,
    isForced: boolean,
  ): Promise<DirectionsStop | RouteSolveResult | Error> {
    this.#wishes.set(key, find)
    const stop = await this._enqueue(find)
    const old = this.#stops[indexOf(this.#stops, key)]
    if (!old || this.#wishes.get(key) !== find) return stop
    this.#setStops(changed(this.#stops, key, stop))
    const hasMoved = !!old.feature && !isSamePlace(old, stop)
    return isForced || (hasMoved && this.autoSolve) ? this._getDirections() : stop
  }

  /** What stands in the box counts at once; the route was another one's. */
  #typed(stop: ListedStop, text: string): void {
    if (text === stop.name) return
    this.#wishes.delete(stop.key)
    this.abandon()
    this.clearRoute()
    // What was said of the service still holds, with its way out.
    if (this.serviceDescription) this.clearErrors()
    const stops = changed(this.#stops, stop.key, { name: text })
    const lost = text ? [] : waypointsBeside(stops, indexOf(stops, stop.key))
    this.#setStops(stops.filter((each) => !lost.includes(each)))
  }

  #canLeadThrough(index: number | undefined, end: number): boolean {
    return !!index && index < end && countOf(this.#stops) > 1
  }

  async #look(value: StopValue): Promise<DirectionsStop> {
    // Callers may bring stops before the map is there.
    await this.#preparing
    return findStop(value, { search: this.#search, map: this.map })
  }

  /** What can't be found is told, too. */
  #find(value: StopValue): Promise<DirectionsStop> {
    return this.#look(value).catch((error: Error) => {
      throw this.#refuse(error.message)
    })
  }

  #refuse(message: string): Error {
    if (!this.destroyed) this._resultError(message)
    return new Error(message)
  }

  /** Jobs that change the stops run one after another. */
  _enqueue<T>(job: () => T | PromiseLike<T>): Promise<T> {
    return this.jobs.add(job)
  }

  protected async locateTyped(isWanted: () => boolean): Promise<void> {
    const typed = this.#stops.filter((stop) => !stop.feature && stop.name)
    if (!typed.length) return
    const outcomes = await Promise.allSettled(typed.map(({ name }) => this.#look(name)))
    if (!isWanted()) return
    let stops = this.#stops
    for (const [i, outcome] of outcomes.entries())
      if (outcome.status === 'fulfilled') stops = changed(stops, typed[i]!.key, outcome.value)
    this.#setStops(stops)
    const failures = outcomes.flatMap((outcome) => (outcome.status === 'rejected' ? [outcome.reason] : []))
    for (const { message } of failures) this._resultError(message)
    if (failures.length) throw failures[0]
  }
}

function isSamePlace({ feature: a }: DirectionsStop, { feature: b }: DirectionsStop): boolean {
  const [from, to] = [a?.geometry, b?.geometry]
  return from instanceof Point && to instanceof Point && from.x === to.x && from.y === to.y
}

/** The world's geocoding service tells streets without their towns, unless it is asked for both. */
function nameWholeAddresses({ sources }: Search): void {
  const source = sources.find(
    ({ locator, searchTemplate }) => locator && !searchTemplate && worldGeocoder.isAt(locator.url),
  )
  if (source) source.searchTemplate = '${Address}, ${City}, ${Region}'
}
