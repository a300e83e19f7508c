import type { GeometryTypeName } from '../database/Table'
import type { SpatialReference } from '../geometry/references'

export interface GeometryFormat {
  /** The reference system of the response. */
  reference: SpatialReference
  /** The number of decimal places. */
  precision?: number
  /** How far a simplified line can be from the original, in units of the response. */
  offset?: number
}

/** SQL that writes `shape` as the JSON text of a geometry, so that no row has to be parsed and written again. */
export default function geometryText(
  type: GeometryTypeName,
  { reference, precision, offset }: GeometryFormat,
): string {
  const metersPerUnit = reference.geographic ? 111_319.5 : reference.metersPerUnit
  const simplified =
    offset && offset > 0 && offset < 1e12
      ? `ST_Simplify(shape, ${offset * metersPerUnit}::float8, true)`
      : 'shape'
  const shape = reference.webMercator ? simplified : `ST_Transform(${simplified}, ${Number(reference.srid)})`
  // The data is accurate to a centimeter.
  const maxDigits = reference.geographic ? 7 : 2
  const digits = Math.max(0, Math.min(maxDigits, Math.trunc(precision ?? maxDigits)))
  if (type === 'corvaneGeometryPoint') {
    const factor = `1e${digits}::float8`
    const round = (value: string) => `round(${value}(${shape}) * ${factor}) / ${factor}`
    return `'{"x":' || ${round('ST_X')} || ',"y":' || ${round('ST_Y')} || '}'`
  }
  const [name, key] = names[type]
  // Outlines run clockwise and holes counterclockwise, which distinguishes them.
  const oriented = key === 'rings' ? `ST_ForcePolygonCW(${shape})` : shape
  const text = `ST_AsGeoJSON(ST_Multi(${oriented}), ${digits}, 0)`
  const start = `{"type":"${name}","coordinates":`.length + 1
  if (key !== 'rings') return `'{"${key}":' || substr(${text}, ${start})`
  // All rings are in one list, not in one for each polygon. A shape that is too small to keep has none.
  const rings = `replace(replace(substr(${text}, ${start}), '[[[[', '[[['), ']]],[[[', ']],[[')`
  return `'{"rings":' || replace(${rings}, ']]]]}', ']]]}')`
}

const names: Record<Exclude<GeometryTypeName, 'corvaneGeometryPoint'>, [name: string, key: string]> = {
  corvaneGeometryMultipoint: ['MultiPoint', 'points'],
  corvaneGeometryPolyline: ['MultiLineString', 'paths'],
  corvaneGeometryPolygon: ['MultiPolygon', 'rings'],
}
