import { asParameter, type Operation, read, readGeometries, rowsOf, sound, withReference } from './Operation'
import { readReference } from './references'

/** New polygons between lines and the polygons that are there already. */
const autoComplete: Operation = async (database, parameters) => {
  const polygons = readGeometries(parameters, 'polygons').geometries
  const lines = readGeometries(parameters, 'polylines').geometries
  const reference = await readReference(database, parameters.sr)
  const rows = await database.compute<{ geometry: string }>(
    `WITH present AS (SELECT ST_Union(${sound('g')}) AS shape FROM ${rowsOf(1)} AS list),
      lines AS (SELECT ST_Union(g) AS line FROM ${rowsOf(2)} AS list),
      net AS (SELECT ST_Polygonize(ST_Union(coalesce(ST_Boundary(shape), line), line)) AS faces FROM present, lines),
      faces AS (SELECT face.geom, line, shape FROM present, lines, net, ST_Dump(net.faces) AS face)
    SELECT ST_AsGeoJSON(geom, 15, 0) AS geometry FROM faces
      WHERE NOT coalesce(ST_Intersects(shape, ST_PointOnSurface(geom)), false)
        AND ST_Length(ST_Intersection(ST_Boundary(geom), ST_Buffer(line, sqrt(ST_Area(geom)) * 1e-7))) > sqrt(ST_Area(geom)) * 1e-5`,
    [asParameter(polygons), asParameter(lines)],
  )
  const kind = 'corvaneGeometryPolygon'
  return {
    geometryType: kind,
    geometries: withReference(
      rows.map(({ geometry }) => read(geometry, kind)),
      reference,
    ),
  }
}
export default autoComplete
