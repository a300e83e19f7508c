import { type Element, elementsOf, listOf, textOf } from './elements'

export type Position = [longitude: number, latitude: number]

/** A point has one part with one position. A polygon's parts are its outer ring and its holes. */
export interface FeedLocation {
  kind: 'Point' | 'Polyline' | 'Polygon'
  parts: Position[][]
}

/** The locations of an entry in all notations. Many entries repeat the same location in several. */
export default function locationsOf(item: Element): FeedLocation[] {
  // Shapes are in a `where` element or directly in the entry.
  const findShapes = (name: string) =>
    [item, ...elementsOf(item.where)].flatMap((parent) => elementsOf(parent[name]))
  const create =
    (kind: FeedLocation['kind']) =>
    (...parts: Position[][]): FeedLocation => ({ kind, parts })
  const [point, line, area] = [create('Point'), create('Polyline'), create('Polygon')]
  const readLatLong = ({ lat, long }: Element) => point(positionsOf(`${textOf(lat)} ${textOf(long)}`))
  const notations: FeedLocation[][] = [
    [
      ...listOf(item.point).map((text) => point(positionsOf(text))),
      ...listOf(item.line).map((text) => line(positionsOf(text))),
      ...listOf(item.polygon).map((text) => area(positionsOf(text))),
      ...listOf(item.box).map((text) => area(boxOf(positionsOf(text)))),
    ],
    [
      ...findShapes('Point').map(({ pos }) => point(positionsOf(pos))),
      ...findShapes('LineString').map((shape) => line(pathOf(shape))),
      ...findShapes('Polygon').map(({ exterior, interior }) =>
        area(
          ...[...elementsOf(exterior), ...elementsOf(interior)].flatMap(({ LinearRing }) =>
            elementsOf(LinearRing).map(pathOf),
          ),
        ),
      ),
      ...findShapes('Envelope').map(({ lowerCorner, upperCorner }) =>
        area(boxOf(positionsOf(`${textOf(lowerCorner)} ${textOf(upperCorner)}`))),
      ),
    ],
    findShapes('Point').map(readLatLong),
    [readLatLong(item)],
  ]
  const distinct: FeedLocation[] = []
  for (const locations of notations) {
    const valid = locations.filter(({ parts }) => parts[0]?.length)
    const compared = distinct.slice(0, maxCompared)
    for (const location of valid)
      if (!compared.some((other) => isSame(location, other))) distinct.push(location)
  }
  return distinct
}

/** Each location is compared with at most this many others. An entry with more is designed to keep the server busy. */
const maxCompared = 100

/** Degrees. Some notations have fewer decimals than others. */
const tolerance = 0.01

function isSame(location: FeedLocation, other: FeedLocation): boolean {
  const [positions, others] = [location.parts.flat(), other.parts.flat()]
  return (
    location.kind === other.kind &&
    positions.length === others.length &&
    positions.every(([x, y], index) => Math.hypot(x - others[index][0], y - others[index][1]) < tolerance)
  )
}

/** The positions of a line or ring, in a single list or in separate elements. */
function pathOf({ posList, pos }: Element): Position[] {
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
