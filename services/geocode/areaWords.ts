import { getCountryData, type TCountryCode } from 'countries-list'
import type { Area } from './Place'
import wordsOf from './wordsOf'

/** Words that users add to a name to say where the place is, such as "Texas" or "USA". */
export default function areaWords({
  country,
  countryName = '',
  region = '',
  regionCode = '',
  city = '',
  postal = '',
}: Area): string[] {
  const countryData = country ? getCountryData(country as TCountryCode) : undefined
  const names = countryData
    ? [countryData.native, countryData.iso2, countryData.iso3, ...(countryData.alias ?? [])]
    : []
  return [countryName, region, regionCode, city, postal, ...names]
    .flatMap(wordsOf)
    .filter((word) => !['and', 'of', 'the'].includes(word))
}
