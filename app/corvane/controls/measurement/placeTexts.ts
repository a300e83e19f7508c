import type Point from '../../geometry/Point'
import sexagesimal from '../../geometry/sexagesimal'
import units from '../../units'

/** A point's longitude and latitude as text. The further the map is zoomed in, the more decimals they have. */
export default function placeTexts(place: Point, format: string, scale: number): [string, string] {
  const { x, y } = place.normalize()
  const write =
    format === units.DEGREE_MINUTE_SECONDS
      ? (degrees: number) => withMinutes(degrees, below(scale, 90_000, 9000, 900) + Number(scale <= 90))
      : (degrees: number) => degrees.toFixed(6 + below(scale, 500, 50, 5))
  return [write(x), write(y)]
}

function below(scale: number, ...limits: number[]): number {
  return limits.filter((limit) => scale < limit).length
}

function withMinutes(angle: number, places: number): string {
  const { isNegative, degrees, minutes, seconds } = sexagesimal(angle, places)
  return `${isNegative ? '-' : ''}${degrees}°${minutes}'${seconds.toFixed(places)}"`
}
