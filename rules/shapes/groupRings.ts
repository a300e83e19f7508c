import { isBeside, signedArea } from './rings'

type Place = number[]
type Pair = [number, number]
type Box = Record<'xmin' | 'ymin' | 'xmax' | 'ymax', number>
type Spend = (steps: number) => void

/**
 * Groups rings by polygon, each with its outline first. A ring inside an odd number of others is a hole, because not
 * all programs draw holes in the opposite direction to the outline. Only if rings cross, or a polygon fills a hole,
 * does the direction decide.
 */
export default function groupRings(rings: Place[][], spend: Spend = () => {}): Place[][][] {
  if (rings.length < 2) return rings.map((ring) => [ring])
  const known = rings.map((ring) => describe(ring, spend))
  const bySize = known.toSorted((a, b) => a.size - b.size)
  const largest = bySize.at(-1)!
  findNear(known, spend)
  // The same ring can occur twice, so a container has to be larger.
  for (const larger of bySize)
    for (const one of larger.near)
      if (larger.size * (1 - 1e-9) > one.size && larger.holds(one.places[0]!)) one.around.push(larger)
  const isHole = (one: Known) => {
    const isWithin = one.around.length % 2 > 0
    const runsBack = one.isClockwise !== largest.isClockwise
    const isToldByTurn = (other: Known) => (isWithin && fills(one, other)) || cross(one, other)
    return isWithin !== runsBack && one.near.some(isToldByTurn) ? runsBack : isWithin
  }
  const holes = known.filter(isHole)
  const areHoles = new Set(holes)
  const outlines = bySize.filter((one) => !areHoles.has(one))
  const polygons = new Map(outlines.map((one) => [one, [one.ring]]))
  for (const hole of holes) {
    const owner =
      hole.around.find((one) => !areHoles.has(one)) ?? outlines.find(({ holds }) => hole.places.some(holds))
    if (owner) polygons.get(owner)!.push(hole.ring)
    else polygons.set(hole, [hole.ring])
  }
  return [...polygons.values()]
}

interface Known {
  ring: Place[]
  size: number
  isClockwise: boolean
  box: Box
  /** Some points just inside the ring. */
  places: Place[]
  holds(place: Place): boolean
  /** Rings whose boxes overlap its own. */
  near: Known[]
  /** Larger rings that contain it, smallest first. */
  around: Known[]
}

function describe(ring: Place[], spend: Spend): Known {
  const area = signedArea(ring)
  const box = boxOf(ring)
  let sidesAt: ReturnType<typeof sidesByHeight> | undefined
  const holds = (place: Place) => {
    spend(1)
    const [x, y] = place as Pair
    if (x < box.xmin || x > box.xmax || y < box.ymin || y > box.ymax) return false
    sidesAt ??= sidesByHeight(ring, box, spend)
    const sides = sidesAt(place)
    spend(sides.length)
    return sides.filter((end) => isBeside(place, ring[end]!, ring.at(end - 1)!)).length % 2 > 0
  }
  return {
    ring,
    size: Math.abs(area),
    isClockwise: area <= 0,
    box,
    places: placesIn(ring, area <= 0),
    holds,
    near: [],
    around: [],
  }
}

/**
 * Finds the rings whose boxes overlap. Goes from west to east in strips, because some areas have thousands of parts.
 */
function findNear(known: Known[], spend: Spend) {
  const whole = boxOf(
    known.flatMap(({ box: { xmin, ymin, xmax, ymax } }) => [
      [xmin, ymin],
      [xmax, ymax],
    ]),
  )
  const last = Math.floor(Math.sqrt(known.length))
  const stripOf = stripsOf(whole, last)
  const strips = Array.from({ length: last + 1 }, (): Known[] => [])
  for (const one of known.toSorted((a, b) => a.box.xmin - b.box.xmin)) {
    const end = stripOf(one.box.ymax)
    for (let strip = stripOf(one.box.ymin); strip <= end; strip++) {
      const open = strips[strip]!.filter(({ box }) => box.xmax >= one.box.xmin)
      spend(strips[strip]!.length)
      for (const other of open) {
        const south = Math.max(one.box.ymin, other.box.ymin)
        // Rings that overlap in several strips count once.
        if (south > Math.min(one.box.ymax, other.box.ymax) || stripOf(south) !== strip) continue
        // Storing a pair takes longer than checking it.
        spend(10)
        one.near.push(other)
        other.near.push(one)
      }
      strips[strip] = [...open, one]
    }
  }
}

function cross(one: Known, other: Known): boolean {
  const isPartOf = ({ places: [first, ...places] }: Known, { holds }: Known) => {
    const isIn = holds(first!)
    return places.some((place) => holds(place) !== isIn)
  }
  return isPartOf(one, other) || isPartOf(other, one)
}

/** Whether one ring is a hole and the other the polygon that fills it: the same ring in the opposite direction. */
function fills(one: Known, other: Known): boolean {
  const isAsLarge = Math.abs(one.size - other.size) <= one.size * 1e-9
  return isAsLarge && one.isClockwise !== other.isClockwise && one.places.some(other.holds)
}

/** How many sides of a ring are checked. */
const tries = 16

/** Points next to some sides, near their start. Corners themselves don't help, because rings that touch share them. */
function placesIn(ring: Place[], isClockwise: boolean): Place[] {
  // The same corner can occur twice in a row.
  const isSide = (from: Place, to = from) => from[0] !== to[0] || from[1] !== to[1]
  const starts = ring.flatMap((from, index) => (isSide(from, ring[index + 1]) ? index : []))
  if (!starts.length) return ring.slice(0, 1)
  const step = Math.ceil(starts.length / tries)
  const inwards = isClockwise ? 1e-5 : -1e-5
  return starts
    .filter((_, index) => index % step === 0)
    .map((index) => {
      const [[x, y], [toX, toY]] = [ring[index], ring[index + 1]] as [Pair, Pair]
      return [x + (toX - x) / 100 + (toY - y) * inwards, y + (toY - y) / 100 - (toX - x) * inwards]
    })
}

/** Sorts a ring's sides into strips, so that a point is compared only with the sides at its height. */
function sidesByHeight(ring: Place[], box: Box, spend: Spend) {
  const last = Math.floor(4 * Math.sqrt(ring.length))
  const stripOf = stripsOf(box, last)
  const strips = Array.from({ length: last + 1 }, (): number[] => [])
  for (let end = 0; end < ring.length; end++) {
    const [from, to] = [stripOf(ring.at(end - 1)![1]!), stripOf(ring[end]![1]!)]
    spend(Math.abs(to - from))
    for (let strip = Math.min(from, to); strip <= Math.max(from, to); strip++) strips[strip]!.push(end)
  }
  return (place: Place) => strips[stripOf(place[1]!)] ?? []
}

const stripsOf =
  ({ ymin, ymax }: Box, last: number) =>
  (y: number) =>
    Math.floor(last * ((y - ymin) / (ymax - ymin))) || 0

function boxOf(ring: Place[]): Box {
  const box = { xmin: Infinity, ymin: Infinity, xmax: -Infinity, ymax: -Infinity }
  for (const [x, y] of ring as Pair[]) {
    if (x < box.xmin) box.xmin = x
    if (y < box.ymin) box.ymin = y
    if (x > box.xmax) box.xmax = x
    if (y > box.ymax) box.ymax = y
  }
  return box
}
