import type Geometry from 'corvane/geometry/Geometry'
import { geodesicBuffer } from 'corvane/geometry/geometryEngine'
import { getGroundScale, pixelsPerMeter } from 'corvane/geometry/scaleUtils'
import type FeatureLayer from 'corvane/layers/FeatureLayer'
import kindOf from 'corvane/layers/fieldKinds'
import nameInClause from 'corvane/layers/nameInClause'
import textLiteral from 'corvane/layers/textLiteral'
import type CorvaneMap from 'corvane/map'
import Query from 'corvane/tasks/query'
import { readNumber } from 'toolkit/numbers'

/** Features this close to a point or line count as touched. For shapes drawn by hand, the larger distance applies. */
const tolerance = { meters: 10, pixels: 6 }

/** A query for features that touch a shape. Pass the map if the shape was drawn by hand. */
export function queryByShape(geometry: Geometry, map?: CorvaneMap): Partial<Query> {
  const isPointOrLine = !['polygon', 'extent'].includes(geometry.type)
  const drawnTolerance = map ? (tolerance.pixels * getGroundScale(map)) / pixelsPerMeter : 0
  const meters = Math.max(tolerance.meters, drawnTolerance)
  return {
    geometry: isPointOrLine ? geodesicBuffer(geometry, meters) : geometry,
    spatialRelationship: Query.SPATIAL_REL_INTERSECTS,
  }
}

/** A query for features with a value in a field. Null if the layer can't have that value. */
export function queryByValue(layer: FeatureLayer, fieldName: string, value: unknown): Partial<Query> | null {
  const field = layer.getField(fieldName)
  if (!field) {
    console.error(`field not found in layer "${layer.name}": ${fieldName}`)
    return null
  }
  if (kindOf(field.type) === 'string' || /(GUID|GlobalID)$/.test(field.type))
    return { where: `${nameInClause(field.name)} = ${textLiteral(String(value), layer.url)}` }
  const number = typeof value === 'string' ? readNumber(value) : Number(value)
  return Number.isFinite(number) ? { where: `${nameInClause(field.name)} = ${number}` } : null
}
