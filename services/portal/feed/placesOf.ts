import { type Element, elementsOf, listOf, textOf } from './elements'

export type Position = [longitude: number, latitude: number]

/** A point has one part of one position, a polygon its outer ring and then its holes. */
export interface Place {
  kind: 'Point' | 'Polyline' | 'Polygon'
  parts: Position[][]
}

/** The places of an entry, in whatever ways it names them. */
export default function placesOf(item: Element): Place[] {
  // Shapes stand in an element of their own, or in the entry itself.
  const shapes = (name: string) =>
    [item, ...elementsOf(item.where)].flatMap((parent) => elementsOf(parent[name]))
  const points = [...listOf(item.point), ...shapes('Point').map((shape) => shape.pos)].map(positionsOf)
  const pairs = [item, ...shapes('Point')].map(({ lat, long }) =>
    positionsOf(`${textOf(lat)} ${textOf(long)}`),
  )
  const lines = [...listOf(item.line).map(positionsOf), ...shapes('LineString').map(courseOf)]
  const boxes = [
    ...listOf(item.box),
    ...shapes('Envelope').map(
      ({ lowerCorner, upperCorner }) => `${textOf(lowerCorner)} ${textOf(upperCorner)}`,
    ),
  ]
  const areas = [
    ...listOf(item.polygon).map((text) => [positionsOf(text)]),
    ...shapes('Polygon').map(({ exterior, interior }) =>
      [...elementsOf(exterior), ...elementsOf(interior)].flatMap(({ LinearRing }) =>
        elementsOf(LinearRing).map(courseOf),
      ),
    ),
    ...boxes.map((text) => [boxOf(positionsOf(text))]),
  ]
  const found: Place[] = [
    ...[...points, ...pairs].map((part) => ({ kind: 'Point' as const, parts: [part] })),
    ...lines.map((part) => ({ kind: 'Polyline' as const, parts: [part] })),
    ...areas.map((parts) => ({ kind: 'Polygon' as const, parts })),
  ]
  return found.filter(({ parts }) => parts[0]?.length)
}

/** The positions of a line or ring: one list, or each in an element of its own. */
function courseOf({ posList, pos }: Element): Position[] {
  return posList ? positionsOf(posList) : listOf(pos).flatMap(positionsOf)
}

/** Feeds write latitude first. */
function positionsOf(value: unknown): Position[] {
  const numbers = textOf(value)
    .split(/[\s,]+/)
    .filter(Boolean)
    .map(Number)
  if (numbers.length % 2 || !numbers.every(Number.isFinite)) return []
  return numbers.flatMap((latitude, index) => (index % 2 ? [] : [[numbers[index + 1], latitude] as Position]))
}

function boxOf([from, to]: Position[]): Position[] {
  return to ? [from, [from[0], to[1]], to, [to[0], from[1]], from] : []
}
