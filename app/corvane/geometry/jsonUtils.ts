import type SpatialReference from '../SpatialReference'
import Extent from './Extent'
import type Geometry from './Geometry'
import type { GeometryJSON, GeometryKind } from './Geometry'
import Multipoint from './Multipoint'
import Point from './Point'
import Polygon from './Polygon'
import Polyline from './Polyline'

const typeNames = {
  point: 'corvaneGeometryPoint',
  multipoint: 'corvaneGeometryMultipoint',
  polyline: 'corvaneGeometryPolyline',
  polygon: 'corvaneGeometryPolygon',
  extent: 'corvaneGeometryEnvelope',
} as const satisfies Record<GeometryKind, string>

/** The name that services use for a type of geometry, such as "corvaneGeometryPoint". */
export type GeometryTypeName = (typeof typeNames)[GeometryKind]

export function getJsonType(geometry: Pick<Geometry, 'type'>): GeometryTypeName {
  return typeNames[geometry.type]
}

/** A feature's geometry, or null if it is empty. `reference` is used if the geometry specifies no coordinate system. */
export function featureGeometry(
  json: GeometryJSON | null | undefined,
  reference?: SpatialReference | null,
): Geometry | null {
  if (!json || ('x' in json && !Number.isFinite(Number(json.x ?? Number.NaN)))) return null
  const geometry = fromJson(json)
  return reference && !json.spatialReference ? geometry.setSpatialReference(reference) : geometry
}

export function fromJson(json: GeometryJSON): Geometry {
  if ('x' in json) return new Point(json)
  if ('points' in json) return new Multipoint(json)
  if ('paths' in json) return new Polyline(json)
  if ('rings' in json) return new Polygon(json)
  if ('xmin' in json) return new Extent(json)
  throw new Error('This isn’t a geometry: ' + JSON.stringify(json).slice(0, 100))
}

export default { fromJson, featureGeometry, getJsonType }
