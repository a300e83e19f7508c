import { lngLatToXY, xyToLngLat } from 'corvane/geometry/webMercatorUtils'
import { coordinatesIn } from 'rules/places/table'

/** Why a row has no location. */
export type Issue = 'missing' | 'noNumber' | 'nowhere'

/** The location of a row in Web Mercator, from the texts of its latitude (y) and longitude (x). */
export default function locate(
  latitude: string | undefined,
  longitude: string | undefined,
  isInDegrees: boolean,
): [x: number, y: number] | Issue {
  const coordinates = coordinatesIn(latitude, longitude)
  if (typeof coordinates === 'string') return coordinates
  const [x, y] = coordinates
  const [lng, lat] = isInDegrees ? [x, y] : xyToLngLat(x, y, true)
  // In Web Mercator, the poles are infinitely far away.
  if (!(Math.abs(lng) <= 180 && Math.abs(lat) < 90)) return 'nowhere'
  return isInDegrees ? lngLatToXY(x, y) : [x, y]
}
