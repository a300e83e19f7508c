/*
 * Sends the stops and settings of a route request to the service and sorts the response into one
 * result per route. `solve` normalizes the geometries if that is turned on, encodes the parameters
 * and passes `readResult` on as part of the reader. That function converts features to graphics,
 * and `groupByRoute` joins directions, lines and stops by the route's name. The checksum is state
 * that connects consecutive calls of one task.
 */
import type { GeometryJSON } from '../geometry/Geometry'
import { featureGeometry } from '../geometry/jsonUtils'
import { normalize } from '../geometry/normalizeUtils'
import Graphic from '../graphic'
import type { CancellablePromise } from '../request'
import SpatialReference, { type SpatialReferenceJSON } from '../SpatialReference'
import DirectionsFeatureSet, { type DirectionsJSON } from './DirectionsFeatureSet'
import NAMessage from './NAMessage'
import NAServiceDescription from './NAServiceDescription'
import type RouteParameters from './RouteParameters'
import type { NormalizedFeatures } from './RouteParameters'
import RouteResult from './RouteResult'
import type { Callback, Errback } from './Task'

/** What a route service returns. */
export interface RouteSolveResult {
  routeResults: RouteResult[]
  barriers: Graphic[]
  polygonBarriers: Graphic[]
  polylineBarriers: Graphic[]
  messages?: NAMessage[]
}

interface FeaturesJSON {
  spatialReference?: SpatialReferenceJSON
  features?: FeatureJSON[]
}

interface FeatureJSON {
  geometry?: GeometryJSON | null
  attributes: Record<string, unknown>
}

interface SolveResponse {
  directions?: DirectionsJSON[]
  routes?: FeaturesJSON
  stops?: FeaturesJSON
  barriers?: FeaturesJSON
  polygonBarriers?: FeaturesJSON
  polylineBarriers?: FeaturesJSON
  messages?: { type: number; description: string }[]
  checksum?: string
}

/** The parameters whose features may be beyond the date line. */
const featureParameters = ['stops', 'barriers', 'polylineBarriers', 'polygonBarriers'] as const

/** Finds the best route through stops with a route layer. */
export default class RouteTask extends NAServiceDescription {
  /** The group of stops that don't specify a route. */
  static readonly NULL_ROUTE_NAME = 'corvane.tasks.RouteTask.NULL_ROUTE_NAME'

  override readonly declaredClass = 'corvane.tasks.RouteTask'
  /** From the latest response. The next request sends it back to the service. */
  #checksum: string | null = null

  constructor(url: string) {
    super(url)
    // Keeps the path of the layer before the next line extends it. Slashes at the end are removed
    // first, so "Route/" becomes "Route/solve".
    this._url.orig = this._url.path
    this._url.path = `${this._url.path.replace(/\/+$/, '')}/solve`
    this._eventMap = { 'solve-complete': ['result'] }
    this.registerConnectEvents()
  }

  solve(
    parameters: RouteParameters,
    callback?: Callback<[RouteSolveResult]>,
    errback?: Errback,
  ): CancellablePromise<RouteSolveResult> {
    const content = this._encode(parameters.toJson(this.normalization ? normalizeFeatures(parameters) : {}))
    // The first request has no checksum, because none has been received yet.
    if (this.#checksum) content['checksum'] = this.#checksum
    const read = (response: SolveResponse) => {
      // A response without a checksum clears the old one, so an outdated value isn't sent with the
      // next request.
      this.#checksum = response.checksum ?? null
      return readResult(response)
    }
    return this.sendAndReport('', content, read, { hook: 'onSolveComplete', callback, errback })
  }
}

/**
 * Gives one geometry per feature in the same order, since they are matched by position; features
 * without a geometry keep their null. Files, layers and parameters that are null have no
 * `features`, so their entry is undefined and nothing is replaced.
 */
function normalizeFeatures(parameters: RouteParameters): NormalizedFeatures {
  return Object.fromEntries(
    featureParameters.map((name) => {
      const { features } = (parameters[name] ?? {}) as { features?: Pick<Graphic, 'geometry'>[] }
      const geometries = features?.map(({ geometry }) => geometry && normalize(geometry))
      return [`${name}.features`, geometries]
    }),
  )
}

function readResult(response: SolveResponse): RouteSolveResult {
  const { routes, stops, barriers, polygonBarriers, polylineBarriers, messages } = response
  // The first set that has a spatial reference provides it for the graphics of every set. If none
  // has one, null is passed on.
  const json = [routes, stops, barriers, polygonBarriers, polylineBarriers].find(
    (set) => set?.spatialReference,
  )?.spatialReference
  const reference = json ? new SpatialReference(json) : null
  const toGraphic = ({ geometry, attributes }: FeatureJSON) =>
    new Graphic(featureGeometry(geometry, reference), null, attributes)
  // A set that is missing from the response gives an empty list, so callers can loop over barriers
  // without a check.
  const toGraphics = (set?: FeaturesJSON) => set?.features?.map(toGraphic) ?? []
  return {
    routeResults: groupByRoute(response, toGraphic),
    barriers: toGraphics(barriers),
    polygonBarriers: toGraphics(polygonBarriers),
    polylineBarriers: toGraphics(polylineBarriers),
    ...(messages && { messages: messages.map((message) => new NAMessage(message)) }),
  }
}

/** Combines directions, lines, and stops that specify the same route. */
function groupByRoute(
  { directions = [], routes, stops }: SolveResponse,
  toGraphic: (feature: FeatureJSON) => Graphic,
): RouteResult[] {
  // A map keeps the order in which keys were added, so routes with directions come first, then
  // those that have just a line, then those known from stops.
  const results = new Map<string, RouteResult>()
  const unnamed = RouteTask.NULL_ROUTE_NAME
  // Finds the group of a name or creates it. Null, undefined and an empty name share one group,
  // whose `routeName` stays null so that the internal key isn't shown to callers.
  const getResult = (name: unknown) => {
    const key = name ? String(name) : unnamed
    const result = results.get(key) ?? new RouteResult()
    if (name) result.routeName = key
    results.set(key, result)
    return result
  }
  for (const json of directions) getResult(json.routeName).directions = new DirectionsFeatureSet(json)
  // Lines have the route's name in `Name`, while stops have it in `RouteName`. Both lead to the
  // same key.
  for (const feature of routes?.features ?? [])
    getResult(feature.attributes['Name']).route = toGraphic(feature)
  const features = stops?.features ?? []
  // If no stop specifies its route, there is only one that they can belong to.
  const isSingleRoute = results.size > 0 && features.every(({ attributes }) => !attributes['RouteName'])
  // Has to be read after directions and lines were added. It is undefined if there were none, but
  // then `isSingleRoute` is false and it isn't used.
  const [first] = results.values()
  for (const feature of features) {
    const result = isSingleRoute ? first! : getResult(feature.attributes['RouteName'])
    result.stops ??= []
    // Sequences count from 1, so stops that arrive as 3, 1, 2 are written to the indexes 2, 0, 1.
    // A stop whose sequence is missing or 0 goes after the current end. If numbers are skipped,
    // the array has gaps.
    const sequence = Number(feature.attributes['Sequence']) || result.stops.length + 1
    result.stops[sequence - 1] = toGraphic(feature)
  }
  return [...results.values()]
}
