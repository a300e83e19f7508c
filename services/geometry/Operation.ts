import type Database from '../database/Database'
import ServiceFault from '../ServiceFault'
import { fromGeoJson, type GeoJson, type GeometryJson, type Kind, kindOf, toGeoJson } from './json'
import type { Reference } from './references'

export type Parameters = Record<string, string | undefined>

/** One operation of the geometry service: parameters in, the answer's record out. */
export type Operation = (database: Database, parameters: Parameters) => Promise<object>

export interface GeometryList {
  kind: Kind
  geometries: GeometryJson[]
}

/** Reads a list with its type, a plain list, a single geometry, or points as "x,y,x,y". */
export function readGeometries(parameters: Parameters, name: string): GeometryList {
  const text = parameters[name]
  if (!text?.trim()) throw new ServiceFault(400, `The parameter "${name}" is missing.`)
  const json = /^[-\d.eE+,\s]+$/.test(text) ? pairs(text) : parse(text, name)
  const list = (
    Array.isArray(json) ? json : (json.geometries ?? (json.geometry ? [json.geometry] : [json]))
  ) as GeometryJson[]
  if (!Array.isArray(list) || !list.every((geometry) => geometry && typeof geometry === 'object')) {
    throw new ServiceFault(400, `The parameter "${name}" contains something that is not a geometry.`)
  }
  return {
    kind: list.length ? kindOf(list[0]) : (json.geometryType ?? 'corvaneGeometryPoint'),
    geometries: list,
  }
}

export function readGeometry(parameters: Parameters, name: string): GeometryJson {
  const [geometry] = readGeometries(parameters, name).geometries
  if (!geometry) throw new ServiceFault(400, `The parameter "${name}" contains no geometry.`)
  return geometry
}

export function readNumber(parameters: Parameters, name: string, otherwise?: number): number {
  const text = parameters[name]?.trim()
  const value = text ? Number(text) : otherwise
  if (value === undefined) throw new ServiceFault(400, `The parameter "${name}" is missing.`)
  if (!Number.isFinite(value)) throw new ServiceFault(400, `The parameter "${name}" is not a number.`)
  return value
}

export function readFlag(parameters: Parameters, name: string): boolean {
  return parameters[name]?.toLowerCase() === 'true'
}

function pairs(text: string) {
  const numbers = text.split(',').map(Number)
  return Array.from({ length: numbers.length >> 1 }, (_, i) => ({ x: numbers[2 * i], y: numbers[2 * i + 1] }))
}

function parse(text: string, name: string) {
  try {
    const json = JSON.parse(text)
    if (json && typeof json === 'object') return json
  } catch {}
  throw new ServiceFault(400, `The parameter "${name}" is not a valid list of geometries in JSON.`)
}

/** The rows `place` and `g` of a list of geometries, given to the statement as its parameter of that number. */
export function rowsOf(parameter: number): string {
  return `(SELECT place::int - 1 AS place, ST_SetSRID(ST_GeomFromGeoJSON(value), 0) AS g
    FROM jsonb_array_elements($${parameter}::text::jsonb) WITH ORDINALITY AS list(value, place))`
}

export function asParameter(geometries: GeometryJson[]): string {
  return JSON.stringify(geometries.map(toGeoJson))
}

/** Overlays need polygons without crossing outlines, and callers draw them by hand. */
export function makeValid(geometry: string): string {
  return `ST_MakeValid(${geometry}, 'method=structure keepcollapsed=false')`
}

/**
 * An area in metres whose parts have each other's corners, in whole centimetres, on their common sides. Where they lack
 * them, the sides lie a hair beside one another, and the embedded database may fail to make the area sound. Parts that
 * overlap as well it can only join one by one.
 */
export function withSharedCorners(geometry: string): string {
  const shared = `ST_SnapToGrid(ST_Snap(${geometry}, ST_Points(${geometry}), 0.01), 0.01)`
  return `(SELECT ST_Union(${makeValid('geom')}, 0.01) FROM ST_Dump(${shared}))`
}

/** To move or add points takes little for each, and no more the more there are. */
const evenness = 1 / 50

/**
 * Computes an expression over each geometry `g` of a list, in order. The expression's own parameters
 * begin at $2; `more` is the effort that the list doesn't tell.
 */
export async function computeEach(
  database: Database,
  list: GeometryJson[],
  expression: string,
  parameters: unknown[],
  kind: Kind,
  more = 0,
): Promise<GeometryJson[]> {
  const given = asParameter(list)
  const rows = await database.compute<{ geometry: string | null }>(
    `SELECT ST_AsGeoJSON(${expression}, 15, 0) AS geometry FROM ${rowsOf(1)} AS list ORDER BY place`,
    [given, ...parameters],
    more + given.length * (/^ST_(Transform|Segmentize)\(/.test(expression) ? evenness : 1),
  )
  return rows.map(({ geometry }) => read(geometry, kind))
}

export function read(geometry: string | null, kind: Kind): GeometryJson {
  return fromGeoJson(geometry ? (JSON.parse(geometry) as GeoJson) : null, kind)
}

export function withReference(geometries: GeometryJson[], reference: Reference): GeometryJson[] {
  return geometries.map((geometry) => ({ ...geometry, spatialReference: reference.json }))
}

/** Points, lines and polygons are dimensions 1, 2 and 3 to the database. */
export function dimensionOf(kind: Kind): 1 | 2 | 3 {
  if (kind === 'corvaneGeometryPolyline') return 2
  return kind === 'corvaneGeometryPolygon' || kind === 'corvaneGeometryEnvelope' ? 3 : 1
}

/**
 * Whether lengths are meant on the ground rather than in the plane: where the caller says so, and where
 * the plane has no true metres (degrees, web Mercator) though the caller names a unit.
 */
export function isOnGround(parameters: Parameters, reference: Reference, unit: number | undefined): boolean {
  if (readFlag(parameters, 'geodesic')) return true
  if (parameters.calculationType) return parameters.calculationType !== 'planar'
  return unit !== undefined && (reference.geographic || reference.webMercator)
}
