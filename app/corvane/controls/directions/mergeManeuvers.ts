import Polyline from '../../geometry/Polyline'
import Graphic from '../../graphic'
import { isWaypoint, type ListedStop } from './stops'

/** One instruction of the route service, with its line on the map. */
export interface Maneuver {
  graphic: Graphic
  /** The strings in its text to show in bold. */
  strings: readonly string[]
  /** The stop where it starts or ends. */
  stop?: ListedStop
}

/** A step of the directions: one maneuver, or several that were only separated by waypoints. */
export interface Step extends Maneuver {
  /** The original maneuvers, which the map draws separately. */
  parts: Maneuver[]
}

export const maneuverTypes = {
  arrival: 'corvaneDMTStop',
  departure: 'corvaneDMTDepart',
  straight: 'corvaneDMTStraight',
}

/**
 * Merges maneuvers at waypoints, where the user doesn't stop. Going straight on after a waypoint belongs to the
 * maneuver before it.
 */
export default function mergeManeuvers(maneuvers: readonly Maneuver[]): Step[] {
  const steps: Step[] = []
  let departure: Maneuver | null = null
  for (const maneuver of maneuvers) {
    const last = steps.at(-1)
    const type = maneuver.graphic.attributes['maneuverType']
    if (isWaypoint(maneuver.stop)) {
      if (type === maneuverTypes.arrival && last) absorb(last, maneuver)
      else departure = maneuver
    } else if (departure && last && type === maneuverTypes.straight) {
      absorb(last, departure, maneuver)
      departure = null
    } else {
      const parts = departure ? [departure, maneuver] : [maneuver]
      steps.push({ ...maneuver, graphic: joinManeuvers(parts, maneuver), parts })
      departure = null
    }
  }
  return steps
}

function absorb(step: Step, ...maneuvers: Maneuver[]): void {
  step.graphic = joinManeuvers([step, ...maneuvers], step)
  step.parts.push(...maneuvers)
}

/** Joins the lines of several maneuvers, and adds up their lengths and times. The rest comes from the leading one. */
function joinManeuvers(maneuvers: readonly Maneuver[], leading: Maneuver): Graphic {
  const sum = (name: string) =>
    maneuvers.reduce((total, { graphic }) => total + Number(graphic.attributes[name] ?? 0), 0)
  const lines = maneuvers.flatMap(({ graphic }) =>
    graphic.geometry instanceof Polyline ? graphic.geometry : [],
  )
  const positions = lines.flatMap(({ paths }) => paths.flat())
  const path = positions.filter(([x, y], i) => !i || x !== positions[i - 1]![0] || y !== positions[i - 1]![1])
  const line =
    lines[0] && new Polyline({ paths: [path], spatialReference: lines[0].spatialReference.toJson() })
  const attributes = { ...leading.graphic.attributes, length: sum('length'), time: sum('time') }
  return new Graphic(line ?? null, null, attributes)
}
