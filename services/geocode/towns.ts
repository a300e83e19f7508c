import { countries, type TCountryCode } from 'countries-list'
import { type City, readCities, sampleCityId } from '../database/atlas'
import { type Area, boxAround, type Place, type Position } from './Place'
import regions from './regions'
import { townArea, townBox } from './sampleTown'

/** Local, foreign, and former names of towns, by their names in the data. */
const otherNames: Record<string, string[]> = {
  Athens: ['Athina'],
  Bangkok: ['Krung Thep'],
  Beijing: ['Peking'],
  Belgrade: ['Beograd'],
  Brussels: ['Bruxelles', 'Brussel'],
  Bucharest: ['București'],
  Cairo: ['Al Qahirah'],
  Chennai: ['Madras'],
  Copenhagen: ['København'],
  Florence: ['Firenze'],
  Geneva: ['Genève', 'Genf'],
  Genoa: ['Genova'],
  'Ho Chi Minh City': ['Saigon'],
  Kiev: ['Kyiv'],
  Kolkata: ['Calcutta'],
  Köln: ['Cologne'],
  Lisbon: ['Lisboa'],
  Milano: ['Milan'],
  Milan: ['Milano'],
  Moscow: ['Moskva'],
  Mumbai: ['Bombay'],
  Munich: ['München', 'Muenchen'],
  Naples: ['Napoli'],
  Napoli: ['Naples'],
  'New York City': ['New York', 'NYC'],
  Nürnberg: ['Nuremberg'],
  Prague: ['Praha'],
  Rome: ['Roma'],
  Seville: ['Sevilla'],
  Sevilla: ['Seville'],
  'The Hague': ['Den Haag'],
  Turin: ['Torino'],
  Venice: ['Venezia'],
  Vienna: ['Wien'],
  Warsaw: ['Warszawa'],
  Yangon: ['Rangoon'],
  Zürich: ['Zuerich'],
  'Los Angeles': ['LA'],
  'Washington, D.C.': ['Washington'],
}

/** All towns in the world with at least 1,000 inhabitants. */
export default function towns(): Place[] {
  const areas = new Map<string, Area>()
  const cities = readCities()
  const viewRadiusOf = createViewRadiusLookup(cities)
  return cities.map(({ cityId, name, country, adminCode, featureCode, population, loc }) => {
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
    const radius = estimateRadius(population)
    return {
      kind: 'city',
      name,
      aliases: population > 100_000 ? otherNames[name] : undefined,
      area: cityId === sampleCityId ? { ...area, postal: townArea.postal } : area,
      at: loc.coordinates,
      box:
        cityId === sampleCityId
          ? townBox
          : boxAround(loc.coordinates, Math.max(radius, viewRadiusOf(loc.coordinates))),
      radius,
      prominence: Math.log10(Math.max(10, population)) + (featureCode === 'PPLC' ? 0.5 : 0),
    }
  })
}

/** Sizes of the cells in which towns are counted, in degrees. */
const cellSizes = [0.08, 0.16, 0.32, 0.64]

/**
 * Returns how many meters around a town a map should show to include some of its neighbors. This is for towns whose
 * streets aren't known.
 */
function createViewRadiusLookup(cities: City[]): (at: Position) => number {
  const cellOf = ([x, y]: Position, size: number) => Math.floor(x / size) * 10_000 + Math.floor(y / size)
  const counts = cellSizes.map((size) => {
    const countByCell = new Map<number, number>()
    for (const { loc } of cities) {
      const cell = cellOf(loc.coordinates, size)
      countByCell.set(cell, (countByCell.get(cell) ?? 0) + 1)
    }
    return countByCell
  })
  return (at) => {
    const hasEnoughTowns = (size: number, index: number) => counts[index].get(cellOf(at, size))! > 3
    return (cellSizes.find(hasEnoughTowns) ?? cellSizes[cellSizes.length - 1]) * 111_320
  }
}

/** A town's radius in meters, estimated from its population: one mile for 10,000 inhabitants. */
function estimateRadius(population: number): number {
  return Math.max(1200, 16 * Math.sqrt(population))
}
