import type { SearchSource } from 'corvane/controls/Search'
import { nameOfRecord } from 'corvane/controls/search/nameOf'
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
  /** Whose geocoders are used; without it places are only clicked. */
  portalUrl?: string
  /** The world's geocoder looks in the extent that the map has now. */
  searchExtent?: unknown
  /** Says above the box what can be done. */
  header: string
  /** Beside the pointer over the map. */
  tooltip?: string
  /** Over the address of a clicked place. */
  addressTitle: string
}

interface Events {
  /** A place was searched, in a source, or clicked; what was there before has been cleared. */
  place: [place: Graphic, source?: SearchSource | null]
  clear: []
}

/** Milliseconds that the portal has to name its geocoders. */
const patience = 5000
/** Metres around a clicked place in which its address is looked for. */
const addressDistance = 100
const degrees = { wkid: 4326 }

const template = `
<div>
  <h3>\${header}</h3>
  <div data-attach-point="search"></div>
  <div class="toolkit-only-said" role="status" data-attach-point="found"></div>
</div>`

/** A place is searched in a box or clicked on the map, which then tells its address. */
export default class PlaceFinder extends Control<Events> {
  searchBox: PlaceSearch | null = null
  place: Graphic | null = null
  /** Ends what is asked for a place. */
  #asking = new AbortController()
  /** What is taken of the map meanwhile. */
  #taken: Clicks | null = null
  #showsAddress = false
  /** What else is to be seen there. */
  #other: Point | null = null
  /** What knows the address of a place. */
  #geocoder: Promise<string>

  constructor(
    private options: PlaceFinderOptions,
    node?: HTMLElement | null,
  ) {
    super({ template, texts: { header: options.header }, baseClass: 'kesto-place-finder' }, node)
    this.own({ remove: () => this.release() })
    this.#geocoder = this.#createSearch()
  }

  /** From now on clicks on the map are places; tools that were taken since the time go first. */
  take(time?: number): void {
    const { map } = this.options
    if (this.#taken) {
      this.#taken.takeAgain()
      return
    }
    const choose = ({ mapPoint }: MapPointerEvent) => {
      this.searchBox?.clear()
      this.#choose(new Graphic(mapPoint))
      void this.#showAddress(mapPoint)
    }
    const begin = () =>
      handles(map.on('click', choose), this.#followPointer(), { remove: () => this.#makeRoom() })
    this.#taken = takeClicks(map, begin, { time, node: this.domNode })
    this.searchBox?.find()
  }

  /** Leaves the map to others; the place stays. */
  release(): void {
    // A search that is still under way would end on a map that belongs to others.
    if (!this.place && !this.destroyed) this.searchBox?.stop()
    this.#askAnew()
    this.hideAddress()
    this.#taken?.remove()
    this.#taken = null
  }

  clear(): void {
    this.#askAnew()
    this.place = this.#other = null
    this.attached('found').textContent = ''
    if (this.#showsAddress) this.hideAddress()
    this.emit('clear')
  }

  /** Says what the place lies in: the answer stands where the keyboard isn't. */
  tell({ attributes }: Graphic, layer: FeatureLayer): void {
    this.attached('found').textContent = nameOfRecord(attributes, { featureLayer: layer }, false)
  }

  /** The address stands on the side of its place where it doesn't cover another one. */
  keepClear(other: Point): void {
    this.#other = other
    if (this.#showsAddress) this.#placeAddress(this.place!.geometry as Point)
  }

  #placeAddress(point: Point): void {
    const { map } = this.options
    const anchor = map.getInfoWindowAnchor(map.toScreen(point))
    const side = this.#other && (this.#other.y > point.y ? 'lower' : 'upper')
    map.infoWindow.show(point, side ? anchor.replace(/^(upper|lower)/, side) : anchor)
  }

  hideAddress(): void {
    // Only what was found here has a window while clicks open none.
    if (this.#taken?.areMine) this.options.map.infoWindow.hide()
    this.#showsAddress = false
  }

  /** What was found here would lie over what another tool draws. */
  #makeRoom(): void {
    const { map } = this.options
    if (!areClicksTaken(map)) return
    map.infoWindow.hide()
    this.#showsAddress = false
  }

  #askAnew(): void {
    this.#asking.abort()
    this.#asking = new AbortController()
  }

  #choose(place: Graphic | null | undefined, source?: SearchSource | null): void {
    this.clear()
    if (!place?.geometry) return
    this.place = place
    this.emit('place', place, source)
  }

  async #createSearch(): Promise<string> {
    const { map, searchExtent, portalUrl = '' } = this.options
    if (!portalUrl.trim()) return worldGeocoder.url
    const geocoders = await withTimeout(patience, portalUtils.getPortalSelfInfo(portalUrl.trim())).then(
      ({ helperServices }) => (helperServices?.['geocode'] ?? []) as unknown as Geocoder[],
      (error) => {
        console.warn('The portal does not say what addresses can be searched with.', error)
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
      // Its name stands in the box: a pop-up would cover what is near.
      searchOptions: { enableHighlight: false, showInfoWindowOnSelect: false },
    })
    this.searchBox = this.own(search)
    search.on('select-result', ({ result, source }) => this.#taken && this.#choose(result.feature, source))
    // A place that nobody looks at yet would be lost.
    search.on('search-loaded', () => this.#taken && search.find())
    search.on('clear-search', () => this.clear())
    search.on('search-results', () => this.clear())
    search.startup()
    return url
  }

  #followPointer(): Handle {
    const { map, tooltip: text } = this.options
    if (!text || !matchMedia('(hover: hover)').matches) return handles()
    const tooltip = new Tooltip(map, 16)
    tooltip.setText(text)
    // It would stand on the address of the place.
    return handles(
      map.on('click', () => tooltip.hide()),
      { remove: () => tooltip.destroy() },
    )
  }

  async #showAddress(point: Point): Promise<void> {
    const { map, addressTitle } = this.options
    const { signal } = this.#asking
    map.infoWindow.hide()
    try {
      await loadReference(point.spatialReference, degrees)
      const place = project(point, degrees)
      const locator = new Locator(await this.#geocoder)
      const { address } = await locator.locationToAddress(place, addressDistance)
      const found = (address as Record<string, unknown> | null)?.['Match_addr']
      // The window may be another tool's by now.
      if (signal.aborted || !found || !this.#taken?.areMine) return
      const { infoWindow } = map
      if (infoWindow instanceof PopupBase) infoWindow.clearFeatures()
      const text = () => make('span', '', { textContent: String(found), dir: 'auto' })
      // On a phone the content is a tap away.
      infoWindow.setTitle(appInfo.isRunInMobile ? text() : document.createTextNode(addressTitle))
      infoWindow.setContent(text())
      this.#placeAddress(point)
      this.#showsAddress = true
    } catch (error) {
      // What was looked up there doesn't need it.
      if (!signal.aborted) console.warn('The address of the place is not known.', error)
    }
  }
}
