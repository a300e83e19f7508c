import type Database from '../database/Database'
import type { Coordinates, GeometryJson } from './json'
import {
  asParameter,
  makeValid,
  type Operation,
  parseGeometry,
  readGeometries,
  readGeometry,
  rowsOf,
  withReference,
} from './Operation'
import { lengthOf, pathsOf, positionSql, slicePath } from './paths'
import { readSpatialReference } from './references'

/**
 * Reroutes a line or an outline along another line, between the points where the two meet. If this changes nothing, the
 * result is a line without paths.
 */
const reshape: Operation = async (database, parameters) => {
  const { kind, geometries } = readGeometries(parameters, 'target')
  const reference = await readSpatialReference(database, parameters.sr)
  const line = readGeometry(parameters, 'reshaper')
  const reshapeGeometry = kind === 'corvaneGeometryPolyline' ? reshapeLine : reshapePolygon
  const geometry = await reshapeGeometry(database, geometries[0], line)
  return {
    geometryType: geometry ? kind : 'corvaneGeometryPolyline',
    geometry: withReference([geometry ?? { paths: [] }], reference)[0],
  }
}
export default reshape

/**
 * Reshapes each part by itself. A line across a part cuts off the smaller piece, and an arc outside adds the ground up
 * to the outline. Holes change only if the line doesn't change the outline around them. The result is assembled from
 * the cells between all lines, because overlays fail where borders nearly coincide.
 */
async function reshapePolygon(
  database: Database,
  polygon: GeometryJson,
  line: GeometryJson,
): Promise<GeometryJson | null> {
  const filled = (face: string) => `ST_MakePolygon(ST_ExteriorRing(${face}))`
  const facesOf = (lines: string) => `ST_Dump(ST_Polygonize(ARRAY[ST_Union(${lines}, line)]))`
  const [row] = await database.compute<{ geometry: string | null }>(
    `WITH input AS MATERIALIZED (SELECT ${makeValid('target.g')} AS shape, ST_UnaryUnion(reshaper.g) AS line
        FROM ${rowsOf(1)} AS target, ${rowsOf(2)} AS reshaper),
      cells AS MATERIALIZED (SELECT cell.geom, inner_point, ST_Covers(shape, inner_point) AS is_ground
        FROM input, ${facesOf('ST_Boundary(shape)')} AS cell, ST_PointOnSurface(cell.geom) AS inner_point),
      rings AS MATERIALIZED (SELECT part.path AS part, ring.path AS ring, ring.path[1] > 0 AS is_hole, ring.geom
        FROM input, ST_Dump(shape) AS part, ST_DumpRings(part.geom) AS ring),
      faces AS MATERIALIZED (SELECT part, ring, is_hole, face.geom, ST_Covers(rings.geom, ST_PointOnSurface(face.geom)) AS is_inside
        FROM input, rings, ${facesOf('ST_Boundary(rings.geom)')} AS face WHERE ST_Intersects(ST_Boundary(rings.geom), line)),
      largest AS (SELECT DISTINCT ON (part, ring) part, ring, faces.geom FROM faces, LATERAL (SELECT sum(ST_Area(cells.geom)) AS size
          FROM cells WHERE is_ground <> is_hole AND ST_Covers(${filled('faces.geom')}, inner_point)) AS sizes
        WHERE is_inside ORDER BY part, ring, size DESC NULLS LAST),
      changed AS (SELECT part, ring, ${filled('ST_Union(faces.geom)')} AS geom FROM faces JOIN largest USING (part, ring)
        WHERE faces.geom = largest.geom OR NOT is_inside AND ST_Relate(faces.geom, largest.geom, '****1****') GROUP BY part, ring),
      outlines AS (SELECT part, is_hole, rings.geom AS original, coalesce(changed.geom, rings.geom) AS geom,
          EXISTS (SELECT FROM cells WHERE ST_Covers(changed.geom, inner_point) <> ST_Covers(rings.geom, inner_point)) AS is_changed
        FROM rings LEFT JOIN changed USING (part, ring)),
      borders AS MATERIALIZED (SELECT is_hole, original,
          CASE WHEN is_hole AND bool_or(is_changed AND NOT is_hole) OVER (PARTITION BY part) THEN original ELSE geom END AS geom
        FROM outlines),
      reshaped AS (SELECT geom, is_ground, EXISTS (SELECT FROM borders AS ground WHERE NOT is_hole AND ST_Covers(ground.geom, inner_point)
          AND NOT EXISTS (SELECT FROM borders AS hole
            WHERE is_hole AND ST_Covers(hole.geom, inner_point) AND NOT ST_Covers(hole.original, ground.original))) AS is_result FROM cells)
    SELECT ST_AsGeoJSON(ST_Union(geom) FILTER (WHERE is_result), 15, 0) AS geometry FROM reshaped HAVING bool_or(is_result <> is_ground)`,
    [asParameter([polygon]), asParameter([line])],
  )
  return row ? parseGeometry(row.geometry, 'corvaneGeometryPolygon') : null
}

/** Where a path meets the reshaper, as positions along both. Whole numbers are corners. */
type Intersection = Record<'part' | 'position' | 'reshaperPosition', number>

async function reshapeLine(
  database: Database,
  target: GeometryJson,
  line: GeometryJson,
): Promise<GeometryJson | null> {
  const reshaperPath = pathsOf(line).flat()
  const sides = (list: number) =>
    `(SELECT side.path, side.geom FROM ${rowsOf(list)} AS list, ST_DumpSegments(g) AS side)`
  const intersections = await database.compute<Intersection>(
    `SELECT DISTINCT target.path[1] - 1 AS part, ${positionSql('target', 'intersection.geom')} AS position,
        ${positionSql('reshaper', 'intersection.geom')} AS "reshaperPosition"
      FROM ${sides(1)} AS target JOIN ${sides(2)} AS reshaper ON target.geom && reshaper.geom,
        ST_DumpPoints(ST_Intersection(target.geom, reshaper.geom)) AS intersection
      ORDER BY part, position, "reshaperPosition"`,
    [asParameter([target]), asParameter([{ paths: [reshaperPath] }])],
  )
  const paths = pathsOf(target)
  const changed = paths.map((path, part) =>
    reroute(
      path,
      intersections.filter((intersection) => intersection.part === part),
      reshaperPath,
    ),
  )
  return String(changed) === String(paths) ? null : { paths: changed }
}

type Stretch = [first: Intersection, last: Intersection]

function reroute(
  path: Coordinates[],
  intersections: Intersection[],
  reshaperPath: Coordinates[],
): Coordinates[] {
  const stretches = findStretches(intersections)
  if (!stretches.length) return path
  const end = path.length - 1
  const [[first, last]] = stretches
  const replaced = slicePath(path, first.position, last.position)
  const isClosed = String(path[0]) === String(path[end])
  const isRevisited = intersections.some(
    ({ position }) =>
      (position > 0 && position < first.position) || (position > last.position && position < end),
  )
  // On a closed line, too, replace the shorter side.
  if (isClosed && !isRevisited && lengthOf(replaced) > lengthOf(path) / 2)
    return withoutRepeats([
      ...replaced,
      ...slicePath(reshaperPath, last.reshaperPosition, first.reshaperPosition).slice(1, -1),
      replaced[0],
    ])
  const pieces = stretches.map(([first, last], index) => [
    ...slicePath(path, index ? stretches[index - 1][1].position : 0, first.position),
    ...slicePath(reshaperPath, first.reshaperPosition, last.reshaperPosition).slice(1, -1),
  ])
  return withoutRepeats([...pieces.flat(), ...slicePath(path, stretches.at(-1)![1].position, end)])
}

/**
 * The stretches of a path to replace, each from one end of what path and reshaper share to the other. If the path comes
 * back that way, that part is replaced, too. If it only turns around, its way back stays, because it may differ.
 */
function findStretches(intersections: Intersection[]): Stretch[] {
  const positions = intersections.map(({ reshaperPosition }) => reshaperPosition).sort((a, b) => a - b)
  const offsetFromMiddle = ({ reshaperPosition }: Intersection) =>
    reshaperPosition - (positions[0] + positions.at(-1)!) / 2
  const ends: Intersection[][] = []
  for (const intersection of intersections) {
    const previous = ends.at(-1)
    if (previous && offsetFromMiddle(previous[0]) > 0 === offsetFromMiddle(intersection) > 0)
      previous.push(intersection)
    else ends.push([intersection])
  }
  const outermost = (end: Intersection[]) =>
    end.reduce((one, other) =>
      Math.abs(offsetFromMiddle(other)) > Math.abs(offsetFromMiddle(one)) ? other : one,
    )
  const isSamePoint = (target: Intersection) => (other: Intersection) =>
    Math.abs(target.reshaperPosition - other.reshaperPosition) < 1e-6
  const stretches: Stretch[] = []
  for (const [index, to] of ends.slice(1).entries()) {
    const from = ends[index]
    const first = from.findLast(isSamePoint(index ? outermost(from) : from[0]))!
    const last = to.find(isSamePoint(index + 2 < ends.length ? outermost(to) : to.at(-1)!))!
    if (first !== stretches.at(-1)?.[1] && first.position < last.position) stretches.push([first, last])
  }
  return stretches
}

function withoutRepeats(path: Coordinates[]): Coordinates[] {
  return path.filter((point, index) => String(point) !== String(path[index - 1]))
}
