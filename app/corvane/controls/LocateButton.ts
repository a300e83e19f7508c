/*
 * Provides a map button that asks the browser for the device's position, moves the map there and
 * marks it. Clicks, `locate()` and the `tracking` setter all lead to `#locate`, which ends
 * whatever is running and then starts a single search or a watch. Both pass positions through
 * `#moveTo` and then `#reportLocation`, which updates the marker and emits "locate"; failures go
 * through `#fail`. Every run has its own abort signal, and code that resumes after waiting must
 * check it before touching the map, the marker or the button.
 */
import '../css/LocateButton.css'
import Extent from '../geometry/Extent'
import Point from '../geometry/Point'
import { project } from '../geometry/projection'
import Graphic from '../graphic'
import type InfoTemplate from '../InfoTemplate'
import type GraphicsLayer from '../layers/GraphicsLayer'
import { markAsHandled } from '../map/Navigator'
import jsapi from '../nls/jsapi'
import type MapSymbol from '../symbols/MapSymbol'
import PictureMarkerSymbol from '../symbols/PictureMarkerSymbol'
import _MapControl, { type MapControlOptions } from './_MapControl'
import locationImage from './images/sdk_gps_location.png'

export interface LocateButtonOptions extends MapControlOptions {
  /** Whether to mark the location on the map. */
  highlightLocation?: boolean
  /**
   * A picture of a location marker if left out.
   */
  symbol?: MapSymbol
  infoTemplate?: InfoTemplate | null
  /** The scale to zoom to. By default, the position's accuracy in meters is used as the scale. */
  scale?: number | null
  /** Whether the button follows the device until it is pressed again. */
  useTracking?: boolean
  /**
   * Whether the marker is removed when tracking stops. By default it stays at the last location.
   */
  clearOnTrackingStop?: boolean
  setScale?: boolean
  centerAt?: boolean
  /** Milliseconds that finding the location once may take. */
  timeout?: number
  /** The layer for the marker. By default, the map's own graphics. */
  graphicsLayer?: GraphicsLayer | null
  /**
   * Replaces the default options as a whole. Passing just `enableHighAccuracy`, for example, also
   * drops the default `maximumAge` and `timeout`.
   */
  geolocationOptions?: PositionOptions
}

/** A browser's position as a plain record. */
export interface DevicePosition {
  coords: Pick<GeolocationCoordinates, (typeof coordinateNames)[number]>
  timestamp: number
}

/**
 * With `error`, the other fields describe the last location found in the same run, or are null if
 * there was none.
 */
export interface LocateEvent {
  graphic: Graphic | null
  scale: number | null
  position: DevicePosition | null
  error?: Error | GeolocationPositionError
}

const coordinateNames = [
  ...(['latitude', 'longitude', 'accuracy', 'altitude'] as const),
  ...(['altitudeAccuracy', 'heading', 'speed'] as const),
]

const defaults = {
  theme: 'LocateButton',
  highlightLocation: true,
  infoTemplate: null,
  scale: null,
  clearOnTrackingStop: false,
  setScale: true,
  centerAt: true,
  timeout: 15_000,
  graphicsLayer: null,
  geolocationOptions: { maximumAge: 0, timeout: 15_000, enableHighAccuracy: true },
} satisfies LocateButtonOptions

/**
 * Shared by all buttons, so it must not be modified. `#fail` copies it before adding the error.
 */
const noLocation: LocateEvent = { graphic: null, scale: null, position: null }

/**
 * The dollar sign is escaped so that `button` stays a placeholder in the string, to be filled from
 * the texts given to the base class.
 */
const template = `
<div role="presentation">
  <div class="locateContainer">
    <button type="button" class="zoomLocateButton" data-attach-point="button"><span class="toolkit-only-said">\${button}</span></button>
  </div>
</div>`

/** Moves the map to the device's location, once or for as long as it moves. */
export default class LocateButton extends _MapControl<{ load: object; locate: LocateEvent }> {
  override readonly declaredClass = 'corvane.controls.LocateButton'
  /**
   * These `declare` lines only state types. The values are assigned from the options in the
   * constructor.
   */
  declare highlightLocation: boolean
  declare symbol: MapSymbol
  declare infoTemplate: InfoTemplate | null
  declare scale: number | null
  declare clearOnTrackingStop: boolean
  declare setScale: boolean
  declare centerAt: boolean
  declare timeout: number
  declare graphicsLayer: GraphicsLayer | null
  declare geolocationOptions: PositionOptions
  /** The marker at the last location. */
  highlightGraphic: Graphic | null = null
  /** The browser's ID for tracking the device, or null if it isn't tracked. */
  watchId: number | null = null

  #button = this.attached('button')
  #useTracking: boolean
  #tracking = false
  /** The current search or tracking. After it is aborted, late responses have no effect. */
  #controller: AbortController | null = null
  /**
   * What `#fail` reports along with an error. Each new run starts without one.
   */
  #lastLocation = noLocation

  constructor(options: LocateButtonOptions = {}, node?: HTMLElement | string | null) {
    const allOptions = { ...defaults, ...options }
    super({ template, texts: jsapi.widgets.locateButton.locate }, allOptions, node)
    // The first three go to the base class through `allOptions`, and `useTracking` has a private
    // field, so none of them may be among the settings assigned below.
    const { map: _map, theme: _theme, visible: _visible, useTracking = false, ...settings } = allOptions
    Object.assign(this, settings)
    this.symbol ??= new PictureMarkerSymbol(locationImage, 28, 28)
    this.#useTracking = useTracking
    this.#updateTitle()
    // The button is only hidden. `locate()` can still be called, and then rejects and emits the
    // error.
    if (!getGeolocation()) {
      this.visible = false
      console.error('LocateButton::navigator.geolocation unsupported.')
    }
    this.listen(this.#button, 'click', () => void this.locate())
  }

  get useTracking(): boolean {
    return this.#useTracking
  }

  set useTracking(useTracking: boolean) {
    // Tracking has to stop while `#useTracking` is still true. Otherwise `#locate` would take the
    // other branch and start a single search instead of stopping.
    if (!useTracking && this.#tracking) this.tracking = false
    this.#useTracking = useTracking
    this.#updateTitle()
  }

  get tracking(): boolean {
    return this.#tracking
  }

  set tracking(tracking: boolean) {
    if (tracking === this.#tracking) return
    this.#tracking = tracking
    // Before the map has loaded, switching on only stores the flag, and `mapLoaded` starts the
    // tracking. Switching off takes effect immediately.
    if (this.loaded || !tracking) void markAsHandled(this.#locate())
  }

  protected override mapLoaded(): void {
    if (this.#tracking && this.#useTracking) void markAsHandled(this.#locate())
  }

  /**
   * Finds the location and resolves with it. With `useTracking`, starts or stops tracking the device, and resolves
   * immediately. "locate" also reports each location and each failure.
   */
  locate(): Promise<LocateEvent | { tracking: boolean }> {
    // Sets the field and not the property, because the setter would call `#locate` a second time.
    if (this.#useTracking) this.#tracking = !this.#tracking
    return markAsHandled(this.#locate())
  }

  /** Removes the marker from the map. */
  clear(): void {
    const { highlightGraphic } = this
    // With `highlightLocation` off, the graphic is kept here but was never added to a layer, so
    // there may be none to remove it from.
    if (highlightGraphic) highlightGraphic.getLayer()?.remove(highlightGraphic)
    this.highlightGraphic = null
  }

  override destroy(): void {
    // Stopping comes first, so that a position still being handled can't add a marker after
    // `clear()`.
    this.#stop()
    this.clear()
    super.destroy()
  }

  async #locate(): Promise<LocateEvent | { tracking: boolean }> {
    // Ending the previous run first guarantees that at most one search or watch is active.
    this.#stop()
    this.#updateTitle()
    const device = getGeolocation()
    if (!device) throw this.#fail(new Error('LocateButton::geolocation unsupported'))
    if (!this.#useTracking) return this.#locateOnce(device)
    if (this.#tracking) this.#track(device)
    else if (this.clearOnTrackingStop) this.clear()
    return { tracking: this.#tracking }
  }

  #stop(): void {
    // Aborting also ends a watch, through the listener that `#track` adds to the signal.
    this.#controller?.abort()
    this.#controller = null
    this.#lastLocation = noLocation
    this.#button.classList.remove('loading', 'tracking')
  }

  #startSearch(className: 'loading' | 'tracking'): AbortSignal {
    this.#controller = new AbortController()
    this.#button.classList.add(className)
    return this.#controller.signal
  }

  async #locateOnce(device: Geolocation): Promise<LocateEvent> {
    const signal = this.#startSearch('loading')
    try {
      // Aborting doesn't cancel the browser's request. If its position arrives later, `#moveTo`
      // throws before it changes anything.
      const position = await getCurrentPosition(device, this.geolocationOptions, this.timeout)
      return this.#reportLocation(await this.#moveTo(position, signal))
    } catch (error) {
      // An aborted search rejects silently. Calling `#fail` would emit an event and remove the
      // "loading" class that may by now belong to a newer search.
      throw signal.aborted ? error : this.#fail(error as Error)
    }
  }

  #track(device: Geolocation): void {
    const signal = this.#startSearch('tracking')
    const fail = (error: Error | GeolocationPositionError) => {
      if (!signal.aborted) this.#fail(error)
    }
    const watchId = (this.watchId = device.watchPosition(
      (position) => {
        // The signal is checked again because tracking may be stopped between the end of `#moveTo`
        // and this callback. An error doesn't end the watch, so later positions are still handled.
        this.#moveTo(position, signal).then((event) => signal.aborted || this.#reportLocation(event), fail)
      },
      (error) => fail(error ?? new Error('LocateButton::Could not get tracking position.')),
      this.geolocationOptions,
    ))
    signal.addEventListener('abort', () => {
      device.clearWatch(watchId)
      this.watchId = null
    })
  }

  async #moveTo(devicePosition: GeolocationPosition, signal: AbortSignal): Promise<LocateEvent> {
    signal.throwIfAborted()
    const map = this.map!
    if (!devicePosition?.coords) throw new Error('LocateButton::Invalid position')
    const position = toRecord(devicePosition)
    const { longitude, latitude, accuracy } = position.coords
    // The sum is finite only if neither value is NaN, infinite or undefined, so one check covers
    // both.
    if (!Number.isFinite(longitude + latitude)) throw new Error('LocateButton::Invalid point')
    // Zero counts as missing too. Without a set scale, an accuracy of 100,000 meters gives
    // 1:100,000, and a position without accuracy gives 1:50,000.
    const scale = this.scale || accuracy || 50_000
    // The browser reports WGS 84 degrees (4326). `#isCentered` compares the point with the map's
    // center, so both need the same spatial reference.
    const point = project(new Point(longitude, latitude, 4326), map.spatialReference)
    const graphic = new Graphic(point, this.symbol, { position }, this.infoTemplate)
    const event = { graphic, scale, position }
    // Stored before the map moves, so that an error during the move is reported together with this
    // location.
    this.#lastLocation = event
    if (this.setScale) void map.setScale(scale)
    if (this.centerAt && !this.#isCentered(point)) await map.centerAt(point)
    // The button may have been stopped or pressed again while the map was moving. Throwing here
    // keeps the outdated location from being marked or reported.
    signal.throwIfAborted()
    return event
  }

  /**
   * Whether a point is close enough to the center. If the map moved with each step, it would load new images every second,
   * and on slow networks never finish.
   */
  #isCentered({ x, y, spatialReference }: Point): boolean {
    const map = this.map!
    const center = map.isMoving ? null : map.centeredPoint
    // A panel may have opened over it.
    if (!center || !map.showsAllOf(new Extent(x, y, x, y, spatialReference))) return false
    // The tolerance is one pixel, or 50 while the map is still loading. At a resolution of 10
    // units per pixel, that is 10 or 500 units.
    return Math.hypot(x - center.x, y - center.y) < (map.updating ? 50 : 1) * map.getResolution()
  }

  /**
   * The first location's graphic becomes the marker, and later locations only change it. From then
   * on, the graphic in the event isn't the one on the map.
   */
  #reportLocation(reportLocation: LocateEvent): LocateEvent {
    const { highlightGraphic: marker } = this
    const { geometry, attributes, infoTemplate, symbol } = reportLocation.graphic!
    if (marker)
      marker.setGeometry(geometry).setAttributes(attributes).setInfoTemplate(infoTemplate).setSymbol(symbol)
    else {
      this.highlightGraphic = reportLocation.graphic
      if (this.highlightLocation) (this.graphicsLayer ?? this.map!.graphics).add(reportLocation.graphic!)
    }
    // The "tracking" class stays, because a watch goes on after each location until `#stop`.
    this.#button.classList.remove('loading')
    this.emit('locate', reportLocation)
    return reportLocation
  }

  /**
   * Returns the error so that callers can report and throw it in one statement.
   */
  #fail<T extends Error | GeolocationPositionError>(error: T): T {
    this.#button.classList.remove('loading')
    this.emit('locate', { ...this.#lastLocation, error })
    return error
  }

  #updateTitle(): void {
    const { title, tracking, stopTracking } = jsapi.widgets.locateButton.locate
    this.#button.title = !this.#useTracking ? title : this.#tracking ? stopTracking : tracking
    // Null removes the attribute, since a button that searches once has no pressed state to
    // announce.
    this.#button.ariaPressed = this.#useTracking ? String(this.#tracking) : null
  }
}

function getGeolocation(): Geolocation | undefined {
  // The DOM types declare this property as always present. The cast makes callers handle its
  // absence.
  return navigator.geolocation as Geolocation | undefined
}

/** The browser's own timeout starts only once the user has given consent, which may never happen. */
function getCurrentPosition(
  device: Geolocation,
  options: PositionOptions,
  timeout: number,
): Promise<GeolocationPosition> {
  return new Promise((resolve, reject) => {
    const fail = (text: string) => reject(new Error(`LocateButton::${text}`))
    // This timer is separate from `options.timeout`. Whichever outcome comes first settles the
    // promise, and later calls of `resolve` or `reject` have no effect.
    const timer = setTimeout(() => fail('time expired for getting location.'), timeout)
    device.getCurrentPosition(
      (position) => {
        clearTimeout(timer)
        resolve(position)
      },
      (error) => {
        clearTimeout(timer)
        if (error) reject(error)
        else fail('Could not get current position.')
      },
      options,
    )
  })
}

/**
 * The browser's coordinates are getters on a prototype, which spreading or `Object.assign` would
 * miss, so each is read by name.
 */
function toRecord({ coords, timestamp }: GeolocationPosition): DevicePosition {
  const copy = Object.fromEntries(coordinateNames.map((name) => [name, coords[name]]))
  return { coords: copy as DevicePosition['coords'], timestamp }
}
