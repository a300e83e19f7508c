import Extent from '../geometry/Extent'
import type Geometry from '../geometry/Geometry'
import { type GeometryTypeName, getJsonType } from '../geometry/jsonUtils'
import Polygon from '../geometry/Polygon'
import type { SpatialReferenceJSON } from '../SpatialReference'
import type TimeExtent from '../TimeExtent'

/** A coordinate system in the services' format: its WKID, or else its JSON text. */
export function encodeReference(reference: SpatialReferenceJSON & { toJson?(): object }): number | string {
  return reference.wkid ?? JSON.stringify(reference.toJson?.() ?? reference)
}

/** The start and end in milliseconds, with "null" for an open end. */
export function encodeTime(time: TimeExtent): string {
  return time
    .toJson()
    .map((moment) => moment ?? 'null')
    .join()
}

export function encodeGeometries(geometries: Geometry[]): string {
  return JSON.stringify({
    geometryType: getJsonType(geometries[0]!),
    geometries: geometries.map((geometry) => geometry.toJson()),
  })
}

export function encodeGeometry(geometry: Geometry): string {
  const geometryType: GeometryTypeName = getJsonType(geometry)
  return JSON.stringify({ geometryType, geometry: geometry.toJson() })
}

export function asPolygon(geometry: Geometry): Geometry {
  return geometry instanceof Extent ? Polygon.fromExtent(geometry) : geometry
}
