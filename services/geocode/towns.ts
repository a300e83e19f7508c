import { countries, type TCountryCode } from 'countries-list'
import { readCities } from '../database/atlas'
import { type Area, boxAround, type Place } from './Place'
import regions from './regions'

/** Names that people at home or long ago gave to towns whose entry has another one. */
const otherNames: Record<string, string[]> = {
  ...{ Athens: ['Athina'], Bangkok: ['Krung Thep'], Beijing: ['Peking'], Belgrade: ['Beograd'] },
  ...{ Brussels: ['Bruxelles', 'Brussel'], Bucharest: ['București'], Cairo: ['Al Qahirah'] },
  ...{ Chennai: ['Madras'], Copenhagen: ['København'], Florence: ['Firenze'], Geneva: ['Genève', 'Genf'] },
  ...{ Genoa: ['Genova'], 'Ho Chi Minh City': ['Saigon'], Kiev: ['Kyiv'], Kolkata: ['Calcutta'] },
  ...{ Köln: ['Cologne'], Lisbon: ['Lisboa'], Milano: ['Milan'], Milan: ['Milano'], Moscow: ['Moskva'] },
  ...{ Mumbai: ['Bombay'], Munich: ['München', 'Muenchen'], Naples: ['Napoli'], Napoli: ['Naples'] },
  ...{ 'New York City': ['New York', 'NYC'], Nürnberg: ['Nuremberg'], Prague: ['Praha'], Rome: ['Roma'] },
  ...{ Seville: ['Sevilla'], Sevilla: ['Seville'], 'The Hague': ['Den Haag'], Turin: ['Torino'] },
  ...{ Venice: ['Venezia'], Vienna: ['Wien'], Warsaw: ['Warszawa'], Yangon: ['Rangoon'] },
  ...{ Zürich: ['Zuerich'], 'Los Angeles': ['LA'], 'Washington, D.C.': ['Washington'] },
}

/** Every town of the world with a thousand people or more. */
export default function towns(): Place[] {
  const areas = new Map<string, Area>()
  return readCities().map(({ name, country, adminCode, featureCode, population, loc }) => {
    const key = `${country} ${adminCode}`
    let area = areas.get(key)
    if (!area) {
      area = {
        country,
        countryName: countries[country as TCountryCode]?.name ?? country,
        region: regions[country]?.[adminCode],
        regionCode: country === 'US' ? adminCode : undefined,
      }
      areas.set(key, area)
    }
    return {
      kind: 'city',
      name,
      also: population > 100_000 ? otherNames[name] : undefined,
      area,
      at: loc.coordinates,
      box: boxAround(loc.coordinates, reachOf(population)),
      fame: Math.log10(Math.max(10, population)) + (featureCode === 'PPLC' ? 0.5 : 0),
    }
  })
}

/** How far a town goes from its middle, in metres: ten thousand people have a mile. */
function reachOf(people: number): number {
  return Math.max(1200, 16 * Math.sqrt(people))
}
