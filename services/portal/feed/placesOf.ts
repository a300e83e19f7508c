import { type Element, elementsOf, listOf, textOf } from './elements'

export type Position = [longitude: number, latitude: number]

/** A point has one part with one position. A polygon's parts are its outer ring and its holes. */
export interface Place {
  kind: 'Point' | 'Polyline' | 'Polygon'
  parts: Position[][]
}

/** The locations of an entry in all notations. Many entries repeat the same location in several. */
export default function placesOf(item: Element): Place[] {
  // Shapes are in a `where` element or directly in the entry.
  const shapes = (name: string) =>
    [item, ...elementsOf(item.where)].flatMap((parent) => elementsOf(parent[name]))
  const place =
    (kind: Place['kind']) =>
    (...parts: Position[][]): Place => ({ kind, parts })
  const [point, line, area] = [place('Point'), place('Polyline'), place('Polygon')]
  const pair = ({ lat, long }: Element) => point(positionsOf(`${textOf(lat)} ${textOf(long)}`))
  const notations: Place[][] = [
    [
      ...listOf(item.point).map((text) => point(positionsOf(text))),
      ...listOf(item.line).map((text) => line(positionsOf(text))),
      ...listOf(item.polygon).map((text) => area(positionsOf(text))),
      ...listOf(item.box).map((text) => area(boxOf(positionsOf(text)))),
    ],
    [
      ...shapes('Point').map(({ pos }) => point(positionsOf(pos))),
      ...shapes('LineString').map((shape) => line(courseOf(shape))),
      ...shapes('Polygon').map(({ exterior, interior }) =>
        area(
          ...[...elementsOf(exterior), ...elementsOf(interior)].flatMap(({ LinearRing }) =>
            elementsOf(LinearRing).map(courseOf),
          ),
        ),
      ),
      ...shapes('Envelope').map(({ lowerCorner, upperCorner }) =>
        area(boxOf(positionsOf(`${textOf(lowerCorner)} ${textOf(upperCorner)}`))),
      ),
    ],
    shapes('Point').map(pair),
    [pair(item)],
  ]
  const found: Place[] = []
  for (const places of notations) {
    const sound = places.filter(({ parts }) => parts[0]?.length)
    const known = found.slice(0, most)
    for (const place of sound) if (!known.some((other) => isSame(place, other))) found.push(place)
  }
  return found
}

/** Each location is compared with at most this many others. An entry with more is designed to keep the server busy. */
const most = 100

/** Degrees. Some notations have fewer decimals than others. */
const nearby = 0.01

function isSame(one: Place, other: Place): boolean {
  const [positions, others] = [one.parts.flat(), other.parts.flat()]
  return (
    one.kind === other.kind &&
    positions.length === others.length &&
    positions.every(([x, y], index) => Math.hypot(x - others[index][0], y - others[index][1]) < nearby)
  )
}

/** The positions of a line or ring, in a single list or in separate elements. */
function courseOf({ posList, pos }: Element): Position[] {
  return posList ? positionsOf(posList) : listOf(pos).flatMap(positionsOf)
}

/** Feeds give the latitude first. */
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
