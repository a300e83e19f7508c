import inWorld from './inWorld'

/** Degrees: a tenth of a millimetre. */
const grid = 1e-9
/** A plane that is true along a meridian, here the third one, from pole to pole; metres to these, and how much it shrinks. */
const [plane, meridian, pole, scale] = [32631, 3, 9_997_964, 0.9996]
/** Degrees around that meridian where lengths are true to a thousandth. */
const widest = 5

/**
 * What lies within `distance` metres of `around`, a shape in degrees: of a point its true circle. OFFSET keeps the database
 * from working out a shape again wherever its name stands.
 */
export default function onEllipsoid(corners = 120): string {
  return `CASE WHEN GeometryType(around) = 'POINT' AND distance BETWEEN 1e-3 AND 5e6 THEN ${circle(corners)}
    WHEN distance < 0 THEN ST_Difference(around, ${reachOf('ST_Boundary(around)')}, ${grid})
    ELSE ${reachOf('around')} END`
}

function circle(corners: number): string {
  const turned = 'ST_X(edge) - ST_X(around)'
  const corner = `ST_MakePoint(ST_X(edge) - 360 * round((${turned}) / 360), ST_Y(edge))`
  return `(SELECT ${inWorld('whole', 180)} FROM (
    SELECT ST_SetSRID(ST_MakePolygon(ST_MakeLine(${corner} ORDER BY step)), 4326) AS whole
    FROM (SELECT step, ST_Project(around::geography, distance, radians(step % ${corners} * 360.0 / ${corners}))::geometry AS edge
      FROM generate_series(0, ${corners}) AS step OFFSET 0) AS edges OFFSET 0) AS circle)`
}

/** Narrow columns of a shape are turned to where the plane is true, buffered there and turned back. */
function reachOf(shape: string): string {
  const width = 'ST_XMax(whole) - ST_XMin(whole)'
  const west = `ST_XMin(whole) + ${widest} * (place - 1)`
  // They overlap a little: points on an edge may lie on either side of it.
  const column = `ST_Expand(ST_MakeEnvelope(${west}, -90, ${west} + ${widest}, 90, 4326), 1e-6)`
  // Sides that are straight on the map are bent on the plane.
  const columns = `SELECT CASE WHEN ${width} <= ${widest} THEN whole ELSE ST_Intersection(whole, ${column}, ${grid}) END AS part
    FROM (SELECT ST_Segmentize(${shape}, 0.1) AS whole OFFSET 0) AS given,
      generate_series(1, greatest(1, ceil((${width}) / ${widest}))::int) AS place OFFSET 0`
  const turned = `SELECT part, ${meridian} - (ST_XMin(part) + ST_XMax(part)) / 2 AS turn FROM (${columns}) AS columns
    WHERE NOT ST_IsEmpty(part) OFFSET 0`
  const reaches = `SELECT turn, ST_Buffer(ST_Transform(ST_Translate(part, turn, 0), ${plane}), abs(distance) * ${scale}, 32) AS reach
    FROM (${turned}) AS turned OFFSET 0`
  const open = `CASE WHEN greatest(ST_YMax(reach), -ST_YMin(reach)) < ${pole} THEN reach ELSE ST_Difference(reach, ${slits}, 1e-3) END`
  // Outlines that nearly touch may do so once they are turned back.
  const whole = `SELECT ST_MakeValid(ST_Translate(ST_Transform(${open}, 4326), -turn, 0), 'method=structure') AS whole
    FROM (${reaches}) AS reaches OFFSET 0`
  return `(SELECT ST_Union(${inWorld('whole', 180)}, ${grid}) FROM (${whole}) AS wholes)`
}

/** The poles, and from each a slit where longitudes begin anew: no outline in degrees goes around them. */
const slits = `(SELECT ST_Union(part, 1e-3) FROM (
  SELECT ST_Buffer(ST_SetSRID(ST_MakePoint(500000, side * ${pole}), ${plane}), 1200) AS part FROM unnest(ARRAY[-1, 1]) AS side
  UNION ALL SELECT ST_Transform(ST_Segmentize(ST_MakeEnvelope(west, side * 30, west + 1e-3, side * 89.99, 4326), 0.5), ${plane})
  FROM unnest(ARRAY[-1, 1]) AS side, unnest(ARRAY[-180, 179.999]) AS west) AS parts)`
