import { lngLatToXY, xyToLngLat } from 'corvane/geometry/webMercatorUtils'

/** Why a row has no place. */
export type Issue = 'missing' | 'noNumber' | 'nowhere'

/** Where a row lies, in web Mercator, by the texts of its latitude (y) and longitude (x). */
export default function locate(
  latitude: string | undefined,
  longitude: string | undefined,
  isInDegrees: boolean,
): [x: number, y: number] | Issue {
  if (!latitude?.trim() || !longitude?.trim()) return 'missing'
  const [x, y] = [numberIn(longitude), numberIn(latitude)]
  if (Number.isNaN(x) || Number.isNaN(y)) return 'noNumber'
  const [east, north] = isInDegrees ? [x, y] : xyToLngLat(x, y, true)
  // The poles lie infinitely far away.
  if (!(Math.abs(east) <= 180 && Math.abs(north) < 90)) return 'nowhere'
  return isInDegrees ? lngLatToXY(x, y) : [x, y]
}

/** Of a whole cell; many countries write a comma before the decimals. */
function numberIn(cell: string): number {
  return Number(cell.replace(/^([+-]?\d*),(\d+)$/, '$1.$2'))
}
