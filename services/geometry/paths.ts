import { type Coordinates, type GeometryJson, toGeoJson } from './json'

/** The paths of a line, as the database has them. */
export function pathsOf(line: GeometryJson): Coordinates[][] {
  return toGeoJson(line).coordinates as Coordinates[][]
}

/** The place of a point on a path's side in the whole path; rounding leaves nothing between it and a corner. */
export function placeOn(side: string, point: string): string {
  return `(SELECT ${side}.path[2] - 1 + CASE WHEN abs(part - round(part)) < 1e-9 THEN round(part) ELSE part END
    FROM ST_LineLocatePoint(${side}.geom, ${point}) AS part)`
}

/** The course from one place to another, backwards, too. Whole numbers are a path's corners. */
export function between(path: Coordinates[], from: number, to: number): Coordinates[] {
  if (from > to) return between(path, to, from).reverse()
  return [pointAt(path, from), ...path.slice(Math.floor(from) + 1, Math.ceil(to)), pointAt(path, to)]
}

function pointAt(path: Coordinates[], place: number): Coordinates {
  const [corner, part] = [Math.floor(place), place % 1]
  const [from, to] = [path[corner], path[corner + 1]]
  return part ? [from[0] + (to[0] - from[0]) * part, from[1] + (to[1] - from[1]) * part] : from
}

export function lengthOf(path: Coordinates[]): number {
  return path
    .slice(1)
    .reduce((sum, [x, y], index) => sum + Math.hypot(x - path[index][0], y - path[index][1]), 0)
}
