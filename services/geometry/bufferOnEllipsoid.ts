import wrapToWorld from './wrapToWorld'

/** A tenth of a millimeter, in degrees. */
const gridSize = 1e-9
/**
 * A projection that is accurate along one meridian from pole to pole: its ID, the meridian, the distance from the
 * equator to the poles in meters, and the scale factor.
 */
const [plane, meridian, pole, scale] = [32631, 3, 9_997_964, 0.9996]
/** The width in degrees around the meridian in which lengths are accurate to a thousandth. */
const columnWidth = 5

/**
 * SQL for everything within `distance` meters of `around`, a shape in degrees. The result for a point is a true circle.
 * OFFSET keeps the database from computing a shape again each time its name is used.
 */
export default function bufferOnEllipsoid(corners = 120): string {
  return `CASE WHEN GeometryType(around) = 'POINT' AND distance BETWEEN 1e-3 AND 5e6 THEN ${circle(corners)}
    WHEN distance < 0 THEN ST_Difference(around, ${bufferSql('ST_Boundary(around)')}, ${gridSize})
    ELSE ${bufferSql('around')} END`
}

function circle(corners: number): string {
  const longitudeDifference = 'ST_X(edge) - ST_X(around)'
  const corner = `ST_MakePoint(ST_X(edge) - 360 * round((${longitudeDifference}) / 360), ST_Y(edge))`
  return `(SELECT ${wrapToWorld('whole', 180)} FROM (
    SELECT ST_SetSRID(ST_MakePolygon(ST_MakeLine(${corner} ORDER BY step)), 4326) AS whole
    FROM (SELECT step, ST_Project(around::geography, distance, radians(step % ${corners} * 360.0 / ${corners}))::geometry AS edge
      FROM generate_series(0, ${corners}) AS step OFFSET 0) AS edges OFFSET 0) AS circle)`
}

/**
 * Cuts a shape into narrow columns, rotates each to where the projection is accurate, buffers it, and rotates it back.
 */
function bufferSql(shape: string): string {
  const width = 'ST_XMax(whole) - ST_XMin(whole)'
  const west = `ST_XMin(whole) + ${columnWidth} * (index - 1)`
  // Columns overlap slightly, because points on an edge may end up on either side of it.
  const column = `ST_Expand(ST_MakeEnvelope(${west}, -90, ${west} + ${columnWidth}, 90, 4326), 1e-6)`
  // Sides that are straight in degrees are curved in the projection, so they need more corners.
  const columns = `SELECT CASE WHEN ${width} <= ${columnWidth} THEN whole ELSE ST_Intersection(whole, ${column}, ${gridSize}) END AS part
    FROM (SELECT ST_Segmentize(${shape}, 0.1) AS whole OFFSET 0) AS given,
      generate_series(1, greatest(1, ceil((${width}) / ${columnWidth}))::int) AS index OFFSET 0`
  const rotated = `SELECT part, ${meridian} - (ST_XMin(part) + ST_XMax(part)) / 2 AS rotation FROM (${columns}) AS columns
    WHERE NOT ST_IsEmpty(part) OFFSET 0`
  const buffers = `SELECT rotation, ST_Buffer(ST_Transform(ST_Translate(part, rotation, 0), ${plane}), abs(distance) * ${scale}, 32) AS reach
    FROM (${rotated}) AS turned OFFSET 0`
  const withoutPoles = `CASE WHEN greatest(ST_YMax(reach), -ST_YMin(reach)) < ${pole} THEN reach ELSE ST_Difference(reach, ${slits}, 1e-3) END`
  // Outlines that nearly touch may really touch after they are rotated back.
  const rotatedBack = `SELECT ST_MakeValid(ST_Translate(ST_Transform(${withoutPoles}, 4326), -rotation, 0), 'method=structure') AS whole
    FROM (${buffers}) AS reaches OFFSET 0`
  return `(SELECT ST_Union(${wrapToWorld('whole', 180)}, ${gridSize}) FROM (${rotatedBack}) AS wholes)`
}

/**
 * The poles, and a slit from each along the date line. Cutting them out leaves no outline that goes around a pole,
 * which degrees can't express.
 */
const slits = `(SELECT ST_Union(part, 1e-3) FROM (
  SELECT ST_Buffer(ST_SetSRID(ST_MakePoint(500000, side * ${pole}), ${plane}), 1200) AS part FROM unnest(ARRAY[-1, 1]) AS side
  UNION ALL SELECT ST_Transform(ST_Segmentize(ST_MakeEnvelope(west, side * 30, west + 1e-3, side * 89.99, 4326), 0.5), ${plane})
  FROM unnest(ARRAY[-1, 1]) AS side, unnest(ARRAY[-180, 179.999]) AS west) AS parts)`
