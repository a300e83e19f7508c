import type Database from '../database/Database'
import type { GeometryJson } from './json'
import {
  asParameter,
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
 * Gives a line or an outline the course of another line between the places where the two meet. A line without paths
 * says that this changes nothing.
 */
const reshape: Operation = async (database, parameters) => {
  const { kind, geometries } = readGeometries(parameters, 'target')
  const reference = await readReference(database, parameters.sr)
  const line = readGeometry(parameters, 'reshaper')
  const change = kind === 'corvaneGeometryPolyline' ? reshapeLine : reshapePolygon
  const text = await change(database, geometries[0], line)
  const geometry = text ? read(text, kind) : { paths: [] }
  const geometryType = text ? kind : 'corvaneGeometryPolyline'
  return { geometryType, geometry: withReference([geometry], reference)[0] }
}
export default reshape

/** Chords cut off the smaller piece, arcs outside add the ground between themselves and the outline. */
async function reshapePolygon(database: Database, polygon: GeometryJson, line: GeometryJson) {
  const [row] = await database.compute<{ geometry: string | null }>(
    `WITH input AS (SELECT ${sound('target.g')} AS shape, ST_UnaryUnion(reshaper.g) AS line
        FROM ${rowsOf(1)} AS target, ${rowsOf(2)} AS reshaper),
      net AS (SELECT ST_Polygonize(ST_Union(ST_Boundary(shape), line)) AS faces FROM input),
      faces AS (SELECT face.geom, ST_Covers(shape, ST_PointOnSurface(face.geom)) AS inside
        FROM input, net, ST_Dump(net.faces) AS face),
      kept AS (SELECT geom FROM faces WHERE inside ORDER BY ST_Area(geom) DESC LIMIT 1),
      parts AS (SELECT part.geom FROM input, ST_Dump(shape) AS part
        WHERE ST_Dimension(part.geom) = 2 AND NOT ST_Intersects(part.geom, line)),
      added AS (SELECT faces.geom FROM faces, input, kept WHERE NOT inside
        AND ST_Distance(faces.geom, kept.geom) = 0 AND NOT ST_Covers(ST_BuildArea(ST_ExteriorRing(ST_GeometryN(shape, 1))), faces.geom)),
      reshaped AS (SELECT ST_Union(geom) AS geom
        FROM (SELECT geom FROM kept UNION ALL SELECT geom FROM added UNION ALL SELECT geom FROM parts) AS all_parts)
    SELECT CASE WHEN NOT ST_Equals(geom, shape) THEN ST_AsGeoJSON(geom, 15, 0) END AS geometry FROM reshaped, input`,
    [asParameter([polygon]), asParameter([line])],
  )
  return row?.geometry
}

async function reshapeLine(database: Database, target: GeometryJson, line: GeometryJson) {
  const [row] = await database.compute<{ geometry: string | null }>(
    `WITH paths AS (SELECT part.path[1] AS number, part.geom AS path_line, reshaper.line FROM ${rowsOf(1)} AS target,
        ST_Dump(target.g) AS part, (SELECT ST_LineMerge(g) AS line FROM ${rowsOf(2)} AS list) AS reshaper),
      meetings AS (SELECT number, min(ST_LineLocatePoint(path_line, meeting.geom)) AS first,
          max(ST_LineLocatePoint(path_line, meeting.geom)) AS last
        FROM paths, ST_DumpPoints(ST_Intersection(path_line, line)) AS meeting GROUP BY number HAVING count(*) > 1),
      courses AS (SELECT number, path_line, line, first, last,
          ST_LineLocatePoint(line, ST_LineInterpolatePoint(path_line, first)) AS enter,
          ST_LineLocatePoint(line, ST_LineInterpolatePoint(path_line, last)) AS leave
        FROM paths LEFT JOIN meetings USING (number)),
      changed AS (SELECT number, CASE WHEN first IS NULL OR first = last THEN path_line ELSE ST_RemoveRepeatedPoints(ST_MakeLine(ARRAY[
          ST_LineSubstring(path_line, 0, first),
          CASE WHEN enter <= leave THEN ST_LineSubstring(line, enter, leave) ELSE ST_Reverse(ST_LineSubstring(line, leave, enter)) END,
          ST_LineSubstring(path_line, last, 1)])) END AS geom, path_line FROM courses)
    SELECT ST_AsGeoJSON(ST_Collect(geom ORDER BY number), 15, 0) AS geometry FROM changed
      HAVING bool_or(NOT ST_Equals(geom, path_line))`,
    [asParameter([target]), asParameter([line])],
  )
  return row?.geometry
}
