import { readFileSync } from 'node:fs'
import { createRequire } from 'node:module'
import { neighbors } from 'topojson-client'
import type { GeometryCollection, MultiPolygon, Polygon, Topology } from 'topojson-specification'
import { boundsOf } from '../drawing/shapes'
import { greatLakes, islands } from './lakes'
import simplify, { type Line } from './simplify'

type Named = GeometryCollection<{ name: string }>
type Atlas = Topology<Record<string, Named>>

/** Something with its box, in a world that reaches from 0 to 1 both ways, y downwards. */
export interface Boxed {
  line: Line
  box: Box
}
export type Box = [left: number, top: number, right: number, bottom: number]

export interface Area {
  name: string
  rings: Boxed[]
}

/** What a level draws: simplified so far that nobody sees it. */
export interface Detail {
  land: Boxed[]
  coasts: Boxed[]
  borders: Boxed[]
  states: Boxed[]
  counties: Boxed[]
  /** Waters within the land, the land around them that is drawn again above, and its shores. */
  lakes: Boxed[]
  lakeLand: Boxed[]
  lakeShores: Boxed[]
}

const { resolve } = createRequire(import.meta.url)
const lastLatitude = 85.0511287798066
/** From here on the data are drawn as they are. */
export const finestDetail = 8

export function toWorld(longitude: number, latitude: number): [number, number] {
  const clamped = Math.max(-lastLatitude, Math.min(lastLatitude, latitude))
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

/** Read once and kept: a tile then takes no query. */
export function detailOf(level: number): Detail {
  const key = Math.min(level, finestDetail)
  let detail = details.get(key)
  if (!detail) {
    world ??= readWorld()
    detail = simplified(world, key)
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

const groups = new Map<number, Boxed[][]>()

/** The countries in as many groups as there are, at most, colours: neighbours are in different ones. */
export function countryGroups(level: number, count: number): Boxed[][] {
  const key = Math.min(level, finestDetail)
  let grouped = groups.get(key)
  if (!grouped) {
    world ??= readWorld()
    const { atlas, arcs } = world.countries
    const { geometries } = atlas.objects.countries
    const lines = simplifiedFor(key, arcs)
    // Some areas touch themselves.
    const others = neighbors(geometries).map((near, area) => near.filter((other) => other !== area))
    const group = apart(others, count)
    grouped = Array.from({ length: count }, (_, index) =>
      geometries
        .filter((_, country) => group[country] === index)
        .flatMap((geometry) => ringsOf(geometry as Polygon, lines))
        .flatMap(aroundTheWorld),
    )
    groups.set(key, grouped)
  }
  return grouped
}

/** A group for each area, so that neighbours are apart; the groups grow evenly. */
function apart(neighbours: number[][], count: number): number[] {
  const sizes = new Array<number>(count).fill(0)
  const group: number[] = []
  // Who has the most neighbours chooses first.
  const order = [...neighbours.keys()].sort((a, b) => neighbours[b].length - neighbours[a].length)
  for (const area of order) {
    const taken = new Set(neighbours[area].map((other) => group[other]))
    const free = [...sizes.keys()].filter((index) => !taken.has(index))
    const chosen = (free.length ? free : [0]).reduce((a, b) => (sizes[b] < sizes[a] ? b : a))
    group[area] = chosen
    sizes[chosen]++
  }
  return group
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

/** Arcs come as steps on a grid of degrees. */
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
    return unrolled(line)
  })
  // As steps they took ten times the memory.
  return { atlas: { ...atlas, arcs: [] }, arcs }
}

/** Over the date line a line goes on outside the world instead of jumping to its other side. */
function unrolled(line: Line): Line {
  for (let i = 2; i < line.length; i += 2) line[i] -= Math.round(line[i] - line[i - 2])
  return line
}

function simplified({ countries, unitedStates }: ReturnType<typeof readWorld>, level: number): Detail {
  const pixel = 1 / 256 / 2 ** level
  const arcs = simplifiedFor(level, countries.arcs)
  const stateArcs = simplifiedFor(level, unitedStates.arcs)
  const uses = usesOf(countries, 'countries')
  const stateUses = usesOf(unitedStates, 'states')
  const countyUses = usesOf(unitedStates, 'counties')
  const pick = (lines: Line[], wanted: (arc: number) => boolean) =>
    lines.filter((_, arc) => wanted(arc)).flatMap(aroundTheWorld)
  return {
    land: countries.atlas.objects.land.geometries
      .flatMap((geometry) => ringsOf(geometry as Polygon, arcs))
      .flatMap(aroundTheWorld)
      .filter(
        ({ box }) => level === finestDetail || (box[2] - box[0]) * (box[3] - box[1]) > 0.6 * pixel * pixel,
      ),
    coasts: pick(arcs, (arc) => uses[arc] === 1),
    borders: pick(arcs, (arc) => uses[arc] > 1),
    states: pick(stateArcs, (arc) => stateUses[arc] > 1),
    counties: pick(stateArcs, (arc) => countyUses[arc] > 1 && !stateUses[arc]),
    ...lakesWithin(unitedStates, stateArcs, (arc) => stateUses[arc] === 1),
  }
}

function simplifiedFor(level: number, arcs: Line[]): Line[] {
  return level === finestDetail ? arcs : arcs.map((arc) => simplify(arc, 0.35 / 256 / 2 ** level))
}

function lakesWithin({ atlas }: Decoded, arcs: Line[], isShore: (arc: number) => boolean) {
  const lakes = boxed(lineOf(greatLakes))
  const land = islands.map((island) => boxed(lineOf([...island, island[0]])))
  const mainland = atlas.objects.nation.geometries
    .flatMap((geometry) => ringsOf(geometry as Polygon, arcs))
    .map(boxed)
    .filter(
      ({ box }) =>
        box[0] < lakes.box[2] && box[2] > lakes.box[0] && box[1] < lakes.box[3] && box[3] > lakes.box[1],
    )
  const shores = arcs.filter((line, arc) => {
    const middle = (line.length >> 2) * 2
    return isShore(arc) && contains(lakes.line, line[middle], line[middle + 1])
  })
  return { lakes: [lakes], lakeLand: [...mainland, ...land], lakeShores: [...shores.map(boxed), ...land] }
}

function lineOf(places: [number, number][]): Line {
  return Float64Array.from(places.flatMap(([longitude, latitude]) => toWorld(longitude, latitude)))
}

export function contains(ring: Line, x: number, y: number): boolean {
  let inside = false
  for (let i = 0, j = ring.length - 2; i < ring.length; j = i, i += 2) {
    const [ax, ay, bx, by] = [ring[j], ring[j + 1], ring[i], ring[i + 1]]
    if (ay > y !== by > y && x < ((bx - ax) * (y - ay)) / (by - ay) + ax) inside = !inside
  }
  return inside
}

/** An arc that two areas use is a border between them; one that a single area uses is its coast. */
function usesOf({ atlas, arcs }: Decoded, name: string): Uint8Array {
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
    unrolled(line.subarray(0, length))
    const around = Math.abs(line[length - 2] - line[0]) > 0.5
    // The land around the pole has no end there: its ring goes round below the world's edge.
    line.set(around ? [line[length - 2], 1.5, line[0], 1.5] : [line[0], line[1], line[0], line[1]], length)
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
    rings: ringsOf(geometry as Polygon, arcs).map(boxed),
  }))
}

/** What reaches out of the world, if only with its stroke, is drawn at its other side too. */
function aroundTheWorld(line: Line): Boxed[] {
  const item = boxed(line)
  const turns = [...(item.box[2] > 0.99 ? [-1] : []), ...(item.box[0] < 0.01 ? [1] : [])]
  return [item, ...turns.map((turn) => boxed(line.map((value, i) => (i % 2 ? value : value + turn))))]
}

function boxed(line: Line): Boxed {
  return { line, box: boundsOf([line]) }
}
