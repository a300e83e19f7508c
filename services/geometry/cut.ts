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

interface Piece {
  index: number
  geometry: GeometryJson
}

/**
 * Cuts geometries along a line. Piece k comes from input `cutIndexes[k]`, and geometries that the line doesn't cut are
 * left out. The largest piece comes first, and includes the parts that the line missed.
 */
const cut: Operation = async (database, parameters) => {
  const { kind, geometries } = readGeometries(parameters, 'target')
  const reference = await readSpatialReference(database, parameters.sr)
  const cutter = readGeometry(parameters, 'cutter')
  const cutAll = kind === 'corvaneGeometryPolyline' ? cutLines : cutAreas
  const pieces = await cutAll(database, geometries, cutter)
  return {
    geometryType: kind,
    cutIndexes: pieces.map(({ index }) => index),
    geometries: withReference(
      pieces.map(({ geometry }) => geometry),
      reference,
    ),
  }
}
export default cut

async function cutAreas(database: Database, areas: GeometryJson[], cutter: GeometryJson): Promise<Piece[]> {
  const rows = await database.compute<{ index: number; geometry: string }>(
    `WITH cutter AS (SELECT ST_UnaryUnion(g) AS line FROM ${rowsOf(2)} AS list),
      parts AS (SELECT index, part.path, part.geom FROM ${rowsOf(1)} AS list, ST_Dump(${makeValid('g')}) AS part
        WHERE ST_Dimension(part.geom) = 2),
      pieces AS (SELECT index, piece.geom, count(*) OVER (PARTITION BY index, parts.path) > 1 AS is_cut
        FROM parts, cutter, ST_Dump(ST_Split(parts.geom, line)) AS piece),
      ranked AS (SELECT index, geom, is_cut, row_number() OVER (PARTITION BY index, is_cut ORDER BY ST_Area(geom) DESC) AS rank
        FROM pieces WHERE index IN (SELECT index FROM pieces WHERE is_cut))
    SELECT index, ST_AsGeoJSON(ST_Collect(geom), 15, 0) AS geometry
      FROM ranked GROUP BY index, CASE WHEN is_cut THEN rank ELSE 1 END
      ORDER BY index, CASE WHEN is_cut THEN rank ELSE 1 END`,
    [asParameter(areas), asParameter([cutter])],
  )
  return rows.map(({ index, geometry }) => ({
    index,
    geometry: parseGeometry(geometry, 'corvaneGeometryPolygon'),
  }))
}

/** Where a side of a path meets the cutter: at a position, or from `first` to `last`. Whole numbers are corners. */
type Intersection = Record<'index' | 'part' | 'first' | 'last', number>

/** Cuts each pass of a line separately, because many lines go there and back. */
async function cutLines(database: Database, lines: GeometryJson[], cutter: GeometryJson): Promise<Piece[]> {
  const intersections = await database.compute<Intersection>(
    `WITH cutter AS (SELECT ST_UnaryUnion(g) AS line FROM ${rowsOf(2)} AS list),
      sides AS (SELECT index, side.path, side.geom, line
        FROM cutter, ${rowsOf(1)} AS list, ST_DumpSegments(g) AS side WHERE side.geom && line)
    SELECT index, sides.path[1] - 1 AS part, min(position) AS first, max(position) AS last
      FROM sides, ST_Dump(ST_Intersection(sides.geom, line)) AS intersection, ST_DumpPoints(intersection.geom) AS point,
        LATERAL ${positionSql('sides', 'point.geom')} AS positions(position)
      GROUP BY index, sides.path, intersection.path ORDER BY index, part, first, last`,
    [asParameter(lines), asParameter([cutter])],
  )
  return lines.flatMap((line, index) => {
    const parts = pathsOf(line).map((path, part) =>
      divide(
        path,
        intersections.filter((intersection) => intersection.index === index && intersection.part === part),
      ),
    )
    const pieces = parts
      .filter(({ length }) => length > 1)
      .flat()
      .sort((a, b) => lengthOf(b) - lengthOf(a))
    const uncut = parts.filter(({ length }) => length === 1).flat()
    return pieces.map((path, i) => ({ index, geometry: { paths: i ? [path] : [path, ...uncut] } }))
  })
}

/**
 * Where path and cutter run together, the path is cut at both ends of that stretch. The start of a closed path doesn't
 * count as an end.
 */
function divide(path: Coordinates[], intersections: Intersection[]): Coordinates[][] {
  const stretches: Pick<Intersection, 'first' | 'last'>[] = []
  for (const { first, last } of intersections) {
    const previous = stretches.at(-1)
    if (previous && first <= previous.last) previous.last = Math.max(previous.last, last)
    else stretches.push({ first, last })
  }
  const end = path.length - 1
  const positions = new Set(stretches.flatMap(({ first, last }) => [first, last]))
  const isClosed = path[0][0] === path[end][0] && path[0][1] === path[end][1]
  const isCutAtStart = positions.has(0) || positions.has(end)
  const cuts = [...new Set([0, ...positions, end])]
  const pieces = cuts.slice(1).map((to, index) => slicePath(path, cuts[index], to))
  if (!isClosed || isCutAtStart || pieces.length < 2) return pieces
  const [first, ...others] = pieces
  return [...others.slice(0, -1), [...others.at(-1)!, ...first.slice(1)]]
}
