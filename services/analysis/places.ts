import { integer } from '../database/fields'
import { readMetersPerUnit, readSquareMetersPerUnit } from '../geometry/units'
import wrapToWorld from '../geometry/wrapToWorld'
import ServiceFault from '../ServiceFault'
import type AnalysisTable from './AnalysisTable'
import type Workspace from './Workspace'

export const lengthUnits = ['Meters', 'Kilometers', 'Feet', 'Yards', 'Miles', 'NauticalMiles'] as const
export const areaUnits = [
  ...['SquareMeters', 'SquareKilometers', 'Hectares'],
  ...['SquareFeet', 'SquareYards', 'Acres', 'SquareMiles'],
] as const

export function metersIn(unit: string): number {
  if ((lengthUnits as readonly string[]).includes(unit)) return readMetersPerUnit(`corvane${unit}`)!
  throw new ServiceFault(400, `Distances can’t be measured in ${unit.toLowerCase()}.`)
}

export function squareMetersIn(unit: string): number {
  return readSquareMetersPerUnit(`corvane${unit}`)!
}

/** Distances in meters, the shortest first. */
export function readDistances(distances: number[], unit: string, maxDistance = 5_000_000): number[] {
  const meters = [...new Set(distances)].sort((a, b) => a - b).map((distance) => distance * metersIn(unit))
  if (meters.length && meters.every((distance) => distance > 0 && distance <= maxDistance)) return meters
  throw new ServiceFault(400, `Distances must be greater than 0 and no more than ${maxDistance / 1000} km.`)
}

/** Converts a shape from a table to geography, which measures true meters on the ellipsoid. */
export function toGeography(shape: string): string {
  return `ST_Transform(${shape}, 4326)::geography`
}

/**
 * Adds vertices to long sides. On the ellipsoid, the shortest line between two distant corners isn't the straight side
 * that the map shows.
 */
export function withStraightSides(shape: string): string {
  // Invalid coordinates can be so large that a side would get billions of vertices.
  const maxSide = 'greatest(10000, ST_Length(ST_BoundingDiagonal(outline)) / 1e5)'
  return `(SELECT ST_Segmentize(outline, ${maxSide}) FROM ${lateral(shape, 'outline')})`
}

/**
 * Adds the column `ground` with the shapes as geography, to measure the distances between records. Converting both
 * shapes for each pair of records would take much longer. With `meters`, shapes that are farther away from the whole
 * other layer have no value.
 */
export async function addGroundShapes(
  workspace: Workspace,
  one: AnalysisTable,
  other: AnalysisTable,
  meters?: number,
): Promise<void> {
  const { database } = workspace
  for (const [input, compared] of [
    [one, other],
    [other, one],
  ]) {
    const { table } = input
    await database.query(
      `ALTER TABLE ${table} ADD IF NOT EXISTS ground geography, ALTER ground SET STORAGE EXTERNAL`,
    )
    const [{ extent }] = await database.query<{ extent: string }>(
      `SELECT ST_SetSRID(ST_Extent(shape)::geometry, 3857) AS extent FROM ${compared.table}`,
    )
    const update = `UPDATE ${table} SET ground = ${toGeography(withStraightSides('shape'))}
      WHERE "OBJECTID" > $1::int AND "OBJECTID" <= $2::int AND ground IS NULL
        AND ($4::float8 IS NULL OR ${mayBeNear('shape', '$3::geometry', '$4::float8')})`
    await workspace.forEachBatch(input, async (...range) => {
      await database.query(update, [...range, extent, meters ?? null])
    })
  }
}

/** Meters on the map from its center to the date line. */
export const halfWorld = Math.PI * 6378137

/**
 * The SQL condition for whether a shape may be within some meters of another one. It compares boxes, so it can use an
 * index. The other shape's box allows for the map's distortion toward the poles, and continues across the date line.
 */
export function mayBeNear(shape: string, other: string, meters: string): string {
  const farthest = `greatest(abs(ST_YMin(${other})), abs(ST_YMax(${other})))`
  const latitude = `least(1.55, atan(sinh(${farthest} / 6378137)) + ${meters} / 6350000)`
  const box = `ST_Expand(ST_Envelope(${other}), 1.01 * ${meters} / cos(${latitude}))`
  const boxes = [0, -2 * halfWorld, 2 * halfWorld].map((shift) =>
    shift ? `ST_Translate(${box}, ${shift}, 0)` : box,
  )
  return `(${boxes.map((box) => `${shape} && ${box}`).join(' OR ')})`
}

/** The shortest line from one shape to another, in two parts if it crosses the date line. */
export function lineBetween(one: string, other: string): string {
  const direct = `SELECT ST_ShortestLine(${one}, ${other}) AS line OFFSET 0`
  const direction = 'sign(ST_X(ST_StartPoint(line)) - ST_X(ST_EndPoint(line)))'
  const across = `ST_ShortestLine(${one}, ST_Translate(${other}, ${direction} * ${2 * halfWorld}, 0))`
  return `(SELECT ${wrapToWorld('line', halfWorld)} FROM (
    SELECT CASE WHEN ST_XMax(line) - ST_XMin(line) <= ${halfWorld} THEN line ELSE ${across} END AS line FROM (${direct}) AS direct OFFSET 0) AS lines)`
}

/**
 * One centimeter, the precision of shapes in responses. On this grid, a vertex on a neighbor's side leaves no sliver,
 * and the database never has to retry an overlay, which would crash it.
 */
const gridSize = 0.01

export function intersectionOf(one: string, other: string): string {
  return `ST_Intersection(${one}, ${other}, ${gridSize})`
}

export function differenceOf(one: string, other: string): string {
  return `ST_Difference(${one}, ${other}, ${gridSize})`
}

/** An SQL aggregate that merges shapes. */
export function unionOf(shape: string): string {
  return `ST_Union(${shape}, ${gridSize})`
}

/** Calculates an expression once for each row. Otherwise, the database would repeat it wherever it is used. */
export function lateral(expression: string, name: string): string {
  return `LATERAL (SELECT ${expression} AS ${name} OFFSET 0) AS ${name}s`
}

/** Makes polygons valid for overlays. Null if they have no area. */
export function validArea(shape: string): string {
  const area = `ST_CollectionExtract(ST_MakeValid(${shape}, 'method=structure keepcollapsed=false'), 3)`
  return `(SELECT CASE WHEN NOT ST_IsEmpty(area) THEN area END FROM ${lateral(area, 'area')})`
}

const dimensions = {
  corvaneGeometryPoint: 1,
  corvaneGeometryMultipoint: 1,
  corvaneGeometryPolyline: 2,
  corvaneGeometryPolygon: 3,
} as const

export function dimensionOf(input: AnalysisTable): 1 | 2 | 3 {
  if (input.geometryType) return dimensions[input.geometryType]
  throw new ServiceFault(400, `"${input.name}" is a table and has no locations.`)
}

export function requireAreas(input: AnalysisTable) {
  if (dimensionOf(input) !== 3) throw new ServiceFault(400, `"${input.name}" has no areas.`)
}

export function requirePoints(input: AnalysisTable) {
  if (dimensionOf(input) !== 1) throw new ServiceFault(400, `"${input.name}" has no points.`)
}

/** Keeps only points (1), lines (2), or areas (3). Touching areas also share a line, or due to the grid, a sliver. */
export function extractParts(dimension: 1 | 2 | 3, shape: string): string {
  const parts = `ST_CollectionExtract(${shape}, ${dimension})`
  if (dimension === 1) return parts
  const size = dimension === 2 ? 'ST_Length(geom) / 2' : 'ST_Area(geom) / ST_Perimeter(geom)'
  return `(SELECT ST_Collect(geom) FROM ST_Dump(${parts}) WHERE ${size} > ${gridSize})`
}

/** Divides large areas into small pieces, which are faster to compare again and again. */
export function piecesOf(workspace: Workspace, input: AnalysisTable): Promise<AnalysisTable> {
  return workspace.createTable({
    name: input.name,
    geometryType: input.geometryType,
    fields: [integer('PIECE_OF', 'Piece of')],
    from: input,
    select: () =>
      `SELECT ${dimensionOf(input) === 1 ? 'shape' : 'ST_Subdivide(shape, 100)'}, "OBJECTID" FROM part`,
  })
}

/**
 * Merges all pieces that meet the shape of `part`. Lines are only collected, so that the overlay moves both layers to
 * its grid at once.
 */
function mergeTouchingPieces(pieces: AnalysisTable, condition = 'true'): string {
  const merged =
    dimensionOf(pieces) === 3 ? unionOf('piece.shape') : 'ST_CollectionHomogenize(ST_Collect(piece.shape))'
  const query = `SELECT ${merged} FROM ${pieces.table} AS piece WHERE ST_Intersects(part.shape, piece.shape) AND ${condition}`
  return lateral(`(${query})`, 'cover')
}

/**
 * Overlays keep only one of two identical lines, so a line that runs somewhere twice is compared segment by segment.
 */
function applyOverlay(overlay: typeof differenceOf, dimension: 1 | 2 | 3): string {
  const result = overlay('part.shape', 'cover')
  if (dimension !== 2) return result
  const segments = `SELECT ST_CollectionExtract(ST_Collect(${overlay('segment.geom', 'cover')}), 2) FROM ST_DumpSegments(part.shape) AS segment`
  // Only when necessary: a long line may just cross hundreds of others.
  return `(SELECT CASE WHEN ST_Length(whole) > 0 AND ST_Length(ST_UnaryUnion(part.shape, ${gridSize})) < ST_Length(part.shape) - ${gridSize}
    THEN ST_LineMerge((${segments})) ELSE whole END FROM ${lateral(result, 'whole')})`
}

/**
 * Whether a line runs somewhere twice, such as there and back. Snapping vertices to the grid also changes its length.
 */
export function retracesItself(line: string): string {
  return `ST_Length(ST_UnaryUnion(${line}, ${gridSize})) < ST_Length(${line}) - ${gridSize} * sqrt(ST_NPoints(${line}))`
}

/** The parts of a line within an area, as often as the line runs there. */
export function segmentsWithin(area: string, line: string): string {
  // Most segments don't meet the outline, and need no overlay. One on the outline may miss it by its last digits.
  return `(SELECT ST_Collect(CASE WHEN ST_Covers(${area}, segment.geom) THEN segment.geom ELSE ${intersectionOf(area, 'segment.geom')} END)
    FROM ST_DumpSegments(${line}) AS segment WHERE ST_Intersects(${area}, ST_Expand(segment.geom, ${2 * gridSize})))`
}

/** The part of `part.shape` that some pieces cover, or nothing if they don't meet. */
export function coveredPartOf(pieces: AnalysisTable, dimension: 1 | 2 | 3, condition?: string): string {
  const common = `CASE WHEN GeometryType(part.shape) = 'POINT' OR ST_CoveredBy(part.shape, cover) THEN part.shape
    ELSE ${applyOverlay(intersectionOf, dimension)} END`
  return `(SELECT ${extractParts(dimension, common)} FROM ${mergeTouchingPieces(pieces, condition)} WHERE cover IS NOT NULL)`
}

/** The part of `part.shape` that the pieces don't cover. */
export function uncoveredPartOf(pieces: AnalysisTable, dimension: 1 | 2 | 3): string {
  return `(SELECT CASE WHEN cover IS NULL THEN part.shape
    WHEN GeometryType(part.shape) <> 'POINT' THEN ${extractParts(dimension, applyOverlay(differenceOf, dimension))} END FROM ${mergeTouchingPieces(pieces)})`
}
