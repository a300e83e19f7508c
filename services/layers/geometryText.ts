import type { GeometryTypeName } from '../database/Table'
import type { Reference } from '../geometry/references'

export interface Form {
  /** The system that the answer is in. */
  reference: Reference
  /** Digits after the point. */
  precision?: number
  /** How far a simplified line may lie from the true one, in the answer's units. */
  offset?: number
}

/** The expression that writes `shape` as a geometry's JSON text: no row has to be read and written again. */
export default function geometryText(type: GeometryTypeName, { reference, precision, offset }: Form): string {
  const metres = reference.geographic ? 111_319.5 : reference.metres
  const simplified =
    offset && offset > 0 && offset < 1e12 ? `ST_Simplify(shape, ${offset * metres}::float8, true)` : 'shape'
  const shape = reference.webMercator ? simplified : `ST_Transform(${simplified}, ${Number(reference.srid)})`
  // The data know whole centimetres.
  const finest = reference.geographic ? 7 : 2
  const digits = Math.max(0, Math.min(finest, Math.trunc(precision ?? finest)))
  if (type === 'corvaneGeometryPoint') {
    const factor = `1e${digits}::float8`
    const round = (value: string) => `round(${value}(${shape}) * ${factor}) / ${factor}`
    return `'{"x":' || ${round('ST_X')} || ',"y":' || ${round('ST_Y')} || '}'`
  }
  const [name, key] = names[type]
  // Outlines run clockwise, and holes the other way: by that they are told apart.
  const wound = key === 'rings' ? `ST_ForcePolygonCW(${shape})` : shape
  const text = `ST_AsGeoJSON(ST_Multi(${wound}), ${digits}, 0)`
  const start = `{"type":"${name}","coordinates":`.length + 1
  if (key !== 'rings') return `'{"${key}":' || substr(${text}, ${start})`
  // Rings stand in one list, not in one for each polygon. A shape too small to be kept has none.
  const rings = `replace(replace(substr(${text}, ${start}), '[[[[', '[[['), ']]],[[[', ']],[[')`
  return `'{"rings":' || replace(${rings}, ']]]]}', ']]]}')`
}

const names: Record<Exclude<GeometryTypeName, 'corvaneGeometryPoint'>, [name: string, key: string]> = {
  corvaneGeometryMultipoint: ['MultiPoint', 'points'],
  corvaneGeometryPolyline: ['MultiLineString', 'paths'],
  corvaneGeometryPolygon: ['MultiPolygon', 'rings'],
}
