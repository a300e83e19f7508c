import SpatialReference, { type SpatialReferenceJSON } from '../SpatialReference'
import Extent from './Extent'
import type Geometry from './Geometry'
import { latitudeOf, longitudeOf, mercatorX, mercatorY } from './mercator'
import transform, { type Mapping } from './transform'

const webMercator = { wkid: 102100, latestWkid: 3857 }

/**
 * Converts web Mercator coordinates to [longitude, latitude]. The longitude is within ±180 unless `isLinear` is set.
 */
export function xyToLngLat(x: number, y: number, isLinear = false): [number, number] {
  const longitude = longitudeOf(x)
  return [isLinear ? longitude : longitude - 360 * Math.floor((longitude + 180) / 360), latitudeOf(y)]
}

export function lngLatToXY(longitude: number, latitude: number): [number, number] {
  return [mercatorX(longitude), mercatorY(latitude)]
}

export function geographicToWebMercator<T extends Geometry>(geometry: T): T {
  return transform(geometry, ([x, y]) => lngLatToXY(x, y), webMercator)
}

/** Without `isLinear`, longitudes are within ±180. Set it for lines and areas across the date line. */
export function webMercatorToGeographic<T extends Geometry>(geometry: T, isLinear = false): T {
  // Wrapping the ends of an extent separately would turn it inside out.
  const skipsWrapping = isLinear || geometry instanceof Extent
  return transform(geometry, ([x, y]) => xyToLngLat(x, y, skipsWrapping), { wkid: 4326 })
}

/** A coordinate system, or something that has one, such as a map. */
type ReferenceSource = { spatialReference: SpatialReference } | SpatialReference | SpatialReferenceJSON

/** Converts between geographic coordinates and web Mercator. Null for other systems. */
export function project<T extends Geometry>(geometry: T, target: ReferenceSource): T | null {
  const reference = referenceOf(target)
  const mapping = mappingBetween(geometry.spatialReference, reference)
  return mapping && transform(geometry, mapping, reference)
}

function referenceOf(source: ReferenceSource): SpatialReference {
  return SpatialReference.from('spatialReference' in source ? source.spatialReference : source)
}

const identity: Mapping = (position) => position

function mappingBetween(source: SpatialReference, target: SpatialReference): Mapping | null {
  if (source.equals(target)) return identity
  if (source.isGeographic() && target.isWebMercator()) return ([x, y]) => lngLatToXY(x, y)
  if (source.isWebMercator() && target.isGeographic()) return ([x, y]) => xyToLngLat(x, y, true)
  return null
}

const webMercatorUtils = {
  xyToLngLat,
  lngLatToXY,
  geographicToWebMercator,
  webMercatorToGeographic,
  project,
}

export default webMercatorUtils
