import { isLeftOfSide, signedArea } from './rings'

type Point = number[]
type Pair = [number, number]
type Box = Record<'xmin' | 'ymin' | 'xmax' | 'ymax', number>
type CountSteps = (steps: number) => void

/**
 * Groups rings by polygon, each with its outline first. A ring inside an odd number of others is a hole, because not
 * all programs draw holes in the opposite direction to the outline. Only if rings cross, or a polygon fills a hole,
 * does the direction decide.
 */
export default function groupRings(rings: Point[][], countSteps: CountSteps = () => {}): Point[][][] {
  if (rings.length < 2) return rings.map((ring) => [ring])
  const ringInfos = rings.map((ring) => describe(ring, countSteps))
  const bySize = ringInfos.toSorted((a, b) => a.size - b.size)
  const largest = bySize.at(-1)!
  findOverlapping(ringInfos, countSteps)
  // The same ring can occur twice, so a container has to be larger.
  for (const larger of bySize)
    for (const smaller of larger.overlapping)
      if (larger.size * (1 - 1e-9) > smaller.size && larger.contains(smaller.samplePoints[0]!))
        smaller.containers.push(larger)
  const isHole = (info: RingInfo) => {
    const isWithin = info.containers.length % 2 > 0
    const isReversed = info.isClockwise !== largest.isClockwise
    const isDecidedByDirection = (other: RingInfo) => (isWithin && fills(info, other)) || cross(info, other)
    return isWithin !== isReversed && info.overlapping.some(isDecidedByDirection) ? isReversed : isWithin
  }
  const holes = ringInfos.filter(isHole)
  const holeSet = new Set(holes)
  const outlines = bySize.filter((info) => !holeSet.has(info))
  const polygons = new Map(outlines.map((info) => [info, [info.ring]]))
  for (const hole of holes) {
    const owner =
      hole.containers.find((info) => !holeSet.has(info)) ??
      outlines.find(({ contains }) => hole.samplePoints.some(contains))
    if (owner) polygons.get(owner)!.push(hole.ring)
    else polygons.set(hole, [hole.ring])
  }
  return [...polygons.values()]
}

interface RingInfo {
  ring: Point[]
  size: number
  isClockwise: boolean
  box: Box
  /** Some points just inside the ring. */
  samplePoints: Point[]
  contains(point: Point): boolean
  /** Rings whose boxes overlap its own. */
  overlapping: RingInfo[]
  /** Larger rings that contain it, smallest first. */
  containers: RingInfo[]
}

function describe(ring: Point[], countSteps: CountSteps): RingInfo {
  const area = signedArea(ring)
  const box = boxOf(ring)
  let sidesAt: ReturnType<typeof createSideFinder> | undefined
  const contains = (point: Point) => {
    countSteps(1)
    const [x, y] = point as Pair
    if (x < box.xmin || x > box.xmax || y < box.ymin || y > box.ymax) return false
    sidesAt ??= createSideFinder(ring, box, countSteps)
    const sides = sidesAt(point)
    countSteps(sides.length)
    return sides.filter((end) => isLeftOfSide(point, ring[end]!, ring.at(end - 1)!)).length % 2 > 0
  }
  return {
    ring,
    size: Math.abs(area),
    isClockwise: area <= 0,
    box,
    samplePoints: createSamplePoints(ring, area <= 0),
    contains,
    overlapping: [],
    containers: [],
  }
}

/**
 * Finds the rings whose boxes overlap. Goes from west to east in strips, because some areas have thousands of parts.
 */
function findOverlapping(ringInfos: RingInfo[], countSteps: CountSteps) {
  const fullBox = boxOf(
    ringInfos.flatMap(({ box: { xmin, ymin, xmax, ymax } }) => [
      [xmin, ymin],
      [xmax, ymax],
    ]),
  )
  const lastStrip = Math.floor(Math.sqrt(ringInfos.length))
  const stripOf = createStripFinder(fullBox, lastStrip)
  const strips = Array.from({ length: lastStrip + 1 }, (): RingInfo[] => [])
  for (const info of ringInfos.toSorted((a, b) => a.box.xmin - b.box.xmin)) {
    const end = stripOf(info.box.ymax)
    for (let strip = stripOf(info.box.ymin); strip <= end; strip++) {
      const active = strips[strip]!.filter(({ box }) => box.xmax >= info.box.xmin)
      countSteps(strips[strip]!.length)
      for (const other of active) {
        const south = Math.max(info.box.ymin, other.box.ymin)
        // Rings that overlap in several strips count once.
        if (south > Math.min(info.box.ymax, other.box.ymax) || stripOf(south) !== strip) continue
        // Storing a pair takes longer than checking it.
        countSteps(10)
        info.overlapping.push(other)
        other.overlapping.push(info)
      }
      strips[strip] = [...active, info]
    }
  }
}

function cross(one: RingInfo, other: RingInfo): boolean {
  const isPartlyIn = ({ samplePoints: [first, ...samplePoints] }: RingInfo, { contains }: RingInfo) => {
    const isIn = contains(first!)
    return samplePoints.some((point) => contains(point) !== isIn)
  }
  return isPartlyIn(one, other) || isPartlyIn(other, one)
}

/** Whether one ring is a hole and the other the polygon that fills it: the same ring in the opposite direction. */
function fills(one: RingInfo, other: RingInfo): boolean {
  const hasSameSize = Math.abs(one.size - other.size) <= one.size * 1e-9
  return hasSameSize && one.isClockwise !== other.isClockwise && one.samplePoints.some(other.contains)
}

/** How many sides of a ring are checked. */
const maxSamples = 16

/** Points next to some sides, near their start. Corners themselves don't help, because rings that touch share them. */
function createSamplePoints(ring: Point[], isClockwise: boolean): Point[] {
  // The same corner can occur twice in a row.
  const isSide = (from: Point, to = from) => from[0] !== to[0] || from[1] !== to[1]
  const starts = ring.flatMap((from, index) => (isSide(from, ring[index + 1]) ? index : []))
  if (!starts.length) return ring.slice(0, 1)
  const step = Math.ceil(starts.length / maxSamples)
  const inward = isClockwise ? 1e-5 : -1e-5
  return starts
    .filter((_, index) => index % step === 0)
    .map((index) => {
      const [[x, y], [toX, toY]] = [ring[index], ring[index + 1]] as [Pair, Pair]
      return [x + (toX - x) / 100 + (toY - y) * inward, y + (toY - y) / 100 - (toX - x) * inward]
    })
}

/** Returns a function that finds the sides at a point's height, so that the point is compared only with those. */
function createSideFinder(ring: Point[], box: Box, countSteps: CountSteps) {
  const lastStrip = Math.floor(4 * Math.sqrt(ring.length))
  const stripOf = createStripFinder(box, lastStrip)
  const strips = Array.from({ length: lastStrip + 1 }, (): number[] => [])
  for (let end = 0; end < ring.length; end++) {
    const [from, to] = [stripOf(ring.at(end - 1)![1]!), stripOf(ring[end]![1]!)]
    countSteps(Math.abs(to - from))
    for (let strip = Math.min(from, to); strip <= Math.max(from, to); strip++) strips[strip]!.push(end)
  }
  return (point: Point) => strips[stripOf(point[1]!)] ?? []
}

const createStripFinder =
  ({ ymin, ymax }: Box, lastStrip: number) =>
  (y: number) =>
    Math.floor(lastStrip * ((y - ymin) / (ymax - ymin))) || 0

function boxOf(ring: Point[]): Box {
  const box = { xmin: Infinity, ymin: Infinity, xmax: -Infinity, ymax: -Infinity }
  for (const [x, y] of ring as Pair[]) {
    if (x < box.xmin) box.xmin = x
    if (y < box.ymin) box.ymin = y
    if (x > box.xmax) box.xmax = x
    if (y > box.ymax) box.ymax = y
  }
  return box
}
