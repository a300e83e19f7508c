import wrapToWorld from './wrapToWorld'

/** A tenth of a millimeter, in degrees. */
const gridSize = 1e-9
/**
 * A projection that is accurate along one meridian from pole to pole: its ID, the meridian, the distance from the
 * equator to the poles in meters, and the scale factor.
 */
const [planeSrid, meridian, poleDistance, scale] = [32631, 3, 9_997_964, 0.9996]
/** The width in degrees around the meridian in which lengths are accurate to a thousandth. */
const columnWidth = 5

/**
 * SQL for everything within `distance` meters of `around`, a shape in degrees. The result for a point is a true circle.
 * OFFSET keeps the database from computing a shape again each time its name is used.
 */
export default function bufferOnEllipsoid(corners = 120): string {
  return `CASE WHEN GeometryType(around) = 'POINT' AND distance BETWEEN 1e-3 AND 5e6 THEN ${circleSql(corners)}
    WHEN distance < 0 THEN ST_Difference(around, ${bufferSql('ST_Boundary(around)')}, ${gridSize})
    ELSE ${bufferSql('around')} END`
}

function circleSql(corners: number): string {
  const longitudeDifference = 'ST_X(edge) - ST_X(around)'
  const corner = `ST_MakePoint(ST_X(edge) - 360 * round((${longitudeDifference}) / 360), ST_Y(edge))`
  return `(SELECT ${wrapToWorld('shape', 180)} FROM (
    SELECT ST_SetSRID(ST_MakePolygon(ST_MakeLine(${corner} ORDER BY step)), 4326) AS shape
    FROM (SELECT step, ST_Project(around::geography, distance, radians(step % ${corners} * 360.0 / ${corners}))::geometry AS edge
      FROM generate_series(0, ${corners}) AS step OFFSET 0) AS edges OFFSET 0) AS circle)`
}

/**
 * Cuts a shape into narrow columns, rotates each to where the projection is accurate, buffers it, and rotates it back.
 */
function bufferSql(shape: string): string {
  const width = 'ST_XMax(shape) - ST_XMin(shape)'
  const west = `ST_XMin(shape) + ${columnWidth} * (index - 1)`
  // Columns overlap slightly, because points on an edge may end up on either side of it.
  const column = `ST_Expand(ST_MakeEnvelope(${west}, -90, ${west} + ${columnWidth}, 90, 4326), 1e-6)`
  // Sides that are straight in degrees are curved in the projection, so they need more corners.
  const columns = `SELECT CASE WHEN ${width} <= ${columnWidth} THEN shape ELSE ST_Intersection(shape, ${column}, ${gridSize}) END AS part
    FROM (SELECT ST_Segmentize(${shape}, 0.1) AS shape OFFSET 0) AS segmented,
      generate_series(1, greatest(1, ceil((${width}) / ${columnWidth}))::int) AS index OFFSET 0`
  const rotated = `SELECT part, ${meridian} - (ST_XMin(part) + ST_XMax(part)) / 2 AS rotation FROM (${columns}) AS columns
    WHERE NOT ST_IsEmpty(part) OFFSET 0`
  const buffers = `SELECT rotation, ST_Buffer(ST_Transform(ST_Translate(part, rotation, 0), ${planeSrid}), abs(distance) * ${scale}, 32) AS buffered
    FROM (${rotated}) AS rotated OFFSET 0`
  const withoutPoles = `CASE WHEN greatest(ST_YMax(buffered), -ST_YMin(buffered)) < ${poleDistance} THEN buffered ELSE ST_Difference(buffered, ${slits}, 1e-3) END`
  // Outlines that nearly touch may really touch after they are rotated back.
  const rotatedBack = `SELECT ST_MakeValid(ST_Translate(ST_Transform(${withoutPoles}, 4326), -rotation, 0), 'method=structure') AS shape
    FROM (${buffers}) AS buffers OFFSET 0`
  return `(SELECT ST_Union(${wrapToWorld('shape', 180)}, ${gridSize}) FROM (${rotatedBack}) AS shapes)`
}

/**
 * The poles, and a slit from each along the date line. Cutting them out leaves no outline that goes around a pole,
 * which degrees can't express.
 */
const slits = `(SELECT ST_Union(part, 1e-3) FROM (
  SELECT ST_Buffer(ST_SetSRID(ST_MakePoint(500000, side * ${poleDistance}), ${planeSrid}), 1200) AS part FROM unnest(ARRAY[-1, 1]) AS side
  UNION ALL SELECT ST_Transform(ST_Segmentize(ST_MakeEnvelope(west, side * 30, west + 1e-3, side * 89.99, 4326), 0.5), ${planeSrid})
  FROM unnest(ARRAY[-1, 1]) AS side, unnest(ARRAY[-180, 179.999]) AS west) AS parts)`
