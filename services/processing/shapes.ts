import { quote } from '../database/columns'
import type { default as Database, Row } from '../database/Database'
import type { FileField } from '../formats/FileLayer'
import { type GeometryJson, type Kind, toGeoJson } from '../geometry/json'
import { asParameter, makeValid, parseGeometry, rowsOf } from '../geometry/Operation'
import { readSpatialReference, type SpatialReference } from '../geometry/references'
import inSlices from '../layers/inSlices'
import type { FeatureJson } from '../maps/prepareFeatures'
import { checkResponseSize } from '../requests/writeJson'
import ServiceFault from '../ServiceFault'
import type { FeatureSet, Run } from './Task'

/** Used as an SRID, it marks shapes that are already valid and in the coordinate system of the tables. */
const preparedSrid = 0

/**
 * A subquery for rows of `index` and `shape`, in the coordinate system of the tables. `shapeParameters` returns its
 * parameters. The shapes are computed once, not again for each record that they are compared with.
 */
export const shapes = `(WITH prepared_shapes AS MATERIALIZED (
  SELECT index, CASE WHEN $2::int = ${preparedSrid} THEN ST_SetSRID(g, 3857)
    ELSE ${makeValid('ST_Transform(ST_SetSRID(g, $2::int), 3857)')} END AS shape FROM ${rowsOf(1)} AS given)
  SELECT * FROM prepared_shapes)`

/** The features that have a location. A line with one point or an area with two has none. */
export function locatedFeatures({ features }: FeatureSet): (FeatureJson & { geometry: GeometryJson })[] {
  return features.filter((feature): feature is FeatureJson & { geometry: GeometryJson } =>
    Boolean(feature.geometry && (toGeoJson(feature.geometry).coordinates as unknown[]).length),
  )
}

/** The parameters for `shapes`. `index` counts the features that have a location, starting at 0. */
export async function shapeParameters(
  database: Database,
  set: FeatureSet,
  name: string,
): Promise<[string, number]> {
  const geometries = locatedFeatures(set).map(({ geometry }) => geometry)
  if (!geometries.length) throw new ServiceFault(400, `"${name}" is empty. Draw or select something.`)
  const { srid } = await readSpatialReference(database, referenceJsonOf(set), name)
  const json = asParameter(geometries)
  // Repairing shapes can take long. `compute` doesn't delay other queries.
  const [{ list }] = await database.compute<{ list: string }>(
    `SELECT json_agg(ST_AsGeoJSON(shape, 15, 0)::json ORDER BY index)::text AS list FROM ${shapes} AS shapes`,
    [json, srid],
  )
  return [list, preparedSrid]
}

/** The IDs of the records in a table that intersect the set's shapes, or are within a distance of them. */
export async function idsWithin(
  { context: { database }, signal }: Run,
  table: string,
  [set, name]: [set: FeatureSet, name: string],
  meters?: number,
): Promise<number[]> {
  const parameters = await shapeParameters(database, set, name)
  const condition =
    meters === undefined
      ? 'ST_Intersects(shapes.shape, records.shape)'
      : `ST_DWithin(ST_Transform(shapes.shape, 4326)::geography,
          ST_Transform(records.shape, 4326)::geography, $5::float8)`
  // Calculating distances takes longer.
  const comparisons = parameters[0].length / (meters === undefined ? 640 : 8)
  const rows = await inSlices(database, table, comparisons, (first, last) => {
    signal.throwIfAborted()
    return database.query<{ id: number }>(
      `SELECT DISTINCT "OBJECTID" AS id FROM ${quote(table)} AS records JOIN ${shapes} AS shapes ON ${condition}
        WHERE "OBJECTID" BETWEEN $3::int AND $4::int`,
      [...parameters, first, last, ...(meters === undefined ? [] : [meters])],
    )
  })
  return rows.map(({ id }) => id)
}

/** The coordinate system of a set, as written in a request. */
export function referenceJsonOf(set: FeatureSet): string {
  const { geometry } = set.features.find(({ geometry }) => geometry) ?? {}
  return JSON.stringify(geometry?.spatialReference ?? set.spatialReference ?? { wkid: 102100 })
}

/** The requested coordinate system for the results. */
export function outputReference({ context, outSR }: Run): Promise<SpatialReference> {
  return readSpatialReference(context.database, outSR?.trim() || '102100', 'env:outSR')
}

/** Converts rows to features. `shape` is the geometry in GeoJSON, and the other columns are the attributes. */
export function featuresFrom(
  rows: Row[],
  kind: Kind,
  { json }: SpatialReference,
  fields: FileField[],
): FeatureSet {
  // Many rows can contain the same large shape.
  checkResponseSize(rows.reduce((sum, { shape }) => sum + ((shape as string | null)?.length ?? 0), 0))
  return {
    geometryType: kind,
    spatialReference: json,
    fields,
    features: rows.map(({ shape, ...attributes }) => ({
      geometry: parseGeometry(shape as string | null, kind),
      attributes: attributes as Record<string, string | number | null>,
    })),
  }
}

export function tableFrom(rows: Row[], fields: FileField[]): FeatureSet {
  return {
    fields,
    features: rows.map((row) => ({ attributes: row as Record<string, string | number | null> })),
  }
}

/** The fields of results, from their names and labels. */
export function fieldsOf(texts: Record<string, string>, numbers: Record<string, string> = {}): FileField[] {
  return [
    ...Object.entries(texts).map(([name, alias]) => ({
      name,
      alias,
      length: 250,
      type: 'corvaneFieldTypeString' as const,
    })),
    ...Object.entries(numbers).map(([name, alias]) => ({
      name,
      alias,
      type: 'corvaneFieldTypeDouble' as const,
    })),
  ]
}

/** Converts a shape from a table to the coordinate system in a parameter, in the format that `featuresFrom` reads. */
export function asGeoJson(shape: string, parameter: number): string {
  return `ST_AsGeoJSON(ST_Transform(${shape}, $${parameter}::int), 9, 0)`
}

/** In meters on the ground. */
export function lengthOf(line: string): string {
  return `ST_Length(ST_Transform(${line}, 4326)::geography)`
}
