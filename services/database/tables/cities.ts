import { countries, type TCountryCode } from 'countries-list'
import { readCities } from '../atlas'
import { coded, integer, objectId, text } from '../fields'
import type Table from '../Table'

/** Every town in the world with at least 1,000 people. */
const table: Table = {
  name: 'cities',
  geometryType: 'corvaneGeometryPoint',
  fields: [
    objectId,
    text('NAME', 'Name', 120),
    text('COUNTRY', 'Country code', 2),
    text('COUNTRY_NAME', 'Country'),
    text('REGION', 'Region code', 20),
    text('KIND', 'Type', 12, {
      domain: coded('CityKind', {
        capital: 'National capital',
        regional: 'Regional capital',
        district: 'District seat',
        town: 'Town',
      }),
    }),
    integer('POPULATION', 'Population'),
  ],
  *records() {
    for (const city of readCities()) {
      yield {
        geometry: city.loc,
        attributes: {
          NAME: city.name,
          COUNTRY: city.country,
          COUNTRY_NAME: countries[city.country as TCountryCode]?.name ?? city.country,
          REGION: city.adminCode,
          KIND: kindOf(city.featureCode),
          POPULATION: city.population,
        },
      }
    }
  },
}
export default table

function kindOf(code: string): string {
  if (code === 'PPLC') return 'capital'
  if (code === 'PPLA') return 'regional'
  return /^PPLA\d/.test(code) ? 'district' : 'town'
}
