import type { Position } from '../../geometry/Geometry'
import { child, children, textOf } from '../xml'

export type KMLShape =
  | { type: 'point'; points: Position[] }
  | { type: 'polyline'; parts: Position[][] }
  | { type: 'polygon'; parts: Position[][] }

/** Merges all shapes of one type, so that a placemark has at most three features. */
export default function shapesIn(placemark: Element): KMLShape[] {
  const points: Position[] = []
  const lines: Position[][] = []
  const rings: Position[][] = []
  const read = (parent: Element) => {
    for (const element of parent.children) {
      switch (element.localName) {
        case 'MultiGeometry':
        case 'MultiTrack':
          read(element)
          break
        case 'Point':
          points.push(...positionsOf(textOf(element, 'coordinates')).slice(0, 1))
          break
        case 'LineString':
        case 'LinearRing':
          lines.push(positionsOf(textOf(element, 'coordinates')))
          break
        case 'Track':
          lines.push(children(element, 'coord').map((at) => at.textContent!.trim().split(/\s+/).map(Number)))
          break
        case 'Polygon': {
          const outer = child(child(element, 'outerBoundaryIs'), 'LinearRing')
          const inner = children(element, 'innerBoundaryIs').flatMap((hole) => children(hole, 'LinearRing'))
          if (outer) rings.push(wound(positionsOf(textOf(outer, 'coordinates')), true))
          for (const hole of inner) rings.push(wound(positionsOf(textOf(hole, 'coordinates')), false))
        }
      }
    }
  }
  read(placemark)
  const drawable = (part: Position[]) => part.length > 1
  return [
    ...(points.length ? [{ type: 'point' as const, points }] : []),
    ...(lines.some(drawable) ? [{ type: 'polyline' as const, parts: lines.filter(drawable) }] : []),
    ...(rings.some(drawable) ? [{ type: 'polygon' as const, parts: rings.filter(drawable) }] : []),
  ]
}

/** Makes outer rings clockwise, and holes counterclockwise. In KML, both can have any direction. */
function wound(ring: Position[], isClockwise: boolean): Position[] {
  let area = 0
  for (let i = 1; i < ring.length; i++) {
    const [from, to] = [ring[i - 1]!, ring[i]!]
    area += (to[0]! - from[0]!) * (to[1]! + from[1]!)
  }
  return area > 0 === isClockwise ? ring : ring.reverse()
}

export function positionsOf(text: string): Position[] {
  const found = text.trim().split(/\s+/)
  // Some documents have spaces within a position, others a comma after it.
  const isApart = found.some((at) => !/^[^,]+,[^,]/.test(at))
  const joined = (parts: string[]) => parts.map((part) => part.trim()).join()
  return (isApart ? joined(text.split(',')).split(/\s+/) : found)
    .map((at) => at.split(',').slice(0, 2).map(Number))
    .filter((at) => at.length === 2 && at.every(Number.isFinite))
}
