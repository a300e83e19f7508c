import {
  asParameter,
  type Operation,
  parseGeometry,
  readGeometries,
  rowsOf,
  withReference,
} from './Operation'
import { readSpatialReference } from './references'
import united, { isHairline, toleranceOf } from './united'

/**
 * Creates polygons on free ground next to existing ones. They fill everything within closed lines, or the gaps that
 * open lines border on.
 */
const autoComplete: Operation = async (database, parameters) => {
  const polygons = readGeometries(parameters, 'polygons').geometries
  const lines = readGeometries(parameters, 'polylines').geometries
  const reference = await readSpatialReference(database, parameters.sr)
  const tolerance = toleranceOf(reference)
  const rows = await database.compute<{ geometry: string }>(
    `WITH ${united(rowsOf(1), tolerance)},
      lines AS (SELECT ST_Union(g) AS line, ST_BuildArea(ST_Collect(path.geom) FILTER (WHERE ST_IsClosed(path.geom))) AS drawn
        FROM ${rowsOf(2)} AS list, ST_Dump(g) AS path),
      faces AS (SELECT face.geom, ST_PointOnSurface(face.geom) AS inner_point, line, drawn, shape
        FROM united, lines, ST_Dump(ST_Polygonize(ARRAY[ST_Union(coalesce(ST_Boundary(shape), line), line)])) AS face)
    SELECT ST_AsGeoJSON(geom, 15, 0) AS geometry FROM faces
      WHERE NOT coalesce(ST_Intersects(shape, inner_point), false) AND NOT ${isHairline('geom', tolerance)} AND CASE WHEN drawn IS NULL
        THEN ST_Length(ST_Intersection(ST_Boundary(geom), ST_Buffer(line, sqrt(ST_Area(geom)) * 1e-7))) > sqrt(ST_Area(geom)) * 1e-5
        ELSE ST_Intersects(drawn, inner_point) END`,
    [asParameter(polygons), asParameter(lines)],
  )
  const kind = 'corvaneGeometryPolygon'
  return {
    geometryType: kind,
    geometries: withReference(
      rows.map(({ geometry }) => parseGeometry(geometry, kind)),
      reference,
    ),
  }
}
export default autoComplete
