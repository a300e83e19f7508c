import type { SearchSource } from 'corvane/controls/Search'
import { getRecordName } from 'corvane/controls/search/resultNames'
import type Point from 'corvane/geometry/Point'
import { load as loadReference, project } from 'corvane/geometry/projection'
import Graphic from 'corvane/graphic'
import type FeatureLayer from 'corvane/layers/FeatureLayer'
import type CorvaneMap from 'corvane/map'
import type { MapPointerEvent } from 'corvane/map'
import takeClicks, { areClicksTaken, type Clicks } from 'corvane/map/takeClicks'
import PopupBase from 'corvane/PopupBase'
import Locator from 'corvane/tasks/locator'
import worldGeocoder from 'corvane/tasks/worldGeocoder'
import Tooltip from 'corvane/toolbars/draw/Tooltip'
import Control from 'toolkit/Control'
import type Handle from 'toolkit/Handle'
import { handles } from 'toolkit/Handle'
import make from 'toolkit/make'
import withTimeout from 'toolkit/withTimeout'
import portalUtils from '../portalUtils'
import PlaceSearch, { type Geocoder } from './PlaceSearch'
import './css/placeFinder.css'

export interface PlaceFinderOptions {
  map: CorvaneMap
  /** The portal whose geocoders are used. Without one, users can only click the map. */
  portalUrl?: string
  /** If set, the world geocoder searches in the map's current extent. */
  searchExtent?: unknown
  /** The instructions above the search box. */
  header: string
  /** The text next to the pointer on the map. */
  tooltip?: string
  /** The heading above the address of a clicked location. */
  addressTitle: string
}

interface Events {
  /** A place was found in a source, or clicked. The previous one has already been cleared. */
  place: [place: Graphic, source?: SearchSource | null]
  clear: []
}

/** How long to wait for the portal's list of geocoders, in milliseconds. */
const timeout = 5000
/** How far from a clicked location its address may be, in meters. */
const addressDistance = 100
const wgs84 = { wkid: 4326 }

const template = `
<div>
  <h3>\${header}</h3>
  <div data-attach-point="search"></div>
  <div class="toolkit-only-said" role="status" data-attach-point="found"></div>
</div>`

/** Lets the user search for a place, or click it on the map, which then shows its address. */
export default class PlaceFinder extends Control<Events> {
  searchBox: PlaceSearch | null = null
  place: Graphic | null = null
  /** Cancels the requests for a place. */
  #requestController = new AbortController()
  /** The map's clicks, while this control receives them. */
  #clicks: Clicks | null = null
  #isAddressShown = false
  /** Another point that the address shouldn't cover. */
  #pointToAvoid: Point | null = null
  /** The URL of the geocoder that finds the address of a location. */
  #geocoderUrl: Promise<string>

  constructor(
    private options: PlaceFinderOptions,
    node?: HTMLElement | null,
  ) {
    super({ template, texts: { header: options.header }, baseClass: 'kesto-place-finder' }, node)
    this.own({ remove: () => this.deactivate() })
    this.#geocoderUrl = this.#createSearch()
  }

  /** Receives the map's clicks from now on. Tools that were activated after `time` take precedence. */
  activate(time?: number): void {
    const { map } = this.options
    if (this.#clicks) {
      this.#clicks.reclaim()
      return
    }
    const handleClick = ({ mapPoint }: MapPointerEvent) => {
      this.searchBox?.clear()
      this.#setPlace(new Graphic(mapPoint))
      void this.#showAddress(mapPoint)
    }
    const subscribe = () =>
      handles(map.on('click', handleClick), this.#showTooltip(), { remove: () => this.#hideForOtherTool() })
    this.#clicks = takeClicks(map, subscribe, { time, node: this.domNode })
    this.searchBox?.searchFromUrl()
  }

  /** Stops receiving the map's clicks, but keeps the place. */
  deactivate(): void {
    // Stop a search in progress, because other tools may be using the map when it finishes.
    if (!this.place && !this.destroyed) this.searchBox?.stop()
    this.#cancelRequests()
    this.hideAddress()
    this.#clicks?.remove()
    this.#clicks = null
  }

  /** The earlier name of `activate`, which widgets from outside may still use. */
  take(time?: number): void {
    this.activate(time)
  }

  /** The earlier name of `deactivate`, which widgets from outside may still use. */
  release(): void {
    this.deactivate()
  }

  clear(): void {
    this.#cancelRequests()
    this.place = this.#pointToAvoid = null
    this.attached('found').textContent = ''
    if (this.#isAddressShown) this.hideAddress()
    this.emit('clear')
  }

  /** Announces the feature that contains the place to screen readers, because the keyboard focus is elsewhere. */
  announce({ attributes }: Graphic, layer: FeatureLayer): void {
    this.attached('found').textContent = getRecordName(attributes, { featureLayer: layer }, false)
  }

  /** Moves the address to the side of its location where it doesn't cover another point. */
  avoidPoint(other: Point): void {
    this.#pointToAvoid = other
    if (this.#isAddressShown) this.#positionAddress(this.place!.geometry as Point)
  }

  #positionAddress(point: Point): void {
    const { map } = this.options
    const anchor = map.getInfoWindowAnchor(map.toScreen(point))
    const side = this.#pointToAvoid && (this.#pointToAvoid.y > point.y ? 'lower' : 'upper')
    map.infoWindow.show(point, side ? anchor.replace(/^(upper|lower)/, side) : anchor)
  }

  hideAddress(): void {
    // While this control receives the map's clicks, an open info window is its own.
    if (this.#clicks?.isActive) this.options.map.infoWindow.hide()
    this.#isAddressShown = false
  }

  /** Hides the address if another tool receives clicks, because it would cover what that tool draws. */
  #hideForOtherTool(): void {
    const { map } = this.options
    if (!areClicksTaken(map)) return
    map.infoWindow.hide()
    this.#isAddressShown = false
  }

  #cancelRequests(): void {
    this.#requestController.abort()
    this.#requestController = new AbortController()
  }

  #setPlace(place: Graphic | null | undefined, source?: SearchSource | null): void {
    this.clear()
    if (!place?.geometry) return
    this.place = place
    this.emit('place', place, source)
  }

  async #createSearch(): Promise<string> {
    const { map, searchExtent, portalUrl = '' } = this.options
    if (!portalUrl.trim()) return worldGeocoder.url
    const geocoders = await withTimeout(timeout, portalUtils.getPortalSelfInfo(portalUrl.trim())).then(
      ({ helperServices }) => (helperServices?.['geocode'] ?? []) as unknown as Geocoder[],
      (error) => {
        console.warn('The list of geocoders could not be loaded from the portal.', error)
        return []
      },
    )
    const url = geocoders[0]?.url ?? worldGeocoder.url
    if (this.destroyed) return url
    const search = new PlaceSearch({
      domNode: this.attached('search'),
      map,
      geocoders,
      searchExtent,
      // The search box shows the place's name, and a pop-up would cover what is nearby.
      searchOptions: { enableHighlight: false, showInfoWindowOnSelect: false },
    })
    this.searchBox = this.own(search)
    search.on('select-result', ({ result, source }) => this.#clicks && this.#setPlace(result.feature, source))
    // While the control isn't in use, a result would be ignored. `activate` searches later.
    search.on('search-loaded', () => this.#clicks && search.searchFromUrl())
    search.on('clear-search', () => this.clear())
    search.on('search-results', () => this.clear())
    search.startup()
    return url
  }

  #showTooltip(): Handle {
    const { map, tooltip: text } = this.options
    if (!text || !matchMedia('(hover: hover)').matches) return handles()
    const tooltip = new Tooltip(map, 16)
    tooltip.setText(text)
    // The tooltip would cover the address.
    return handles(
      map.on('click', () => tooltip.hide()),
      { remove: () => tooltip.destroy() },
    )
  }

  async #showAddress(point: Point): Promise<void> {
    const { map, addressTitle } = this.options
    const { signal } = this.#requestController
    map.infoWindow.hide()
    try {
      await loadReference(point.spatialReference, wgs84)
      const location = project(point, wgs84)
      const locator = new Locator(await this.#geocoderUrl)
      const { address } = await locator.locationToAddress(location, addressDistance)
      const matchedAddress = (address as Record<string, unknown> | null)?.['Match_addr']
      // Another tool may be using the info window by now.
      if (signal.aborted || !matchedAddress || !this.#clicks?.isActive) return
      const { infoWindow } = map
      if (infoWindow instanceof PopupBase) infoWindow.clearFeatures()
      const makeText = () => make('span', '', { textContent: String(matchedAddress), dir: 'auto' })
      // On phones, the content is only visible after a tap, so show the address in the title.
      infoWindow.setTitle(appInfo.isRunInMobile ? makeText() : document.createTextNode(addressTitle))
      infoWindow.setContent(makeText())
      this.#positionAddress(point)
      this.#isAddressShown = true
    } catch (error) {
      // Everything else works without the address.
      if (!signal.aborted) console.warn('The address of the location could not be found.', error)
    }
  }
}
