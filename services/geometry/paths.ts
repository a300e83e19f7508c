import { type Coordinates, type GeometryJson, toGeoJson } from './json'

/** The paths of a line as the database gets them, without those that have only one point. */
export function pathsOf(line: GeometryJson): Coordinates[][] {
  return toGeoJson(line).coordinates as Coordinates[][]
}

/** SQL for the position along a path of a point on one of its sides. Rounding errors next to a corner are removed. */
export function positionSql(side: string, point: string): string {
  return `(SELECT ${side}.path[2] - 1 + CASE WHEN abs(fraction - round(fraction)) < 1e-9 THEN round(fraction) ELSE fraction END
    FROM ST_LineLocatePoint(${side}.geom, ${point}) AS fraction)`
}

/** The part of a path between two positions, reversed if `from` comes after `to`. Whole numbers are corners. */
export function slicePath(path: Coordinates[], from: number, to: number): Coordinates[] {
  if (from > to) return slicePath(path, to, from).reverse()
  return [pointAt(path, from), ...path.slice(Math.floor(from) + 1, Math.ceil(to)), pointAt(path, to)]
}

function pointAt(path: Coordinates[], position: number): Coordinates {
  const [corner, fraction] = [Math.floor(position), position % 1]
  const [from, to] = [path[corner], path[corner + 1]]
  return fraction ? [from[0] + (to[0] - from[0]) * fraction, from[1] + (to[1] - from[1]) * fraction] : from
}

export function lengthOf(path: Coordinates[]): number {
  return path
    .slice(1)
    .reduce((sum, [x, y], index) => sum + Math.hypot(x - path[index][0], y - path[index][1]), 0)
}
