import { countries, getCountryCode, getCountryDataList, type TCountryCode } from 'countries-list'
import readPoint from '../geometry/readPoint'
import { readSpatialReference } from '../geometry/references'
import ServiceFault from '../ServiceFault'
import type { SearchQuery } from './Gazetteer'
import { toDegrees } from './inDegrees'
import type { GeocodeCall } from './Operation'
import type { Box, Position } from './Place'

/** The default for `distance`: places within this many meters count as nearby. */
const defaultDistance = 50_000
const resultLimit = 50

/** Reads the parameters of a search, except for its text. */
export default async function readSearchQuery(
  call: GeocodeCall,
  maxResults: number,
): Promise<Omit<SearchQuery, 'text'>> {
  const { parameters } = call
  const { location, distance, searchextent, category } = parameters
  const categories = category?.split(',').map((name) => name.trim().toLowerCase())
  return {
    maxResults,
    near: location?.trim()
      ? { at: await readLocation(call), distance: readNumber('distance', distance) || defaultDistance }
      : undefined,
    within: searchextent?.trim() ? await readExtent(call, searchextent) : undefined,
    countries: readCountries(parameters.countrycode || parameters.sourcecountry),
    categories: categories?.some(Boolean) ? categories : undefined,
  }
}

/** The number of results to return, or `fallback` if the request doesn't specify one. */
export function readMaxResults(name: string, text: string | undefined, fallback: number): number {
  return Math.min(resultLimit, Math.floor(readNumber(name, text)) || fallback)
}

export function readNumber(name: string, text = ''): number {
  const number = Number(text)
  if (!(number >= 0 && number < 1e9)) throw new ServiceFault(400, `The parameter "${name}" is not a number.`)
  return number
}

/** The `location` parameter, converted to degrees. */
export async function readLocation({ database, parameters }: GeocodeCall): Promise<Position> {
  const { x, y, spatialReference } = readPoint(parameters.location, 'location')
  const reference = await readSpatialReference(database, referenceText(spatialReference), 'location')
  const [longitude, latitude] = (await toDegrees(database, reference, [x, y, x, y])) ?? [0, Number.NaN]
  if (!(Math.abs(latitude) <= 90 && Math.abs(longitude) < 1e4))
    throw new ServiceFault(400, 'The parameter "location" is outside the valid range of coordinates.')
  return [((((longitude + 180) % 360) + 360) % 360) - 180, latitude]
}

async function readExtent({ database }: GeocodeCall, text: string): Promise<Box> {
  const extent = parseExtent(text)
  const sides = extent ? [extent.xmin, extent.ymin, extent.xmax, extent.ymax] : null
  if (!sides?.every(Number.isFinite))
    throw new ServiceFault(400, 'The parameter "searchExtent" is not an extent.')
  const reference = await readSpatialReference(
    database,
    referenceText(extent?.spatialReference),
    'searchExtent',
  )
  const box = await toDegrees(database, reference, sides as Box)
  if (!box)
    throw new ServiceFault(400, 'The parameter "searchExtent" is outside the valid range of coordinates.')
  return box
}

interface ExtentJson extends Record<'xmin' | 'ymin' | 'xmax' | 'ymax', number> {
  spatialReference?: object
}

function parseExtent(text: string): ExtentJson | null {
  const numbers = text.split(',').map(Number)
  if (numbers.length === 4) return { xmin: numbers[0], ymin: numbers[1], xmax: numbers[2], ymax: numbers[3] }
  try {
    return JSON.parse(text) as ExtentJson
  } catch {
    return null
  }
}

function referenceText(reference: object | undefined): string {
  return reference ? JSON.stringify(reference) : '4326'
}

/** Reads country codes of two or three letters, or names, separated by commas. */
export function readCountries(text = ''): string[] | undefined {
  const names = text
    .split(',')
    .map((name) => name.trim())
    .filter(Boolean)
  return names.length ? [...new Set(names)].map(countryOf) : undefined
}

function countryOf(name: string): string {
  const upper = name.toUpperCase()
  const code =
    upper in countries
      ? (upper as TCountryCode)
      : (getCountryDataList().find(({ iso3 }) => iso3 === upper)?.iso2 ?? getCountryCode(name))
  if (!code) throw unknownCountry(name)
  return code
}

function unknownCountry(name: string): ServiceFault {
  return new ServiceFault(400, `There is no country "${name.slice(0, 60)}".`)
}
