import { integer } from '../database/fields'
import { areaUnit, lengthUnit } from '../geometry/units'
import ServiceFault from '../ServiceFault'
import type Sheet from './Sheet'
import type Workspace from './Workspace'

export const lengthUnits = ['Meters', 'Kilometers', 'Feet', 'Yards', 'Miles', 'NauticalMiles'] as const
export const areaUnits = [
  ...['SquareMeters', 'SquareKilometers', 'Hectares'],
  ...['SquareFeet', 'SquareYards', 'Acres', 'SquareMiles'],
] as const

export function metresIn(unit: string): number {
  if ((lengthUnits as readonly string[]).includes(unit)) return lengthUnit(`corvane${unit}`)!
  throw new ServiceFault(400, `A distance isn’t measured in ${unit.toLowerCase()}.`)
}

export function squareMetresIn(unit: string): number {
  return areaUnit(`corvane${unit}`)!
}

/** Distances in metres, the shortest first. */
export function readDistances(distances: number[], unit: string, most = 5_000_000): number[] {
  const metres = [...new Set(distances)].sort((a, b) => a - b).map((distance) => distance * metresIn(unit))
  if (metres.length && metres.every((one) => one > 0 && one <= most)) return metres
  throw new ServiceFault(400, `A distance must be more than 0 and at most ${most / 1000} km.`)
}

/** A shape of the tables on the ellipsoid, where metres are metres. */
export function ground(shape: string): string {
  return `ST_Transform(${shape}, 4326)::geography`
}

/** A box that holds everything within so many metres: the map stretches the ground towards the poles. */
export function boxAround(shape: string, metres: string): string {
  const farthest = `greatest(abs(ST_YMin(${shape})), abs(ST_YMax(${shape})))`
  const latitude = `least(1.55, atan(sinh(${farthest} / 6378137)) + ${metres} / 6350000)`
  return `ST_Expand(ST_Envelope(${shape}), 1.01 * ${metres} / cos(${latitude}))`
}

/** Millimetres: with a grid the database never has to try an overlay again, which it doesn't survive. */
const grid = 0.001

export function overlapOf(one: string, other: string): string {
  return `ST_Intersection(${one}, ${other}, ${grid})`
}

export function restOf(one: string, other: string): string {
  return `ST_Difference(${one}, ${other}, ${grid})`
}

/** An aggregate. */
export function unionOf(shape: string): string {
  return `ST_Union(${shape}, ${grid})`
}

/** Works something out once for each row: the database would write it again wherever it's used. */
export function once(expression: string, name: string): string {
  return `LATERAL (SELECT ${expression} AS ${name} OFFSET 0) AS ${name}s`
}

/** Polygons that overlays can work with; what has no inside is nothing. */
export function soundArea(shape: string): string {
  const area = `ST_CollectionExtract(ST_MakeValid(${shape}, 'method=structure keepcollapsed=false'), 3)`
  return `(SELECT CASE WHEN NOT ST_IsEmpty(area) THEN area END FROM ${once(area, 'area')})`
}

const dimensions = {
  corvaneGeometryPoint: 1,
  corvaneGeometryMultipoint: 1,
  corvaneGeometryPolyline: 2,
  corvaneGeometryPolygon: 3,
} as const

export function dimensionOf(sheet: Sheet): 1 | 2 | 3 {
  if (sheet.geometryType) return dimensions[sheet.geometryType]
  throw new ServiceFault(400, `"${sheet.name}" is a table: its records have no places.`)
}

export function needAreas(sheet: Sheet) {
  if (dimensionOf(sheet) !== 3) throw new ServiceFault(400, `"${sheet.name}" has no areas.`)
}

export function needPoints(sheet: Sheet) {
  if (dimensionOf(sheet) !== 1) throw new ServiceFault(400, `"${sheet.name}" has no points.`)
}

/** Only what is of one kind: areas that touch also have a line in common. */
export function onlyOf(dimension: 1 | 2 | 3, shape: string): string {
  return `ST_CollectionExtract(${shape}, ${dimension})`
}

/** Large areas in small pieces, for those who look at them again and again. */
export function piecesOf(work: Workspace, sheet: Sheet): Promise<Sheet> {
  return work.make({
    name: sheet.name,
    geometryType: sheet.geometryType,
    fields: [integer('PIECE_OF', 'Piece of')],
    from: sheet,
    select: () =>
      `SELECT ${dimensionOf(sheet) === 1 ? 'shape' : 'ST_Subdivide(shape, 100)'}, "OBJECTID" FROM part`,
  })
}

/** What some pieces have in common with the shape of `part`: nothing where they don't meet. */
export function coverOf(pieces: Sheet, condition = 'true'): string {
  const common = `CASE WHEN ST_CoveredBy(part.shape, piece.shape) THEN part.shape ELSE ${overlapOf('part.shape', 'piece.shape')} END`
  return `(SELECT ${unionOf(common)} FROM ${pieces.table} AS piece WHERE ST_Intersects(part.shape, piece.shape) AND ${condition})`
}
