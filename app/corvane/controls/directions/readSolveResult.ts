import Point from '../../geometry/Point'
import Polyline from '../../geometry/Polyline'
import Graphic from '../../graphic'
import type { RouteSolveResult } from '../../tasks/RouteTask'
import mergeManeuvers, { type Maneuver, maneuverTypes, type Step } from './mergeManeuvers'
import { formatRouteName, replaceStopNames, type SentStop } from './sentNames'
import { applySolvedStops, indexOf, isWaypoint, type SolvedStop, type Stops } from './stops'

export interface SolvedRoute {
  stops: Stops
  steps: Step[]
}

/**
 * Reads the order and status of the stops, and the steps of the route, from the service's response. In the directions,
 * replaces the request's names for stops with the addresses that the user knows.
 */
export default function readSolveResult(
  { routeResults: [route] }: RouteSolveResult,
  stops: Stops,
  sentStops: readonly SentStop[],
  waypointText: string,
): SolvedRoute {
  const directions = route?.directions
  const findStop = (key: number | undefined) => stops[indexOf(stops, key ?? -1)]
  const maneuvers = (directions?.features ?? []).map((graphic, index): Maneuver => {
    const { attributes } = graphic
    const strings = (directions?.strings?.[index] ?? []).map(({ string }) => string)
    const type = attributes['maneuverType']
    if (type !== maneuverTypes.arrival && type !== maneuverTypes.departure) return { graphic, strings }
    const { text, stop } = replaceStopNames(String(attributes['text'] ?? ''), sentStops)
    graphic.setAttributes({ ...attributes, text })
    return { graphic, strings, stop: findStop(stop?.key) }
  })
  if (directions)
    route.routeName = directions.routeName = formatRouteName(
      directions.routeName ?? '',
      sentStops,
      waypointText,
    )

  const stopPoints = findStopPoints(maneuvers)
  const seen = new Set<number>()
  const solvedStops = (route?.stops ?? []).flatMap((solvedStop): SolvedStop[] => {
    const sentStop = sentStops.find((candidate) => candidate.name === solvedStop?.attributes['Name'])
    const stop = findStop(sentStop?.key)
    if (sentStop) solvedStop.attributes['Name'] = sentStop.address
    // If the route returns to the start, the first stop is listed again at the end.
    if (!sentStop || !stop?.feature || seen.has(stop.key)) return []
    seen.add(stop.key)
    const { Status, CurbApproach, Sequence } = solvedStop.attributes
    const geometry = (isWaypoint(stop) && stopPoints.get(stop.key)) || stop.feature.geometry
    const updated = { ...stop.feature.attributes, Status, Sequence }
    const attributes = CurbApproach == null ? updated : { ...updated, CurbApproach }
    return [{ key: stop.key, feature: new Graphic(geometry, null, attributes) }]
  })
  return { stops: applySolvedStops(stops, solvedStops), steps: mergeManeuvers(maneuvers) }
}

/** The points on the route where its stops are, if a maneuver starts there. */
function findStopPoints(maneuvers: readonly Maneuver[]): Map<number, Point> {
  const points = new Map<number, Point>()
  for (const { graphic, stop } of maneuvers) {
    const { geometry } = graphic
    const start = geometry instanceof Polyline && geometry.paths[0]?.[0]
    if (stop && start) points.set(stop.key, new Point(start[0]!, start[1]!, geometry.spatialReference))
  }
  return points
}
