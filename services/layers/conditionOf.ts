import spanOf from '../../rules/time/spanOf'
import type { LayerEntry } from '../catalog/types'
import { quote } from '../database/columns'
import ServiceFault from '../ServiceFault'
import type Area from './Area'
import type Values from './Values'
import compileWhere from './where/compileWhere'

/** Which records of a layer to select. */
export interface Selection {
  /** Clauses that all have to be true. */
  where?: (string | undefined)[]
  objectIds?: number[]
  area?: Area
  /** The spatial relation between the area and the records. */
  spatialRel?: string
  /** For `corvaneSpatialRelRelation`: how interiors, boundaries, and exteriors intersect, as nine characters. */
  relationParam?: string
  /** From and to, in milliseconds. Null leaves one side open. */
  time?: [number | null, number | null]
}

/** The SQL condition that finds a selection's records. The values that it compares with are added to `values`. */
export default function conditionOf(layer: LayerEntry, selection: Selection, values: Values): string {
  const { where = [], objectIds, area, time } = selection
  const conditions = where.map((clause) => compileWhere(clause ?? '', layer.fields ?? [], values))
  if (objectIds) conditions.push(`"OBJECTID" = ANY(${values.add(objectIds, 'int[]')})`)
  if (time && layer.timeInfo) conditions.push(timeCondition(layer.timeInfo, time, values))
  if (area && layer.geometryType) conditions.push(areaCondition(area, selection, values, layer))
  return conditions.filter((condition) => condition !== 'true').join(' AND ') || 'true'
}

function timeCondition(
  timeInfo: NonNullable<LayerEntry['timeInfo']>,
  [from, to]: [number | null, number | null],
  values: Values,
): string {
  const [begin, end] = spanOf(timeInfo, quote, coalesce, "'infinity'")
  const timestamp = (time: number) => values.add(new Date(time).toISOString().slice(0, -1), 'timestamp')
  const parts = [`${begin} IS NOT NULL`]
  if (to !== null) parts.push(`${begin} <= ${timestamp(to)}`)
  if (from !== null) parts.push(`${end} >= ${timestamp(from)}`)
  return `(${parts.join(' AND ')})`
}

export function coalesce(one: string, other: string): string {
  return `coalesce(${one}, ${other})`
}

const relations: Record<string, string> = {
  corvaneSpatialRelIntersects: 'ST_Intersects',
  corvaneSpatialRelContains: 'ST_Contains',
  corvaneSpatialRelWithin: 'ST_Within',
  corvaneSpatialRelCrosses: 'ST_Crosses',
  corvaneSpatialRelTouches: 'ST_Touches',
  corvaneSpatialRelOverlaps: 'ST_Overlaps',
  corvaneSpatialRelEnvelopeIntersects: 'ST_Intersects',
  corvaneSpatialRelIndexIntersects: 'ST_Intersects',
}

/** The length in characters of a shape with some thousand points. */
const detailedLength = 50_000

function areaCondition({ shape }: Area, selection: Selection, values: Values, layer: LayerEntry): string {
  const { spatialRel: relation = 'corvaneSpatialRelIntersects', relationParam = '' } = selection
  if (relation === 'corvaneSpatialRelRelation') {
    if (!/^[012TF*]{9}$/i.test(relationParam)) {
      throw new ServiceFault(
        400,
        'The parameter "relationParam" must contain nine of the characters 0, 1, 2, T, F and *.',
      )
    }
    return `ST_Relate(${values.add(shape, 'geometry')}, shape, ${values.add(relationParam.toUpperCase(), 'text')})`
  }
  if (!Object.hasOwn(relations, relation)) {
    throw new ServiceFault(400, `There is no spatial relation "${relation}".`)
  }
  const area = values.add(shape, 'geometry')
  if (/Envelope|Index/.test(relation)) return `shape && ${area}`
  // Divide a detailed outline into parts. Otherwise, each of many points would be compared with all of it.
  const hasPoints = layer.table && layer.geometryType === 'corvaneGeometryPoint'
  if (relation === 'corvaneSpatialRelIntersects' && hasPoints && shape.length > detailedLength)
    return `"OBJECTID" = ANY(ARRAY(SELECT points."OBJECTID" FROM (SELECT ST_Subdivide(${area}, 200) AS part) AS parts
      JOIN ${quote(layer.table!)} AS points ON ST_Intersects(parts.part, points.shape)))`
  // A line can cross itself a million times, and the database would compute that again for each record. So compare a
  // record only with the sides that intersect it, and with one other side to show that the line continues elsewhere.
  if (relation !== 'corvaneSpatialRelIntersects' && /^010[25]/.test(shape) && shape.length > detailedLength) {
    const sides = `SELECT side FROM unnest(ARRAY(SELECT (ST_DumpSegments(${area})).geom)) AS side WHERE`
    const near = `${sides} side && shape AND ST_Intersects(side, shape) UNION ALL (${sides} NOT ST_Intersects(side, shape) LIMIT 1)`
    const line = `CASE WHEN (SELECT ST_IsSimple(${area})) THEN ${area} ELSE (SELECT ST_Collect(side) FROM (${near}) AS near) END`
    return `(${area} && shape AND ${relations[relation]}(${line}, shape))`
  }
  return `${relations[relation]}(${area}, shape)`
}
