import type Database from '../database/Database'
import ServiceFault from '../ServiceFault'
import { fromGeoJson, type GeoJson, type GeometryJson, type Kind, kindOf, toGeoJson } from './json'
import type { SpatialReference } from './references'

export type Parameters = Record<string, string | undefined>

/** An operation of the geometry service: takes parameters, and resolves to the record to respond with. */
export type Operation = (database: Database, parameters: Parameters) => Promise<object>

export interface GeometryList {
  kind: Kind
  geometries: GeometryJson[]
}

/** Reads a list with its type, a plain list, a single geometry, or points as "x,y,x,y". */
export function readGeometries(parameters: Parameters, name: string): GeometryList {
  const text = parameters[name]
  if (!text?.trim()) throw new ServiceFault(400, `The parameter "${name}" is missing.`)
  const json = /^[-\d.eE+,\s]+$/.test(text) ? parsePoints(text) : parse(text, name)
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

export function readNumber(parameters: Parameters, name: string, fallback?: number): number {
  const text = parameters[name]?.trim()
  const value = text ? Number(text) : fallback
  if (value === undefined) throw new ServiceFault(400, `The parameter "${name}" is missing.`)
  if (!Number.isFinite(value)) throw new ServiceFault(400, `The parameter "${name}" is not a number.`)
  return value
}

export function readFlag(parameters: Parameters, name: string): boolean {
  return parameters[name]?.toLowerCase() === 'true'
}

function parsePoints(text: string) {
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

/**
 * SQL that reads a list of geometries from this statement parameter, as rows with an `index` and a geometry `g`.
 */
export function rowsOf(parameter: number): string {
  return `(SELECT index::int - 1 AS index, ST_SetSRID(ST_GeomFromGeoJSON(value), 0) AS g
    FROM jsonb_array_elements($${parameter}::text::jsonb) WITH ORDINALITY AS list(value, index))`
}

export function asParameter(geometries: GeometryJson[]): string {
  return JSON.stringify(geometries.map(toGeoJson))
}

/** Overlays need polygons whose outlines don't cross, but callers may send polygons that were drawn by hand. */
export function makeValid(geometry: string): string {
  return `ST_MakeValid(${geometry}, 'method=structure keepcollapsed=false')`
}

/**
 * SQL that gives the parts of an area in meters the same corners along their common sides, in whole centimeters.
 * Without them, the sides are slightly apart, and the embedded database may fail to make the area valid. If the parts
 * overlap as well, it can only join them one by one.
 */
export function withSharedCorners(geometry: string): string {
  const shared = `ST_SnapToGrid(ST_Snap(${geometry}, ST_Points(${geometry}), 0.01), 0.01)`
  return `(SELECT ST_Union(${makeValid('geom')}, 0.01) FROM ST_Dump(${shared}))`
}

/** The relative effort of moving or adding points: small for each point, and no higher if there are many. */
const pointEffort = 1 / 50

/**
 * Computes an SQL expression for each geometry `g` of a list, in order. The expression's own parameters start at $2.
 * `extraEffort` is effort that the size of the list doesn't show.
 */
export async function computeEach(
  database: Database,
  list: GeometryJson[],
  expression: string,
  parameters: unknown[],
  kind: Kind,
  extraEffort = 0,
): Promise<GeometryJson[]> {
  const json = asParameter(list)
  const rows = await database.compute<{ geometry: string | null }>(
    `SELECT ST_AsGeoJSON(${expression}, 15, 0) AS geometry FROM ${rowsOf(1)} AS list ORDER BY index`,
    [json, ...parameters],
    extraEffort + json.length * (/^ST_(Transform|Segmentize)\(/.test(expression) ? pointEffort : 1),
  )
  return rows.map(({ geometry }) => parseGeometry(geometry, kind))
}

export function parseGeometry(geometry: string | null, kind: Kind): GeometryJson {
  return fromGeoJson(geometry ? (JSON.parse(geometry) as GeoJson) : null, kind)
}

export function withReference(geometries: GeometryJson[], reference: SpatialReference): GeometryJson[] {
  return geometries.map((geometry) => ({ ...geometry, spatialReference: reference.json }))
}

/** Points, lines and polygons are dimensions 1, 2 and 3 to the database. */
export function dimensionOf(kind: Kind): 1 | 2 | 3 {
  if (kind === 'corvaneGeometryPolyline') return 2
  return kind === 'corvaneGeometryPolygon' || kind === 'corvaneGeometryEnvelope' ? 3 : 1
}

/**
 * Whether to measure on the ground instead of in the plane: if the caller asks for it, or specifies a unit although the
 * plane has no true meters (degrees, Web Mercator).
 */
export function isGeodesic(
  parameters: Parameters,
  reference: SpatialReference,
  unit: number | undefined,
): boolean {
  if (readFlag(parameters, 'geodesic')) return true
  if (parameters.calculationType) return parameters.calculationType !== 'planar'
  return unit !== undefined && (reference.geographic || reference.webMercator)
}
