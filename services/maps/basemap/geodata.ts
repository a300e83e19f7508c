import { readFileSync } from 'node:fs'
import { createRequire } from 'node:module'
import { neighbors } from 'topojson-client'
import type { GeometryCollection, MultiPolygon, Polygon, Topology } from 'topojson-specification'
import { boundsOf } from '../drawing/shapes'
import { greatLakes, islands } from './lakes'
import simplify, { type Line } from './simplify'

type NamedShapes = GeometryCollection<{ name: string }>
type Atlas = Topology<Record<string, NamedShapes>>

/** A line and its bounding box. The world extends from 0 to 1 in both directions, and y points down. */
export interface BoxedLine {
  line: Line
  box: Box
}
export type Box = [left: number, top: number, right: number, bottom: number]

export interface Area {
  name: string
  rings: BoxedLine[]
}

/** What a level draws, simplified so little that nobody notices. */
export interface Detail {
  land: BoxedLine[]
  coasts: BoxedLine[]
  borders: BoxedLine[]
  states: BoxedLine[]
  counties: BoxedLine[]
  /** Lakes, the land around them that is drawn again on top, and its shores. */
  lakes: BoxedLine[]
  lakeLand: BoxedLine[]
  lakeShores: BoxedLine[]
}

const { resolve } = createRequire(import.meta.url)
const maxLatitude = 85.0511287798066
/** From this level, the data is drawn without simplification. */
export const fullDetailLevel = 8

export function toWorld(longitude: number, latitude: number): [number, number] {
  const clamped = Math.max(-maxLatitude, Math.min(maxLatitude, latitude))
  const y = Math.log(Math.tan(Math.PI / 4 + (clamped * Math.PI) / 360))
  return [longitude / 360 + 0.5, 0.5 - y / (2 * Math.PI)]
}

export function toDegrees([x, y]: ArrayLike<number> & Iterable<number>): [
  longitude: number,
  latitude: number,
] {
  return [(x - 0.5) * 360, (360 / Math.PI) * Math.atan(Math.exp((1 - 2 * y) * Math.PI)) - 90]
}

let world: ReturnType<typeof readWorld> | undefined
const details = new Map<number, Detail>()

/** Computes the data of each level once, so that tiles need no queries. */
export function detailOf(level: number): Detail {
  const key = Math.min(level, fullDetailLevel)
  let detail = details.get(key)
  if (!detail) {
    world ??= readWorld()
    detail = createDetail(world, key)
    details.set(key, detail)
  }
  return detail
}

export function countries(): Area[] {
  world ??= readWorld()
  return areasOf(world.countries, 'countries', 1 / 256 / 2 ** 4)
}

export function states(): Area[] {
  world ??= readWorld()
  return areasOf(world.unitedStates, 'states', 1 / 256 / 2 ** 5)
}

const groups = new Map<number, BoxedLine[][]>()

/** Divides the countries into one group for each color, so that neighbors have different colors. */
export function countryGroups(level: number, count: number): BoxedLine[][] {
  const key = Math.min(level, fullDetailLevel)
  let grouped = groups.get(key)
  if (!grouped) {
    world ??= readWorld()
    const { atlas, arcs } = world.countries
    const { geometries } = atlas.objects.countries
    const lines = simplifyArcs(key, arcs)
    // Areas that touch themselves are listed as their own neighbors.
    const neighborLists = neighbors(geometries).map((list, area) => list.filter((other) => other !== area))
    const groupIndexes = assignGroups(neighborLists, count)
    grouped = Array.from({ length: count }, (_, index) =>
      geometries
        .filter((_, country) => groupIndexes[country] === index)
        .flatMap((geometry) => ringsOf(geometry as Polygon, lines))
        .flatMap(repeatAtDateLine),
    )
    groups.set(key, grouped)
  }
  return grouped
}

/** Assigns a group to each area, so that neighbors are in different ones. The groups grow evenly. */
function assignGroups(neighborLists: number[][], count: number): number[] {
  const sizes = new Array<number>(count).fill(0)
  const assignedGroups: number[] = []
  // The area with the most neighbors goes first.
  const order = [...neighborLists.keys()].sort((a, b) => neighborLists[b].length - neighborLists[a].length)
  for (const area of order) {
    const usedGroups = new Set(neighborLists[area].map((other) => assignedGroups[other]))
    const free = [...sizes.keys()].filter((index) => !usedGroups.has(index))
    const smallest = (free.length ? free : [0]).reduce((a, b) => (sizes[b] < sizes[a] ? b : a))
    assignedGroups[area] = smallest
    sizes[smallest]++
  }
  return assignedGroups
}

function readWorld() {
  return {
    countries: decode(read('world-atlas/countries-10m.json')),
    unitedStates: decode(read('us-atlas/counties-10m.json')),
  }
}

function read(file: string): Atlas {
  return JSON.parse(readFileSync(resolve(file), 'utf8'))
}

interface Decoded {
  atlas: Atlas
  arcs: Line[]
}

/** The files store arcs as steps on a grid of degrees. */
function decode(atlas: Atlas): Decoded {
  const { scale, translate } = atlas.transform!
  const arcs = atlas.arcs.map((arc) => {
    const line = new Float64Array(arc.length * 2)
    let [x, y] = [0, 0]
    arc.forEach(([dx, dy], i) => {
      x += dx
      y += dy
      line.set(toWorld(x * scale[0] + translate[0], y * scale[1] + translate[1]), 2 * i)
    })
    return unwrapLine(line)
  })
  // Drop the original arcs, which take ten times as much memory.
  return { atlas: { ...atlas, arcs: [] }, arcs }
}

/** Continues a line outside the world at the date line, instead of jumping to the other side. */
function unwrapLine(line: Line): Line {
  for (let i = 2; i < line.length; i += 2) line[i] -= Math.round(line[i] - line[i - 2])
  return line
}

function createDetail({ countries, unitedStates }: ReturnType<typeof readWorld>, level: number): Detail {
  const pixel = 1 / 256 / 2 ** level
  const arcs = simplifyArcs(level, countries.arcs)
  const stateArcs = simplifyArcs(level, unitedStates.arcs)
  const uses = countUses(countries, 'countries')
  const stateUses = countUses(unitedStates, 'states')
  const countyUses = countUses(unitedStates, 'counties')
  const pick = (lines: Line[], matches: (arc: number) => boolean) =>
    lines.filter((_, arc) => matches(arc)).flatMap(repeatAtDateLine)
  return {
    land: countries.atlas.objects.land.geometries
      .flatMap((geometry) => ringsOf(geometry as Polygon, arcs))
      .flatMap(repeatAtDateLine)
      .filter(
        ({ box }) => level === fullDetailLevel || (box[2] - box[0]) * (box[3] - box[1]) > 0.6 * pixel * pixel,
      ),
    coasts: pick(arcs, (arc) => uses[arc] === 1),
    borders: pick(arcs, (arc) => uses[arc] > 1),
    states: pick(stateArcs, (arc) => stateUses[arc] > 1),
    counties: pick(stateArcs, (arc) => countyUses[arc] > 1 && !stateUses[arc]),
    ...lakesWithin(unitedStates, stateArcs, (arc) => stateUses[arc] === 1),
  }
}

function simplifyArcs(level: number, arcs: Line[]): Line[] {
  return level === fullDetailLevel ? arcs : arcs.map((arc) => simplify(arc, 0.35 / 256 / 2 ** level))
}

function lakesWithin({ atlas }: Decoded, arcs: Line[], isShore: (arc: number) => boolean) {
  const lakes = withBox(lineOf(greatLakes))
  const land = islands.map((island) => withBox(lineOf([...island, island[0]])))
  const mainland = atlas.objects.nation.geometries
    .flatMap((geometry) => ringsOf(geometry as Polygon, arcs))
    .map(withBox)
    .filter(
      ({ box }) =>
        box[0] < lakes.box[2] && box[2] > lakes.box[0] && box[1] < lakes.box[3] && box[3] > lakes.box[1],
    )
  const shores = arcs.filter((line, arc) => {
    const middleIndex = (line.length >> 2) * 2
    return isShore(arc) && contains(lakes.line, line[middleIndex], line[middleIndex + 1])
  })
  return { lakes: [lakes], lakeLand: [...mainland, ...land], lakeShores: [...shores.map(withBox), ...land] }
}

function lineOf(points: [number, number][]): Line {
  return Float64Array.from(points.flatMap(([longitude, latitude]) => toWorld(longitude, latitude)))
}

export function contains(ring: Line, x: number, y: number): boolean {
  let inside = false
  for (let i = 0, j = ring.length - 2; i < ring.length; j = i, i += 2) {
    const [ax, ay, bx, by] = [ring[j], ring[j + 1], ring[i], ring[i + 1]]
    if (ay > y !== by > y && x < ((bx - ax) * (y - ay)) / (by - ay) + ax) inside = !inside
  }
  return inside
}

/** Counts the areas that use each arc. An arc of two areas is their border, and an arc of one area is a coast. */
function countUses({ atlas, arcs }: Decoded, name: string): Uint8Array {
  const uses = new Uint8Array(arcs.length)
  for (const geometry of atlas.objects[name].geometries) {
    for (const arc of arcsOf(geometry as Polygon).flat()) uses[arc < 0 ? ~arc : arc]++
  }
  return uses
}

function arcsOf(geometry: Polygon | MultiPolygon): number[][] {
  return geometry.type === 'Polygon' ? geometry.arcs : (geometry.arcs?.flat() ?? [])
}

function ringsOf(geometry: Polygon | MultiPolygon, arcs: Line[]): Line[] {
  return arcsOf(geometry).map((ring) => {
    const parts = ring.map((arc) => (arc < 0 ? reverse(arcs[~arc]) : arcs[arc]))
    const length = parts.reduce((sum, part) => sum + part.length, 0)
    const line = new Float64Array(length + 4)
    let end = 0
    for (const part of parts) {
      line.set(part, end)
      end += part.length
    }
    unwrapLine(line.subarray(0, length))
    const isAroundPole = Math.abs(line[length - 2] - line[0]) > 0.5
    // Land around the pole doesn't end there, so its ring is closed below the edge of the world.
    line.set(
      isAroundPole ? [line[length - 2], 1.5, line[0], 1.5] : [line[0], line[1], line[0], line[1]],
      length,
    )
    return line
  })
}

function reverse(line: Line): Line {
  const reversed = new Float64Array(line.length)
  for (let i = 0; i < line.length; i += 2) {
    reversed[i] = line[line.length - 2 - i]
    reversed[i + 1] = line[line.length - 1 - i]
  }
  return reversed
}

function areasOf(decoded: Decoded, name: string, tolerance: number): Area[] {
  const arcs = decoded.arcs.map((arc) => simplify(arc, tolerance))
  return decoded.atlas.objects[name].geometries.map((geometry) => ({
    name: (geometry.properties as { name: string }).name,
    rings: ringsOf(geometry as Polygon, arcs).map(withBox),
  }))
}

/** Lines that reach beyond the world, even if only with their stroke, are drawn on its other side, too. */
function repeatAtDateLine(line: Line): BoxedLine[] {
  const item = withBox(line)
  const offsets = [...(item.box[2] > 0.99 ? [-1] : []), ...(item.box[0] < 0.01 ? [1] : [])]
  return [item, ...offsets.map((offset) => withBox(line.map((value, i) => (i % 2 ? value : value + offset))))]
}

function withBox(line: Line): BoxedLine {
  return { line, box: boundsOf([line]) }
}
