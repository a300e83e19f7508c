import { integer, objectId, text } from '../fields'
import type Table from '../Table'

/** The length of a side in kilometers, so that about 2,000 cells cover the country. */
const side = 40

/** An equal-area projection, so that all cells have the same size. */
const albers = 5070

const table: Table = {
  name: 'hexagons',
  geometryType: 'corvaneGeometryPolygon',
  fields: [
    objectId,
    text('CELL', 'Cell', 12),
    integer('TOWNS', 'Towns'),
    integer('TOWN_POPULATION', 'Population of towns'),
  ],
  *records() {},
  completion: [
    `INSERT INTO hexagons (shape, "CELL", "TOWNS", "TOWN_POPULATION")
      SELECT ST_Transform(cell.geom, 3857), cell.i || '/' || cell.j, 0, 0
      FROM (SELECT ST_Union(ST_Transform(shape, ${albers}), 1) AS shape FROM states
        WHERE "FIPS" NOT IN ('02', '15') AND "FIPS" < '60') AS country,
      LATERAL ST_HexagonGrid(${side * 1000}, country.shape) AS cell
      WHERE ST_Intersects(cell.geom, country.shape) ORDER BY cell.i, cell.j`,
    `UPDATE hexagons SET "TOWNS" = found.towns, "TOWN_POPULATION" = found.people FROM (
      SELECT hexagons."OBJECTID" AS id, count(*) AS towns, sum(cities."POPULATION") AS people
      FROM hexagons JOIN cities ON ST_Intersects(hexagons.shape, cities.shape)
      WHERE cities."COUNTRY" = 'US' GROUP BY hexagons."OBJECTID"
    ) found WHERE "OBJECTID" = found.id`,
  ],
}
export default table
