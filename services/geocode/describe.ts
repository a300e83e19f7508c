import { countries } from 'countries-list'
import { currentVersion } from '../layers/describe'
import { addressFields, singleLine } from './addressText'
import fields from './fields'
import { maxAddresses } from './geocodeAddresses'
import locators, { type LocatorName } from './locators'
import { kinds } from './Place'
import { sightTypes } from './sights'

const categories: Record<string, string[]> = {
  [kinds.house.category]: [],
  [kinds.city.category]: [kinds.country, kinds.region, kinds.city].map(({ type }) => type),
  [kinds.sight.category]: sightTypes,
}

/** Describes a geocode service: what it accepts, returns, and can do. */
export default function describe(locator: LocatorName) {
  const { description, countries: countryCodes = Object.keys(countries) } = locators[locator]
  const inputField = (name: string, alias: string) => ({
    name,
    type: 'corvaneFieldTypeString',
    alias,
    required: false,
    length: 200,
    localizedNames: {},
    recognizedNames: {},
  })
  return {
    currentVersion,
    serviceDescription: description,
    addressFields: Object.entries(addressFields).map(([name, alias]) => inputField(name, alias)),
    singleLineAddressField: inputField(singleLine, 'Single Line Input'),
    candidateFields: Object.entries(fields).map(([name, { alias }]) => ({
      name,
      alias,
      required: false,
      ...(['Score', 'X', 'Y'].includes(name)
        ? { type: 'corvaneFieldTypeDouble' }
        : { type: 'corvaneFieldTypeString', length: 200 }),
    })),
    spatialReference: { wkid: 4326, latestWkid: 4326 },
    locatorProperties: { MaxBatchSize: maxAddresses, SuggestedBatchSize: 200 },
    categories: Object.entries(categories).map(([name, types]) => ({
      name,
      categories: types.map((type) => ({ name: type })),
    })),
    countries: countryCodes,
    capabilities: 'Geocode,ReverseGeocode,Suggest',
  }
}
