import { feature } from 'topojson-client'
import { readUnitedStates } from '../atlas'
import { decimal, integer, objectId, text } from '../fields'
import type Table from '../Table'
import type { Shape } from '../Table'

const table: Table = {
  name: 'states',
  geometryType: 'corvaneGeometryPolygon',
  fields: [
    objectId,
    text('NAME', 'Name', 50),
    text('FIPS', 'FIPS code', 2),
    text('ABBREVIATION', 'Abbreviation', 2),
    decimal('AREA_KM2', 'Area (km²)'),
    integer('TOWNS', 'Towns'),
    integer('TOWN_POPULATION', 'Population of towns'),
  ],
  *records() {
    const atlas = readUnitedStates()
    for (const { id, geometry, properties } of feature(atlas, atlas.objects.states).features) {
      yield { geometry: geometry as Shape, attributes: { NAME: properties.name, FIPS: String(id) } }
    }
  },
  completion: [
    `UPDATE states SET "ABBREVIATION" = found.code, "TOWNS" = found.towns, "TOWN_POPULATION" = found.people FROM (
      SELECT states."OBJECTID" AS id, mode() WITHIN GROUP (ORDER BY CASE cities."COUNTRY" WHEN 'US' THEN cities."REGION"
        ELSE cities."COUNTRY" END) AS code, count(*) AS towns, sum(cities."POPULATION") AS people
      FROM states JOIN cities ON ST_Intersects(states.shape, cities.shape) GROUP BY states."OBJECTID"
    ) found WHERE "OBJECTID" = found.id`,
    `UPDATE states SET "AREA_KM2" = round((ST_Area(ST_Transform(shape, 4326)::geography) / 1e6)::numeric, 1)`,
  ],
}
export default table
