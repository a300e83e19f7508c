import type { Position } from '../../geometry/Geometry'
import { child, children, textOf } from '../xml'

export type KMLShape =
  | { type: 'point'; points: Position[] }
  | { type: 'polyline'; parts: Position[][] }
  | { type: 'polygon'; parts: Position[][] }

/** Merges all shapes of one type, so that a placemark has at most three features. */
export default function readShapes(placemark: Element): KMLShape[] {
  const points: Position[] = []
  const lines: Position[][] = []
  const rings: Position[][] = []
  const collect = (parent: Element) => {
    for (const element of parent.children) {
      switch (element.localName) {
        case 'MultiGeometry':
        case 'MultiTrack':
          collect(element)
          break
        case 'Point':
          points.push(...parsePositions(textOf(element, 'coordinates')).slice(0, 1))
          break
        case 'LineString':
        case 'LinearRing':
          lines.push(parsePositions(textOf(element, 'coordinates')))
          break
        case 'Track':
          lines.push(
            children(element, 'coord').map((position) =>
              position.textContent!.trim().split(/\s+/).map(Number),
            ),
          )
          break
        case 'Polygon': {
          const outer = child(child(element, 'outerBoundaryIs'), 'LinearRing')
          const inner = children(element, 'innerBoundaryIs').flatMap((hole) => children(hole, 'LinearRing'))
          if (outer) rings.push(orientRing(parsePositions(textOf(outer, 'coordinates')), true))
          for (const hole of inner) rings.push(orientRing(parsePositions(textOf(hole, 'coordinates')), false))
        }
      }
    }
  }
  collect(placemark)
  const isDrawable = (part: Position[]) => part.length > 1
  return [
    ...(points.length ? [{ type: 'point' as const, points }] : []),
    ...(lines.some(isDrawable) ? [{ type: 'polyline' as const, parts: lines.filter(isDrawable) }] : []),
    ...(rings.some(isDrawable) ? [{ type: 'polygon' as const, parts: rings.filter(isDrawable) }] : []),
  ]
}

/** Makes outer rings clockwise, and holes counterclockwise. In KML, both can have any direction. */
function orientRing(ring: Position[], isClockwise: boolean): Position[] {
  let area = 0
  for (let i = 1; i < ring.length; i++) {
    const [from, to] = [ring[i - 1]!, ring[i]!]
    area += (to[0]! - from[0]!) * (to[1]! + from[1]!)
  }
  return area > 0 === isClockwise ? ring : ring.reverse()
}

export function parsePositions(text: string): Position[] {
  const parts = text.trim().split(/\s+/)
  // Some documents have spaces within a position, others a comma after it.
  const hasSpaces = parts.some((position) => !/^[^,]+,[^,]/.test(position))
  const joinParts = (parts: string[]) => parts.map((part) => part.trim()).join()
  return (hasSpaces ? joinParts(text.split(',')).split(/\s+/) : parts)
    .map((position) => position.split(',').slice(0, 2).map(Number))
    .filter((position) => position.length === 2 && position.every(Number.isFinite))
}
