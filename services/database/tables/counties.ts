import { feature } from 'topojson-client'
import { nameOf, readUnitedStates } from '../atlas'
import { decimal, integer, objectId, text } from '../fields'
import type Table from '../Table'
import type { Shape } from '../Table'

const table: Table = {
  name: 'counties',
  geometryType: 'corvaneGeometryPolygon',
  fields: [
    objectId,
    text('NAME', 'Name', 60),
    text('STATE_NAME', 'State', 50),
    text('FIPS', 'FIPS code', 5),
    text('STATE_FIPS', 'State FIPS code', 2),
    decimal('AREA_KM2', 'Area (km²)'),
    integer('TOWNS', 'Towns'),
    integer('TOWN_POPULATION', 'Population of towns'),
    decimal('DENSITY', 'Population of towns per km²'),
  ],
  *records() {
    const atlas = readUnitedStates()
    const states = new Map(atlas.objects.states.geometries.map((state) => [state.id, nameOf(state)]))
    for (const { id, geometry, properties } of feature(atlas, atlas.objects.counties).features) {
      const fips = String(id)
      const state = fips.slice(0, 2)
      yield {
        geometry: geometry as Shape,
        attributes: {
          NAME: properties.name,
          FIPS: fips,
          STATE_FIPS: state,
          STATE_NAME: states.get(state) ?? null,
          TOWNS: 0,
          TOWN_POPULATION: 0,
        },
      }
    }
  },
  completion: [
    `UPDATE counties SET "TOWNS" = found.towns, "TOWN_POPULATION" = found.people FROM (
      SELECT counties."OBJECTID" AS id, count(*) AS towns, sum(cities."POPULATION") AS people
      FROM counties JOIN cities ON ST_Intersects(counties.shape, cities.shape) GROUP BY counties."OBJECTID"
    ) found WHERE "OBJECTID" = found.id`,
    `UPDATE counties SET "AREA_KM2" = round((ST_Area(ST_Transform(shape, 4326)::geography) / 1e6)::numeric, 1)`,
    `UPDATE counties SET "DENSITY" = round(("TOWN_POPULATION" / nullif("AREA_KM2", 0))::numeric, 2)`,
  ],
}
export default table
