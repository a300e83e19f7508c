import { makeValid } from './Operation'
import type { SpatialReference } from './references'

/** One centimeter, because nobody draws more precisely than that. */
export const toleranceOf = ({ geographic, metersPerUnit }: SpatialReference) =>
  geographic ? 1e-7 : 0.01 / metersPerUnit

/** Whether an area is only a gap between borders that are meant to coincide. */
export const isHairline = (area: string, tolerance: number) =>
  `2 * ST_Area(${area}) < ${tolerance} * ST_Perimeter(${area})`

/** Fills the hairline gaps in an area. */
export function withoutHairlines(area: string, tolerance: number): string {
  return `(SELECT ST_Collect(closed) FROM ST_Dump(${area}) AS part, LATERAL
    (SELECT ST_BuildArea(ST_Collect(ST_ExteriorRing(ring.geom))) AS closed FROM ST_DumpRings(part.geom) AS ring
      WHERE ring.path[1] = 0 OR NOT ${isHairline('ring.geom', tolerance)}) AS filled)`
}

/**
 * SQL clauses that end with `united`, whose `shape` is the union of a list of areas. When users draw an area next to
 * another one, its corners are often some millimeters off the other's sides. There, both areas get the same corners.
 * All other corners stay as they are.
 */
export default function united(rows: string, tolerance: number): string {
  const expanded = (shape: string) => `ST_Expand(${shape}, ${tolerance})`
  return `areas AS MATERIALIZED (SELECT index, ${makeValid('g')} AS g FROM ${rows} AS list),
    corners AS MATERIALIZED (SELECT index, path, corner.geom FROM areas, ST_DumpPoints(ST_Multi(g)) AS corner),
    sides AS MATERIALIZED (SELECT index, side, ${expanded('side')} AS box FROM areas, ST_Subdivide(ST_Boundary(g), 32) AS side),
    pairs AS MATERIALIZED (SELECT one.index AS one, other.index AS other,
        ST_Intersection(ST_Envelope(${expanded('one.g')}), ST_Envelope(${expanded('other.g')})) AS overlap
      FROM areas AS one JOIN areas AS other ON one.index <> other.index AND ${expanded('one.g')} && other.g),
    own_corners AS (SELECT one, other, overlap, geom, min(path) AS path
      FROM pairs, unnest(ARRAY[one, other]) AS owner JOIN corners ON index = owner
      WHERE geom && overlap GROUP BY one, other, overlap, geom HAVING bool_and(index = one)),
    corner_groups AS MATERIALIZED (SELECT one, other, overlap, ST_Collect(geom) AS corners, ST_Envelope(ST_Collect(geom)) AS box
      FROM own_corners GROUP BY one, other, overlap, path[1], path[2], path[3] / 32),
    near_corners AS MATERIALIZED (SELECT one, other, corner.geom, ST_ClusterDBSCAN(corner.geom, ${tolerance}, 1) OVER () AS cluster_id
      FROM corner_groups JOIN sides ON index = other AND sides.box && overlap AND sides.box && corner_groups.box, ST_DumpPoints(corners) AS corner
      WHERE corner.geom && sides.box AND ST_DWithin(corner.geom, side, ${tolerance})),
    shared AS (SELECT index, ST_Collect(DISTINCT corner) AS corners
      FROM (SELECT one, other, first_value(geom) OVER (PARTITION BY cluster_id ORDER BY one, geom) AS corner FROM near_corners) AS clusters,
        unnest(ARRAY[one, other]) AS index GROUP BY index),
    merged AS (SELECT ST_Union(CASE WHEN corners IS NULL THEN g ELSE ${makeValid(`ST_Snap(g, corners, ${tolerance})`)} END) AS shape
      FROM areas LEFT JOIN shared USING (index)),
    united AS MATERIALIZED (SELECT ${withoutHairlines('shape', tolerance)} AS shape FROM merged)`
}
