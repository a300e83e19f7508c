import geographic from 'geographiclib-geodesic'
import { latitudeOf } from '../images/Frame'
import { readShapes } from '../maps/drawing/shapes'

const { DISTANCE, WGS84 } = geographic.Geodesic

/** A location on a globe with a radius of 1. */
type Place = [x: number, y: number, z: number]
type Side = [from: Place, to: Place]

/** Two locations, and the angle between them as seen from the center of the globe. */
interface Gap {
  angle: number
  places?: [Place, Place]
}

const radius = 6_371_009
/** A tolerance, because the earth isn't quite a globe. */
const deviation = 0.01

/**
 * Returns for each shape whether its edge is within `distance` meters of the edge of the area. Both are in the
 * database's binary format and in Web Mercator. Between two corners, an edge takes the shortest way.
 */
export function pickNear(area: Uint8Array, shapes: Uint8Array, distance: number): boolean[] {
  const [edge] = readEdges(area)
  const angle = distance / radius
  return readEdges(shapes).map((other) => {
    const gap: Gap = { angle: angle * (1 + deviation) }
    search(edge, other, gap, angle * (1 - deviation))
    return !!gap.places && metresOf(gap.places) <= distance
  })
}
export default { pickNear }

function readEdges(shapes: Uint8Array): Sides[] {
  return readShapes(shapes, (x, y) => [x / 6378137, (latitudeOf(y) * Math.PI) / 180]).map(({ lines }) => {
    const sides: Side[] = []
    for (const line of lines) {
      let last: Place | undefined
      for (let index = 0; index < line.length; index += 2) {
        const place = placeOf(line[index], line[index + 1])
        // A point counts as a side, too.
        if (last || line.length === 2) sides.push([last ?? place, place])
        last = place
      }
    }
    return new Sides(sides, 0, sides.length)
  })
}

function placeOf(east: number, north: number): Place {
  return [Math.cos(north) * Math.cos(east), Math.cos(north) * Math.sin(east), Math.sin(north)]
}

/** Consecutive sides, and a circle on the globe that contains them. */
class Sides {
  readonly middle: Place
  readonly radius: number
  #halves?: [Sides, Sides]

  constructor(
    private all: Side[],
    private from: number,
    private to: number,
  ) {
    this.middle = all[(from + to) >> 1]?.[0] ?? [0, 0, 0]
    let farthest = 0
    for (let index = from; index < to; index++)
      for (const end of all[index]) farthest = Math.max(farthest, squareBetween(this.middle, end))
    // Only a circle smaller than half the globe is sure to contain the sides between its points. Otherwise, use the
    // whole globe. Without sides, nothing is near.
    this.radius = from === to ? -Infinity : farthest < 1.99 ? angleOf(farthest) : Math.PI
  }

  get only(): Side | undefined {
    return this.to - this.from === 1 ? this.all[this.from] : undefined
  }

  get halves(): [Sides, Sides] {
    const half = (this.from + this.to) >> 1
    return (this.#halves ??= [new Sides(this.all, this.from, half), new Sides(this.all, half, this.to)])
  }
}

/** Looks for a smaller gap than the one already found, until it is small enough. */
function search(a: Sides, b: Sides, gap: Gap, enough: number) {
  if (gap.angle <= enough || leastBetween(a, b) >= gap.angle) return
  if (a.only && b.only) return measure(a.only, b.only, gap)
  const [larger, other] = b.only || (!a.only && a.radius > b.radius) ? [a, b] : [b, a]
  const [first, second] = larger.halves
  const isInOrder = leastBetween(first, other) <= leastBetween(second, other)
  for (const half of isInOrder ? [first, second] : [second, first]) search(half, other, gap, enough)
}

function leastBetween(a: Sides, b: Sides): number {
  return angleOf(squareBetween(a.middle, b.middle)) - a.radius - b.radius
}

function measure(a: Side, b: Side, gap: Gap) {
  if (doCross(a, b)) {
    gap.angle = 0
    gap.places = [a[0], a[0]]
    return
  }
  for (const [side, ends] of [
    [a, b],
    [b, a],
  ])
    for (const end of ends) {
      const place = nearestOn(side, end)
      const angle = angleOf(squareBetween(place, end))
      if (angle < gap.angle) {
        gap.angle = angle
        gap.places = [place, end]
      }
    }
}

function doCross([a, b]: Side, [c, d]: Side): boolean {
  const [first, second] = [cross(a, b), cross(c, d)]
  if (dot(first, c) * dot(first, d) >= 0 || dot(second, a) * dot(second, b) >= 0) return false
  // Their great circles also meet on the opposite side of the globe.
  const meeting = cross(first, second)
  return (dot(meeting, a) + dot(meeting, b)) * (dot(meeting, c) + dot(meeting, d)) > 0
}

function nearestOn([from, to]: Side, place: Place): Place {
  const axis = cross(from, to)
  const share = dot(axis, place) / dot(axis, axis)
  const foot = place.map((value, index) => value - share * axis[index]) as Place
  if (dot(cross(from, foot), axis) > 0 && dot(cross(foot, to), axis) > 0) {
    const length = Math.sqrt(dot(foot, foot))
    return foot.map((value) => value / length) as Place
  }
  return squareBetween(from, place) < squareBetween(to, place) ? from : to
}

function metresOf(places: [Place, Place]): number {
  const [[south, west], [north, east]] = places.map(([x, y, z]) =>
    [Math.atan2(z, Math.hypot(x, y)), Math.atan2(y, x)].map((angle) => (angle * 180) / Math.PI),
  )
  return WGS84.Inverse(south, west, north, east, DISTANCE).s12!
}

function squareBetween(a: Place, b: Place): number {
  return (a[0] - b[0]) ** 2 + (a[1] - b[1]) ** 2 + (a[2] - b[2]) ** 2
}

/** The angle between two locations, from the square of the straight distance between them. */
function angleOf(square: number): number {
  return 2 * Math.asin(Math.min(1, Math.sqrt(square) / 2))
}

function dot(a: Place, b: Place): number {
  return a[0] * b[0] + a[1] * b[1] + a[2] * b[2]
}

function cross(a: Place, b: Place): Place {
  return [a[1] * b[2] - a[2] * b[1], a[2] * b[0] - a[0] * b[2], a[0] * b[1] - a[1] * b[0]]
}
