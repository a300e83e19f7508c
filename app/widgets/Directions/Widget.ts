import Directions, { type DirectionsOptions } from 'corvane/controls/Directions'
import type { SearchOptions } from 'corvane/controls/Search'
import OrluneDynamicMapServiceLayer from 'corvane/layers/OrluneDynamicMapServiceLayer'
import goTo from 'corvane/map/goTo'
import { areClicksTaken } from 'corvane/map/takeClicks'
import readDescription from 'corvane/readDescription'
import Locator from 'corvane/tasks/locator'
import type { RouteSolveResult } from 'corvane/tasks/RouteTask'
import BaseWidget from 'kesto/BaseWidget'
import { around } from 'toolkit/aspect'
import { locale } from 'toolkit/i18n'
import make from 'toolkit/make'
import type { DirectionsConfig } from './DirectionsConfig'
import findServices from './findServices'
import getDefaultLengthUnit from './getDefaultLengthUnit'
import type texts from './nls/strings.json'

interface GeocoderDescription {
  serviceDescription?: string
  singleLineAddressField?: { name?: string }
}

/** Milliseconds to wait for the geocoding service's description. */
const descriptionTimeout = 10_000

/** Finds routes, and shows them on the map and as directions. */
export default class Widget extends BaseWidget<typeof texts> {
  static override baseClass = 'kesto-widget-directions'

  declare config: DirectionsConfig
  /** Null until its services are known. */
  _directionsControl: Directions | null = null
  /** Whether clicks on the map add stops while the widget is open. */
  _active = true
  /** Shared by all callers that are waiting for the control. */
  _controlRequest: Promise<Directions> | null = null
  #resolvers: { resolve(control: Directions): void; reject(reason: unknown): void } | null = null
  #hasFailed = false

  override startup(): void {
    super.startup()
    this.loadControl()
  }

  override onOpen(): void {
    if (this.#hasFailed) this.loadControl()
    this._show(this.requestedAt)
  }

  override onClose(): void {
    this._deactivateDirections()
  }

  override onMinimize(): void {
    this._deactivateDirections()
  }

  override onNormalize(): void {
    this._show()
  }

  override onMaximize(): void {
    this._show()
  }

  override onActive(): void {
    this._resetByLastActiveState()
  }

  override onDeActive(): void {
    this._deactivateDirections()
  }

  override destroy(): void {
    super.destroy()
    this.rejectRequest(new Error('The directions were closed.'))
  }

  /** The control, for other widgets that find routes with it. Rejects if its services can't be reached. */
  getDirectionsControl(): Promise<Directions> {
    if (this._directionsControl) return Promise.resolve(this._directionsControl)
    this._controlRequest ??= new Promise((resolve, reject) => {
      this.#resolvers = { resolve, reject }
    })
    if (this.#hasFailed) this.loadControl()
    return this._controlRequest
  }

  private loadControl(): void {
    const loadOptions = async (signal: AbortSignal) => {
      this.#hasFailed = false
      try {
        return await this.findOptions(signal)
      } catch (error) {
        if (!signal.aborted) {
          this.#hasFailed = true
          this.rejectRequest(error)
        }
        throw error
      }
    }
    void this.load(
      loadOptions,
      (options) => this.createControl(options),
      this.attached('directionController'),
    )
  }

  private rejectRequest(reason: unknown): void {
    this.#resolvers?.reject(reason)
    this._controlRequest = this.#resolvers = null
  }

  private async findOptions(signal: AbortSignal): Promise<DirectionsOptions> {
    const { config, map } = this
    const { portalUrl } = this.appConfig
    const { trafficLayerUrl, routeOptions } = config
    const [{ route, geocoder, travelModes, print }, directionsLengthUnits] = await Promise.all([
      findServices(config, portalUrl),
      routeOptions?.directionsLengthUnits || getDefaultLengthUnit(portalUrl),
    ])
    return {
      map,
      dragging: true,
      showClearButton: true,
      searchOptions: await this.loadSearchOptions(geocoder, signal),
      routeParams: { ...getRouteParameters(config), directionsLengthUnits },
      routeTaskUrl: route,
      printTaskUrl: print,
      trafficLayer: trafficLayerUrl ? new OrluneDynamicMapServiceLayer(trafficLayerUrl) : null,
      traffic: !!trafficLayerUrl,
      travelModesServiceUrl: travelModes || undefined,
      doNotFetchTravelModesFromOwningSystem: !travelModes,
    }
  }

  private async loadSearchOptions(url: string, signal: AbortSignal): Promise<SearchOptions> {
    const { geocoderOptions = {}, routeTaskUrl } = this.config
    const defaultPlaceholder = routeTaskUrl ? '' : this.nls.searchPlaceholder
    const { serviceDescription, singleLineAddressField } = await readDescription<GeocoderDescription>(url, {
      signal,
      timeout: descriptionTimeout,
    }).catch((cause) => {
      throw new Error(this.nls.noGeocoder, { cause })
    })
    const options = {
      enableSuggestions: geocoderOptions.autoComplete,
      maxResults: geocoderOptions.maxLocations,
      minCharacters: geocoderOptions.minCharacters,
      suggestionDelay: geocoderOptions.searchDelay,
      sources: [
        {
          locator: new Locator(url),
          name: serviceDescription ?? '',
          singleLineFieldName: singleLineAddressField?.name ?? '',
          outFields: ['*'],
          // Prefer nearby results, for example if the user is looking for a hospital.
          localSearchOptions: { minScale: 300_000, distance: 50_000 },
          placeholder: geocoderOptions.geocoders?.[0]?.placeholder || defaultPlaceholder,
        },
      ],
    }
    // Leave out what isn't configured, so that the search uses its own defaults.
    return Object.fromEntries(Object.entries(options).filter(([, value]) => value !== undefined))
  }

  private createControl(options: DirectionsOptions): void {
    const container = make('div')
    this.attached('directionController').replaceChildren(container)
    // If the user has switched to another tool in the meantime, that one keeps the map's clicks.
    const isOtherToolActive = areClicksTaken(this.map, this.requestedAt)
    const mapClickActive = this.state === 'active' && !this.isHidden && !isOtherToolActive
    const control = this.own(new Directions({ ...options, mapClickActive }, container))
    this._directionsControl = control
    control.on('directions-finish', ({ result }) => this._onDirectionsFinish(result))
    // If the widget was closed before the route was found, don't move the map.
    around(control, 'zoomToFullRoute', (zoom) => async () => {
      if (this.state !== 'closed') await zoom()
    })
    control.on('map-click-active', ({ mapClickActive }) => {
      this._active = mapClickActive
      // The control takes the clicks by itself when its service is available again.
      if (mapClickActive && this.isHidden) this._deactivateDirections()
    })
    control.startup()
    this.#resolvers?.resolve(control)
    this._controlRequest = this.#resolvers = null
  }

  private get isHidden(): boolean {
    return this.state === 'closed' || this.windowState === 'minimized'
  }

  // Clicks on the map

  /** Takes the map's clicks, unless another tool was activated after `time`. */
  _show(time = performance.now()): void {
    // Wait, because the click that opens the widget also reaches the header, and makes that the active widget.
    setTimeout(() => {
      if (this.destroyed || this.isHidden || areClicksTaken(this.map, time)) return
      this.widgetManager.activateWidget(this)
      this._resetByLastActiveState()
    })
  }

  _activateDirections(): void {
    if (this._directionsControl?.mapClickActive === false) this._directionsControl.activate()
  }

  /** Releases the map's clicks until the widget is shown again. */
  _deactivateDirections(): void {
    const { _active } = this
    if (this._directionsControl?.mapClickActive) this._directionsControl.deactivate()
    this._active = _active
  }

  _resetByLastActiveState(): void {
    if (this._active && !this.isHidden) this._activateDirections()
  }

  _onDirectionsFinish(result: RouteSolveResult | Error): void {
    if (result instanceof Error || this.state === 'closed') return
    const routes = result.routeResults.flatMap(({ route }) => route ?? [])
    goTo(this.map, routes, { expand: 1.3 }).catch((error) => console.error(error))
  }
}

function getRouteParameters({ routeOptions }: DirectionsConfig): DirectionsOptions['routeParams'] {
  if (!routeOptions) return {}
  const { impedanceAttribute, directionsLanguage, ...others } = routeOptions
  return {
    ...others,
    directionsLanguage: directionsLanguage || locale.current || 'en_us',
    ...(impedanceAttribute && { impedanceAttribute }),
  }
}
