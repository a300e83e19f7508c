import geographic from 'geographiclib-geodesic'
import { latitudeOf } from '../images/Frame'
import { readShapes } from '../maps/drawing/shapes'

const { DISTANCE, WGS84 } = geographic.Geodesic

/** A location on a globe with a radius of 1. */
type GlobePoint = [x: number, y: number, z: number]
type Side = [from: GlobePoint, to: GlobePoint]

/** Two locations, and the angle between them as seen from the center of the globe. */
interface Gap {
  angle: number
  points?: [GlobePoint, GlobePoint]
}

const earthRadius = 6_371_009
/** A tolerance, because the earth isn't quite a globe. */
const tolerance = 0.01

/**
 * Returns for each shape whether its edge is within `distance` meters of the edge of the area. Both are in the
 * database's binary format and in Web Mercator. Between two corners, an edge takes the shortest way.
 */
export function pickNear(area: Uint8Array, shapes: Uint8Array, distance: number): boolean[] {
  const [edge] = readEdges(area)
  const angle = distance / earthRadius
  return readEdges(shapes).map((other) => {
    const gap: Gap = { angle: angle * (1 + tolerance) }
    narrowGap(edge, other, gap, angle * (1 - tolerance))
    return !!gap.points && distanceBetween(gap.points) <= distance
  })
}
export default { pickNear }

function readEdges(shapes: Uint8Array): SideGroup[] {
  return readShapes(shapes, (x, y) => [x / 6378137, (latitudeOf(y) * Math.PI) / 180]).map(({ lines }) => {
    const sides: Side[] = []
    for (const line of lines) {
      let previous: GlobePoint | undefined
      for (let index = 0; index < line.length; index += 2) {
        const point = toGlobePoint(line[index], line[index + 1])
        // A point counts as a side, too.
        if (previous || line.length === 2) sides.push([previous ?? point, point])
        previous = point
      }
    }
    return new SideGroup(sides, 0, sides.length)
  })
}

function toGlobePoint(longitude: number, latitude: number): GlobePoint {
  return [
    Math.cos(latitude) * Math.cos(longitude),
    Math.cos(latitude) * Math.sin(longitude),
    Math.sin(latitude),
  ]
}

/** Consecutive sides, and a circle on the globe that contains them. */
class SideGroup {
  readonly center: GlobePoint
  readonly radius: number
  #halves?: [SideGroup, SideGroup]

  constructor(
    private sides: Side[],
    private from: number,
    private to: number,
  ) {
    this.center = sides[(from + to) >> 1]?.[0] ?? [0, 0, 0]
    let maxSquaredDistance = 0
    for (let index = from; index < to; index++)
      for (const end of sides[index])
        maxSquaredDistance = Math.max(maxSquaredDistance, squaredDistanceBetween(this.center, end))
    // Only a circle smaller than half the globe is sure to contain the sides between its points. Otherwise, use the
    // whole globe. Without sides, nothing is near.
    this.radius = from === to ? -Infinity : maxSquaredDistance < 1.99 ? angleOf(maxSquaredDistance) : Math.PI
  }

  get singleSide(): Side | undefined {
    return this.to - this.from === 1 ? this.sides[this.from] : undefined
  }

  get halves(): [SideGroup, SideGroup] {
    const half = (this.from + this.to) >> 1
    return (this.#halves ??= [
      new SideGroup(this.sides, this.from, half),
      new SideGroup(this.sides, half, this.to),
    ])
  }
}

/** Looks for a smaller gap than the one already found, until it is small enough. */
function narrowGap(a: SideGroup, b: SideGroup, gap: Gap, targetAngle: number) {
  if (gap.angle <= targetAngle || minAngleBetween(a, b) >= gap.angle) return
  if (a.singleSide && b.singleSide) return measure(a.singleSide, b.singleSide, gap)
  const [larger, other] = b.singleSide || (!a.singleSide && a.radius > b.radius) ? [a, b] : [b, a]
  const [first, second] = larger.halves
  const isInOrder = minAngleBetween(first, other) <= minAngleBetween(second, other)
  for (const half of isInOrder ? [first, second] : [second, first]) narrowGap(half, other, gap, targetAngle)
}

function minAngleBetween(a: SideGroup, b: SideGroup): number {
  return angleOf(squaredDistanceBetween(a.center, b.center)) - a.radius - b.radius
}

function measure(a: Side, b: Side, gap: Gap) {
  if (doCross(a, b)) {
    gap.angle = 0
    gap.points = [a[0], a[0]]
    return
  }
  for (const [side, ends] of [
    [a, b],
    [b, a],
  ])
    for (const end of ends) {
      const point = nearestPointOn(side, end)
      const angle = angleOf(squaredDistanceBetween(point, end))
      if (angle < gap.angle) {
        gap.angle = angle
        gap.points = [point, end]
      }
    }
}

function doCross([a, b]: Side, [c, d]: Side): boolean {
  const [first, second] = [cross(a, b), cross(c, d)]
  if (dot(first, c) * dot(first, d) >= 0 || dot(second, a) * dot(second, b) >= 0) return false
  // Their great circles also meet on the opposite side of the globe.
  const intersection = cross(first, second)
  return (dot(intersection, a) + dot(intersection, b)) * (dot(intersection, c) + dot(intersection, d)) > 0
}

function nearestPointOn([from, to]: Side, point: GlobePoint): GlobePoint {
  const axis = cross(from, to)
  const fraction = dot(axis, point) / dot(axis, axis)
  const projected = point.map((value, index) => value - fraction * axis[index]) as GlobePoint
  if (dot(cross(from, projected), axis) > 0 && dot(cross(projected, to), axis) > 0) {
    const length = Math.sqrt(dot(projected, projected))
    return projected.map((value) => value / length) as GlobePoint
  }
  return squaredDistanceBetween(from, point) < squaredDistanceBetween(to, point) ? from : to
}

function distanceBetween(points: [GlobePoint, GlobePoint]): number {
  const [[south, west], [north, east]] = points.map(([x, y, z]) =>
    [Math.atan2(z, Math.hypot(x, y)), Math.atan2(y, x)].map((angle) => (angle * 180) / Math.PI),
  )
  return WGS84.Inverse(south, west, north, east, DISTANCE).s12!
}

function squaredDistanceBetween(a: GlobePoint, b: GlobePoint): number {
  return (a[0] - b[0]) ** 2 + (a[1] - b[1]) ** 2 + (a[2] - b[2]) ** 2
}

/** The angle between two locations, from the square of the straight distance between them. */
function angleOf(squaredDistance: number): number {
  return 2 * Math.asin(Math.min(1, Math.sqrt(squaredDistance) / 2))
}

function dot(a: GlobePoint, b: GlobePoint): number {
  return a[0] * b[0] + a[1] * b[1] + a[2] * b[2]
}

function cross(a: GlobePoint, b: GlobePoint): GlobePoint {
  return [a[1] * b[2] - a[2] * b[1], a[2] * b[0] - a[0] * b[2], a[0] * b[1] - a[1] * b[0]]
}
