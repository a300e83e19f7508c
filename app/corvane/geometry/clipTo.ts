import type Geometry from './Geometry'
import type { Position } from './Geometry'
import { intersect } from './geometryEngine'
import Polygon from './Polygon'
import Polyline from './Polyline'
import { liesWithin } from './rings'

/** Cuts many lines and areas to one area. Within a round one, most lie inside and need no cutting. */
export default function clipTo(area: Polygon): (geometry: Geometry) => Geometry | null {
  const isRound = area.rings.length === 1 && turnsOneWay(area.rings[0]!)
  const isInside = (corner: Position) => liesWithin(corner as [number, number], area.rings)
  return (geometry) => (isRound && cornersOf(geometry).every(isInside) ? geometry : intersect(geometry, area))
}

/** None of what a straight line between two of its places leaves out. */
function turnsOneWay(ring: Position[]): boolean {
  const turns = [...ring.slice(2), ring[1]!].map(([x, y], index) => {
    const [from, over] = [ring[index]!, ring[index + 1]!]
    return Math.sign((over[0]! - from[0]!) * (y! - over[1]!) - (over[1]! - from[1]!) * (x! - over[0]!))
  })
  return turns.every((turn) => turn >= 0) || turns.every((turn) => turn <= 0)
}

function cornersOf(geometry: Geometry): Position[] {
  if (geometry instanceof Polygon) return geometry.rings.flat()
  return geometry instanceof Polyline ? geometry.paths.flat() : []
}
