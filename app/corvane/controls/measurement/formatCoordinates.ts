import type Point from '../../geometry/Point'
import toSexagesimal from '../../geometry/toSexagesimal'
import units from '../../units'

/** A point's longitude and latitude as text. The further the map is zoomed in, the more decimals they have. */
export default function formatCoordinates(point: Point, format: string, scale: number): [string, string] {
  const { x, y } = point.normalize()
  const toText =
    format === units.DEGREE_MINUTE_SECONDS
      ? (degrees: number) =>
          formatMinutes(degrees, countAbove(scale, 90_000, 9000, 900) + Number(scale <= 90))
      : (degrees: number) => degrees.toFixed(6 + countAbove(scale, 500, 50, 5))
  return [toText(x), toText(y)]
}

function countAbove(scale: number, ...limits: number[]): number {
  return limits.filter((limit) => scale < limit).length
}

function formatMinutes(angle: number, decimals: number): string {
  const { isNegative, degrees, minutes, seconds } = toSexagesimal(angle, decimals)
  return `${isNegative ? '-' : ''}${degrees}°${minutes}'${seconds.toFixed(decimals)}"`
}
