import {
  asParameter,
  dimensionOf,
  type Operation,
  read,
  readGeometries,
  readGeometry,
  rowsOf,
  sound,
  withReference,
} from './Operation'
import { readReference } from './references'

/**
 * Cuts geometries along a line. Piece k comes from input `cutIndexes[k]`; what the line doesn't cut isn't
 * answered. The largest piece comes first and keeps the parts that the line missed.
 */
const cut: Operation = async (database, parameters) => {
  const { kind, geometries } = readGeometries(parameters, 'target')
  const reference = await readReference(database, parameters.sr)
  const cutter = readGeometry(parameters, 'cutter')
  const rows = await database.compute<{ place: number; geometry: string }>(
    `WITH cutter AS (SELECT ST_UnaryUnion(g) AS line FROM ${rowsOf(2)} AS list),
      parts AS (SELECT place, part.path, part.geom FROM ${rowsOf(1)} AS list, ST_Dump(${sound('g')}) AS part
        WHERE ST_Dimension(part.geom) = $3::int - 1),
      shared AS (SELECT place, path, geom, ST_Intersection(geom, line) AS meeting FROM parts, cutter),
      pieces AS (SELECT place, piece.geom, count(*) OVER (PARTITION BY place, shared.path) > 1 AS cut
        FROM shared, cutter, ST_Dump(ST_Split(shared.geom, CASE
          -- Where one line runs along another, it is cut at both ends of that.
          WHEN ST_Dimension(shared.geom) = 1 AND ST_Dimension(meeting) = 1 THEN ST_Boundary(ST_CollectionExtract(meeting, 2))
          ELSE line END)) AS piece),
      ranked AS (SELECT place, geom, cut, row_number() OVER (PARTITION BY place, cut ORDER BY ST_Area(geom) DESC, ST_Length(geom) DESC) AS rank
        FROM pieces WHERE place IN (SELECT place FROM pieces WHERE cut))
    SELECT place, ST_AsGeoJSON(ST_Collect(geom), 15, 0) AS geometry
      FROM ranked GROUP BY place, CASE WHEN cut THEN rank ELSE 1 END
      ORDER BY place, CASE WHEN cut THEN rank ELSE 1 END`,
    [asParameter(geometries), asParameter([cutter]), dimensionOf(kind)],
  )
  return {
    geometryType: kind,
    cutIndexes: rows.map(({ place }) => place),
    geometries: withReference(
      rows.map(({ geometry }) => read(geometry, kind)),
      reference,
    ),
  }
}
export default cut
