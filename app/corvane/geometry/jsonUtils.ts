import Extent from './Extent'
import type Geometry from './Geometry'
import type { GeometryJSON, GeometryKind } from './Geometry'
import Multipoint from './Multipoint'
import Point from './Point'
import Polygon from './Polygon'
import Polyline from './Polyline'

const names = {
  point: 'corvaneGeometryPoint',
  multipoint: 'corvaneGeometryMultipoint',
  polyline: 'corvaneGeometryPolyline',
  polygon: 'corvaneGeometryPolygon',
  extent: 'corvaneGeometryEnvelope',
} as const satisfies Record<GeometryKind, string>

/** The services' name of a geometry's type, such as "corvaneGeometryPoint". */
export type GeometryTypeName = (typeof names)[GeometryKind]

export function getJsonType(geometry: Pick<Geometry, 'type'>): GeometryTypeName {
  return names[geometry.type]
}

export function fromJson(json: GeometryJSON): Geometry {
  if ('x' in json) return new Point(json)
  if ('points' in json) return new Multipoint(json)
  if ('paths' in json) return new Polyline(json)
  if ('rings' in json) return new Polygon(json)
  if ('xmin' in json) return new Extent(json)
  throw new Error('This is no geometry: ' + JSON.stringify(json).slice(0, 100))
}
