import { continents, countries, getCountryCode } from 'countries-list'
import { feature } from 'topojson-client'
import { cutAtDateLine, readWorld, unwrapShape } from '../atlas'
import { decimal, integer, objectId, text } from '../fields'
import type Table from '../Table'
import type { Shape } from '../Table'

const table: Table = {
  name: 'countries',
  geometryType: 'corvaneGeometryPolygon',
  fields: [
    objectId,
    text('NAME', 'Name'),
    text('CODE', 'Country code', 2),
    text('CONTINENT', 'Continent', 30),
    text('CAPITAL', 'Capital'),
    decimal('AREA_KM2', 'Area (km²)'),
    integer('TOWNS', 'Towns'),
    integer('TOWN_POPULATION', 'Population of towns'),
  ],
  *records() {
    const world = readWorld()
    for (const { geometry, properties } of feature(world, world.objects.countries).features) {
      yield {
        geometry: unwrapShape(geometry as Shape),
        attributes: { NAME: properties.name, CODE: getCountryCode(properties.name) || null },
      }
    }
  },
  completion: [
    cutAtDateLine('countries'),
    // If the name doesn't determine the country's code, use the one that most towns in it have.
    `UPDATE countries SET "CODE" = coalesce("CODE", found.code), "TOWNS" = found.towns, "TOWN_POPULATION" = found.people FROM (
      SELECT countries."OBJECTID" AS id, mode() WITHIN GROUP (ORDER BY cities."COUNTRY") AS code, count(*) AS towns,
        sum(cities."POPULATION") AS people
      FROM countries JOIN cities ON ST_Intersects(countries.shape, cities.shape) GROUP BY countries."OBJECTID"
    ) found WHERE "OBJECTID" = found.id`,
    `UPDATE countries SET "AREA_KM2" = round((ST_Area(ST_Transform(shape, 4326)::geography) / 1e6)::numeric, 1)`,
    `UPDATE countries SET "CAPITAL" = known.capital, "CONTINENT" = known.continent FROM (
      SELECT key AS code, value->>0 AS capital, value->>1 AS continent FROM jsonb_each('${getCountryDetails()}')
    ) known WHERE "CODE" = known.code`,
    `UPDATE countries SET "CONTINENT" = 'Antarctica' WHERE "NAME" = 'Antarctica'`,
  ],
}
export default table

/** The capital and continent of each country by code, as JSON for an SQL literal. */
function getCountryDetails(): string {
  const entries = Object.entries(countries).map(([code, { capital, continent }]) => [
    code,
    [capital, continents[continent]],
  ])
  return JSON.stringify(Object.fromEntries(entries)).replaceAll("'", "''")
}
