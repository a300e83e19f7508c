import Color from '../../Color'
import config from '../../config'
import InfoTemplate from '../../InfoTemplate'
import type Layer from '../../layers/layer'
import OrluneDynamicMapServiceLayer from '../../layers/OrluneDynamicMapServiceLayer'
import jsapi from '../../nls/jsapi'
import CartographicLineSymbol from '../../symbols/CartographicLineSymbol'
import Font from '../../symbols/Font'
import PictureMarkerSymbol from '../../symbols/PictureMarkerSymbol'
import SimpleMarkerSymbol from '../../symbols/SimpleMarkerSymbol'
import type RouteParameters from '../../tasks/RouteParameters'
import type { SearchOptions } from '../Search'
import type { StopValue } from './findStop'
import bluePoint from './images/bluePoint.png'
import bluePointMove from './images/bluePointMove.png'
import grayPoint from './images/grayPoint.png'
import grayPointMove from './images/grayPointMove.png'
import greenPoint from './images/greenPoint.png'
import greenPointMove from './images/greenPointMove.png'
import redPoint from './images/redPoint.png'
import redPointMove from './images/redPointMove.png'
import type { DrawingSettings } from './RouteDrawing'

type DrawingSymbols = Omit<DrawingSettings, 'map' | 'alphabet' | 'returnToStart' | 'showSegmentHighlight'>

export interface DirectionsSettings extends DrawingSettings {
  /** A style class of the root element, and of what the control shows on the map. */
  theme: string
  /** Whether to request a new route after a stop was added, moved, or changed. */
  autoSolve: boolean
  /** The minimum number of rows in the list, and of stops for a route. */
  minStops: number
  /** If the route service has its own limit, that applies instead. */
  maxStops: number
  /** Whether the service may change the order of the stops between the first and the last. */
  optimalRoute: boolean
  /** Parameters of the requests, except for those that the control sets itself. */
  routeParams: Partial<RouteParameters>
  /** Options of the search boxes for stops, and of the search that names clicked locations. */
  searchOptions: SearchOptions
  focusOnNewStop: boolean
  /** Whether stops and the route can be dragged on the map. */
  dragging: boolean
  canModifyStops: boolean
  canModifyWaypoints: boolean
  /** A unit from `corvane/units`. By default, the one in `routeParams`. */
  directionsLengthUnits: string | null
  /** By default, the page's language. */
  directionsLanguage: string | null
  traffic: boolean
  /** Shown while the route considers traffic. */
  trafficLayer: Layer | null
  /** The URL of a custom page that prints `window.opener.directions`. */
  printPage: string
  /** The markup of a custom page to print. */
  printTemplate: string
  /** The URL of a service that prints the map. Without it, the page's own image of the map is printed. */
  printTaskUrl: string | null
  routeTaskUrl: string
  /** A routing utilities service that knows the travel modes. */
  travelModesServiceUrl?: string
  /** Whether to use only the travel modes in the route service's description. */
  doNotFetchTravelModesFromOwningSystem?: boolean
  /** Whether a click on the map adds a stop. */
  mapClickActive: boolean
  /** By default, the route service decides. */
  showTrafficOption?: boolean
  showPrintPage: boolean
  showSegmentPopup: boolean
  showReverseStopsButton: boolean
  showReturnToStartOption: boolean
  showOptimalRouteOption: boolean
  showTravelModesOption: boolean
  showMilesKilometersOption: boolean
  showClearButton: boolean
  showActivateButton: boolean
}

export type DirectionsOptions = Partial<DirectionsSettings> & {
  map: DrawingSettings['map']
  id?: string
  stops?: StopValue[]
}

const servicesPath = '/server/rest/services/Transportation'

/** The route service to use if none is specified. */
export function getRouteServiceUrl(): string {
  return config.defaults.routeService || `${location.origin}${servicesPath}/Route/NAServer/Route_World`
}

/** The default service that prints the map for directions. */
export function getPrintServiceUrl(): string {
  const taskPath = '/server/rest/services/Utilities/PrintingTools/GPServer/Export%20Web%20Map%20Task'
  return config.defaults.printService || location.origin + taskPath
}

/** The default layer for the traffic that the route service considers. */
export function createTrafficLayer(): Layer {
  const url = config.defaults.trafficService || `${location.origin}${servicesPath}/TrafficNow/MapServer`
  return new OrluneDynamicMapServiceLayer(url, { opacity: 0.4 })
}

export function createDefaults(): Omit<DirectionsSettings, 'map'> & { stops: StopValue[] } {
  return {
    autoSolve: true,
    minStops: 2,
    maxStops: 20,
    stops: ['', ''],
    alphabet: '1234567890',
    returnToStart: false,
    optimalRoute: false,
    routeParams: {},
    searchOptions: {},
    focusOnNewStop: true,
    dragging: true,
    canModifyStops: true,
    canModifyWaypoints: true,
    directionsLengthUnits: null,
    directionsLanguage: null,
    traffic: false,
    trafficLayer: null,
    theme: 'simpleDirections',
    printPage: '',
    printTemplate: '',
    mapClickActive: false,
    routeTaskUrl: getRouteServiceUrl(),
    printTaskUrl: getPrintServiceUrl(),
    showPrintPage: true,
    showSegmentPopup: false,
    showSegmentHighlight: true,
    showReverseStopsButton: true,
    showReturnToStartOption: true,
    showOptimalRouteOption: true,
    showTravelModesOption: true,
    showMilesKilometersOption: true,
    showClearButton: false,
    showActivateButton: true,
    ...createSymbols(),
  }
}

function createSymbols(): DrawingSymbols {
  const { stop, maneuver, waypoint } = jsapi.widgets.directions
  return {
    fromSymbol: createPin(greenPoint),
    fromSymbolDrag: createPin(greenPointMove),
    stopSymbol: createPin(bluePoint),
    stopSymbolDrag: createPin(bluePointMove),
    toSymbol: createPin(redPoint),
    toSymbolDrag: createPin(redPointMove),
    unreachedSymbol: createPin(grayPoint),
    unreachedSymbolDrag: createPin(grayPointMove),
    waypointSymbol: createDot(10, [20, 89, 127, 255], 2.5),
    maneuverSymbol: createDot(4, [30, 99, 137, 255], 1),
    routeSymbol: new CartographicLineSymbol('solid', [20, 89, 127, 1], 10, 'round', 'round'),
    segmentSymbol: new CartographicLineSymbol('solid', [255, 255, 255, 1], 6, 'round', 'round'),
    textSymbolFont: new Font('11px', 'normal', 'normal', 'normal', 'Arial, Helvetica, sans-serif'),
    textSymbolColor: new Color('white'),
    textSymbolOffset: { x: 0, y: 10.875 },
    stopsInfoTemplate: new InfoTemplate(stop, '${address}${error}'),
    waypointInfoTemplate: new InfoTemplate(maneuver, waypoint),
    segmentInfoTemplate: new InfoTemplate(
      maneuver,
      '<div class="${maneuverType}"><div class="corvaneRouteIcon corvaneInfoWindowRoute"><strong>${step}.</strong> ${formattedText}</div></div>',
    ),
  }
}

/** Sizes are in points, as in services. */
function createPin(url: string): PictureMarkerSymbol {
  return new PictureMarkerSymbol({ type: 'corvanePMS', url, width: 15.75, height: 21.75, yoffset: 10.875 })
}

function createDot(size: number, color: number[], width: number): SimpleMarkerSymbol {
  const outline = { type: 'corvaneSLS', style: 'corvaneSLSSolid', color, width }
  const style = 'corvaneSMSCircle'
  return new SimpleMarkerSymbol({ type: 'corvaneSMS', style, size, color: [255, 255, 255, 255], outline })
}
