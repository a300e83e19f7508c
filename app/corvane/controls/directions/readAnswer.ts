import Point from '../../geometry/Point'
import Polyline from '../../geometry/Polyline'
import Graphic from '../../graphic'
import type { RouteSolveResult } from '../../tasks/RouteTask'
import mergeManeuvers, { type Maneuver, maneuverTypes, type Step } from './mergeManeuvers'
import { readable, routeNameOf, type SentName } from './sentNames'
import { indexOf, isWaypoint, type SolvedStop, type Stops, solved } from './stops'

export interface Solved {
  stops: Stops
  steps: Step[]
}

/**
 * Reads the order and status of the stops, and the steps of the route, from the service's response. In the directions,
 * replaces the request's names for stops with the addresses that the user knows.
 */
export default function readAnswer(
  { routeResults: [route] }: RouteSolveResult,
  stops: Stops,
  sent: readonly SentName[],
  waypointText: string,
): Solved {
  const directions = route?.directions
  const stopOf = (key: number | undefined) => stops[indexOf(stops, key ?? -1)]
  const maneuvers = (directions?.features ?? []).map((graphic, index): Maneuver => {
    const { attributes } = graphic
    const strings = (directions?.strings?.[index] ?? []).map(({ string }) => string)
    const type = attributes['maneuverType']
    if (type !== maneuverTypes.arrival && type !== maneuverTypes.departure) return { graphic, strings }
    const { text, stop } = readable(String(attributes['text'] ?? ''), sent)
    graphic.setAttributes({ ...attributes, text })
    return { graphic, strings, stop: stopOf(stop?.key) }
  })
  if (directions)
    route.routeName = directions.routeName = routeNameOf(directions.routeName ?? '', sent, waypointText)

  const placed = placesOnRoute(maneuvers)
  const seen = new Set<number>()
  const answers = (route?.stops ?? []).flatMap((answer): SolvedStop[] => {
    const name = sent.find((each) => each.name === answer?.attributes['Name'])
    const stop = stopOf(name?.key)
    if (name) answer.attributes['Name'] = name.address
    // If the route returns to the start, the first stop is listed again at the end.
    if (!name || !stop?.feature || seen.has(stop.key)) return []
    seen.add(stop.key)
    const { Status, CurbApproach, Sequence } = answer.attributes
    const place = (isWaypoint(stop) && placed.get(stop.key)) || stop.feature.geometry
    const known = { ...stop.feature.attributes, Status, Sequence }
    const attributes = CurbApproach == null ? known : { ...known, CurbApproach }
    return [{ key: stop.key, feature: new Graphic(place, null, attributes) }]
  })
  return { stops: solved(stops, answers), steps: mergeManeuvers(maneuvers) }
}

/** The points on the route where its stops are, if a maneuver starts there. */
function placesOnRoute(maneuvers: readonly Maneuver[]): Map<number, Point> {
  const places = new Map<number, Point>()
  for (const { graphic, stop } of maneuvers) {
    const { geometry } = graphic
    const start = geometry instanceof Polyline && geometry.paths[0]?.[0]
    if (stop && start) places.set(stop.key, new Point(start[0]!, start[1]!, geometry.spatialReference))
  }
  return places
}
