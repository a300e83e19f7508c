import withTimeout from 'toolkit/withTimeout'
import Graphic from '../../graphic'
import jsapi from '../../nls/jsapi'
import type SpatialReference from '../../SpatialReference'
import FeatureSet from '../../tasks/FeatureSet'
import type { ServiceDescription } from '../../tasks/NAServiceDescription'
import NATypes from '../../tasks/NATypes'
import RouteParameters from '../../tasks/RouteParameters'
import RouteTask, { type RouteSolveResult } from '../../tasks/RouteTask'
import type TravelMode from '../../tasks/TravelMode'
import units from '../../units'
import { createStopName, replaceStopNames, type SentStop } from './sentNames'
import { isWaypoint, type Stops, waypointName } from './stops'

const { error: texts } = jsapi.widgets.directions

/** Timeouts in milliseconds. */
const timeouts = { description: 12_000, withoutModes: 6000, route: 30_000 }

/** Reads what the route service can do, and requests routes from it. */
export default class RouteService {
  readonly task: RouteTask
  /** The parameters of each request besides its stops. */
  readonly parameters: RouteParameters
  description: ServiceDescription | null = null
  /** The number at the end of the next stop's name. It distinguishes stops with the same address. */
  #sequence = 1000
  #connecting: Promise<ServiceDescription> | null = null

  constructor(
    url: string,
    initialParameters: Partial<RouteParameters>,
    outSpatialReference: SpatialReference,
  ) {
    this.task = new RouteTask(url)
    this.parameters = Object.assign(
      new RouteParameters(),
      { outputGeometryPrecision: 0, outputGeometryPrecisionUnits: units.METERS },
      { restrictUTurns: NATypes.UTurn.AT_DEAD_ENDS_ONLY },
      initialParameters,
      { returnDirections: true, returnRoutes: false, outputLines: NATypes.OutputLine.TRUE_SHAPE },
      { preserveFirstStop: true, preserveLastStop: true, directionsOutputType: 'complete' },
      { stops: new FeatureSet(), ignoreInvalidLocations: true, doNotLocateOnRestrictedElements: true },
      { outSpatialReference },
    )
  }

  /** Reads the description once; after a failure the next call tries again. */
  connect(travelModesUrl?: string, onlyServiceModes?: boolean): Promise<ServiceDescription> {
    this.#connecting ??= this.#loadDescription(travelModesUrl, onlyServiceModes).catch((cause) => {
      this.#connecting = null
      throw new Error(texts.cantFindRouteServiceDescription, { cause })
    })
    return this.#connecting
  }

  async #loadDescription(travelModesUrl?: string, onlyServiceModes?: boolean): Promise<ServiceDescription> {
    const load = (timeout: number, serviceModesOnly?: boolean) =>
      withTimeout(timeout, this.task.getServiceDescription(travelModesUrl, serviceModesOnly))
    // The travel modes of another service are optional.
    const description = await load(timeouts.description, onlyServiceModes).catch((error) => {
      if (onlyServiceModes) throw error
      return load(timeouts.withoutModes, true)
    })
    if (!description.networkDataset) throw new Error('This isn’t a route service.')
    this.description = description
    return description
  }

  get travelModes(): TravelMode[] {
    return this.description?.supportedTravelModes ?? []
  }

  /** The service's default travel mode, or else its first one. */
  get defaultTravelMode(): TravelMode | undefined {
    const { defaultTravelMode: id } = this.description ?? {}
    return (
      this.travelModes.findLast((mode) => id != null && (mode.id === id || mode.itemId === id)) ??
      this.travelModes[0]
    )
  }

  /** The travel mode for requests. Compares IDs first, because a stored name may be in another language. */
  get travelMode(): TravelMode | undefined {
    const { travelMode: current } = this.parameters
    const { id, name } = typeof current === 'string' ? { id: current } : (current ?? {})
    return (
      this.travelModes.find((mode) => id && [mode.id, mode.itemId].includes(id)) ??
      this.travelModes.find((mode) => mode.name === name)
    )
  }

  /** Whether traffic affects what the route is optimized for. */
  get supportsTraffic(): boolean {
    const { description, parameters } = this
    const { travelMode } = parameters
    const name = travelMode
      ? typeof travelMode === 'object' && travelMode.impedanceAttributeName
      : (parameters.impedanceAttribute ?? description?.impedance)
    const attribute = description?.networkDataset?.networkAttributes.find(
      (candidate) => candidate.name === name,
    )
    if (!attribute) return false
    const { trafficSupport } = attribute
    return trafficSupport ? trafficSupport !== 'corvaneNTSNone' : name === 'TravelTime'
  }

  /** Returns false if this travel mode was already set. */
  setTravelMode(mode: TravelMode): boolean {
    const { parameters } = this
    const { travelMode: old } = parameters
    const next = mode.impedanceAttributeName ? mode : (mode.itemId ?? mode.id ?? null)
    if (old && (old === next || (typeof old === 'object' && old.name === mode.name))) return false
    parameters.travelMode = next
    return true
  }

  /**
   * Requests the route and its directions. `sentStops` has the names of the stops in the response or its error message.
   */
  solve(
    stops: Stops,
    options: { returnsToStart: boolean; findsBestOrder: boolean; usesTraffic: boolean },
  ): { result: Promise<RouteSolveResult>; sentStops: SentStop[] } {
    const sentStops: SentStop[] = []
    const routeStops = options.returnsToStart && stops[0] ? [...stops, stops[0]] : stops
    this.parameters.stops = this.#createFeatureSet(routeStops, sentStops)
    Object.assign(this.parameters, {
      findBestSequence: options.findsBestOrder,
      returnStops: true,
      startTime: options.usesTraffic ? new Date() : null,
      startTimeIsUTC: options.usesTraffic ? true : null,
    })
    return { result: withTimeout(timeouts.route, this.task.solve(this.parameters)), sentStops }
  }

  /** Requests only the line, while the user is still dragging. */
  async solveLine(stops: Stops): Promise<Graphic | null> {
    const parameters = Object.assign(new RouteParameters(), this.parameters, {
      returnDirections: false,
      returnRoutes: true,
      returnStops: false,
      findBestSequence: false,
      stops: this.#createFeatureSet(stops, []),
    })
    const { routeResults } = await withTimeout(timeouts.route, this.task.solve(parameters))
    return routeResults[0]?.route ?? null
  }

  #createFeatureSet(stops: Stops, sentStops: SentStop[]): FeatureSet {
    const featureSet = new FeatureSet()
    featureSet.features = stops.flatMap((stop) => {
      if (!stop.feature) return []
      const address = isWaypoint(stop) ? waypointName : stop.name
      const name = createStopName(address, this.#sequence++)
      sentStops.push({ name, address, key: stop.key })
      const { CurbApproach } = stop.feature.attributes
      const attributes = CurbApproach == null ? { Name: name } : { Name: name, CurbApproach }
      return [new Graphic(stop.feature.geometry, null, attributes)]
    })
    return featureSet
  }
}

/** Error messages for the user: one for the whole request, and those of the service for single stops. */
export function getErrorMessages(error: unknown, sentStops: readonly SentStop[] = []): string[] {
  const { details } = (error ?? {}) as { details?: unknown }
  const reasons = Array.isArray(details) ? details.map(String) : []
  const mainMessage = (reasons.length === 1 && knownErrors[reasons[0]!]) || texts.routeTask
  const stopMessages = reasons.map((reason) => replaceStopNames(reason, sentStops)).filter(({ stop }) => stop)
  return [mainMessage, ...stopMessages.map(({ text }) => text)]
}

const knownErrors: Record<string, string> = {
  'The distance between any inputs must be less than 50 miles (80 kilometers) when walking.':
    texts.maxWalkingDistance,
  'Driving a truck is currently not supported outside of North America and Central America.':
    texts.nonNAmTruckingMode,
}
