import type Point from '../../geometry/Point'
import units from '../../units'

/** Longitude and latitude of a place in degrees, with more decimals the closer the map is. */
export default function placeTexts(place: Point, format: string, scale: number): [string, string] {
  const { x, y } = place.normalize()
  const write =
    format === units.DEGREE_MINUTE_SECONDS
      ? (degrees: number) => sexagesimal(degrees, below(scale, 90_000, 9000, 900) + Number(scale <= 90))
      : (degrees: number) => degrees.toFixed(6 + below(scale, 500, 50, 5))
  return [write(x), write(y)]
}

function below(scale: number, ...limits: number[]): number {
  return limits.filter((limit) => scale < limit).length
}

/** Counts in the smallest part that is shown, so that no 60 seconds come out. */
function sexagesimal(degrees: number, places: number): string {
  const parts = 10 ** places
  const total = Math.round(Math.abs(degrees) * 3600 * parts)
  const minutes = Math.floor(total / (60 * parts))
  const seconds = ((total % (60 * parts)) / parts).toFixed(places)
  return `${total && degrees < 0 ? '-' : ''}${Math.floor(minutes / 60)}°${minutes % 60}'${seconds}"`
}
