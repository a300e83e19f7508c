import { countries, getCountryCode, getCountryData, type TCountryCode } from 'countries-list'
import { feature } from 'topojson-client'
import { readUnitedStates, readWorld, unwrapShape } from '../database/atlas'
import type { Shape } from '../database/Table'
import { isInside } from '../geometry/json'
import type { Box, Place, Position } from './Place'
import regions from './regions'

export interface Territory extends Place {
  polygons: Position[][][]
}

/** Country codes for names that the atlas abbreviates. */
const abbreviatedNames: Record<string, TCountryCode> = {
  'Marshall Is.': 'MH',
  'N. Mariana Is.': 'MP',
  'U.S. Virgin Is.': 'VI',
  'S. Geo. and the Is.': 'GS',
  'Br. Indian Ocean Ter.': 'IO',
  'Pitcairn Is.': 'PN',
  'Falkland Is.': 'FK',
  'Cayman Is.': 'KY',
  'British Virgin Is.': 'VG',
  'Turks and Caicos Is.': 'TC',
  'S. Sudan': 'SS',
  'Solomon Is.': 'SB',
  'São Tomé and Principe': 'ST',
  'St. Vin. and Gren.': 'VC',
  'St. Kitts and Nevis': 'KN',
  'Cook Is.': 'CK',
  'W. Sahara': 'EH',
  'St. Pierre and Miquelon': 'PM',
  'Wallis and Futuna Is.': 'WF',
  'St-Martin': 'MF',
  'St-Barthélemy': 'BL',
  'Fr. Polynesia': 'PF',
  'Fr. S. Antarctic Lands': 'TF',
  'Eq. Guinea': 'GQ',
  'Dominican Rep.': 'DO',
  'Faeroe Is.': 'FO',
  'Dem. Rep. Congo': 'CD',
  Congo: 'CG',
  'Central African Rep.': 'CF',
  'Bosnia and Herz.': 'BA',
  'Heard I. and McDonald Is.': 'HM',
  'Antigua and Barb.': 'AG',
}

/** The countries of the world and the states of the United States. */
export default function territories(towns: Place[]): Territory[] {
  const prominenceOf = createProminenceLookup(towns)
  const world = readWorld()
  const found = feature(world, world.objects.countries).features.map(({ geometry, properties: { name } }) => {
    const code = abbreviatedNames[name] ?? (getCountryCode(name) || undefined)
    const countryData = code && getCountryData(code)
    const area = { country: code, countryName: countryData ? countryData.name : name }
    const aliases = countryData ? [name, countryData.native, ...(countryData.alias ?? [])] : []
    return territoryOf(
      { kind: 'country', name: area.countryName, aliases, area, prominence: prominenceOf(code) },
      geometry as Shape,
    )
  })
  const unitedStates = readUnitedStates()
  const codes = new Map(Object.entries(regions.US).map(([code, name]) => [name, code]))
  for (const { geometry, properties } of feature(unitedStates, unitedStates.objects.states).features) {
    const region = properties.name
    const regionCode = codes.get(region)
    if (!regionCode) continue
    const area = { country: 'US', countryName: countries.US.name, region, regionCode }
    found.push(
      territoryOf(
        { kind: 'region', name: region, area, prominence: prominenceOf('US', region) - 1.6 },
        geometry as Shape,
      ),
    )
  }
  return found
}

/** The base-10 logarithm of the population of all towns in a country or region. */
function createProminenceLookup(towns: Place[]): (country?: string, region?: string) => number {
  const sums = new Map<string, number>()
  for (const { area, prominence } of towns) {
    for (const key of [area.country ?? '', `${area.country} ${area.region}`])
      sums.set(key, (sums.get(key) ?? 0) + 10 ** prominence)
  }
  return (country = '', region) => Math.log10(sums.get(region ? `${country} ${region}` : country) ?? 1000)
}

export function contains({ polygons }: Territory, [x, y]: Position): boolean {
  // Polygons that cross the date line continue beyond 180 degrees. A point inside two rings is in a hole.
  return [x, x + 360, x - 360].some((longitude) =>
    polygons.some((rings) => rings.filter((ring) => isInside([longitude, y], ring)).length % 2),
  )
}

function territoryOf(place: Omit<Place, 'at' | 'box'>, original: Shape): Territory {
  const shape = unwrapShape(original)
  const polygons = (shape.type === 'MultiPolygon' ? shape.coordinates : [shape.coordinates]) as Position[][][]
  const bySize = (a: Part, b: Part) => b.size - a.size
  // Use the largest ring, because the coast around the pole is a hole of its polygon.
  const parts = polygons.map((rings) => rings.map(partOf).sort(bySize)[0]).sort(bySize)
  return { ...place, polygons, at: parts[0].center, box: mainBox(parts) }
}

interface Part {
  size: number
  center: Position
  box: Box
}

function partOf(outline: Position[]): Part {
  let [size, x, y] = [0, 0, 0]
  const box: Box = [180, 90, -180, -90]
  outline.forEach(([bx, by], index) => {
    const [ax, ay] = outline[index ? index - 1 : outline.length - 1]
    const cross = ax * by - bx * ay
    size += cross / 2
    x += ((ax + bx) * cross) / 6
    y += ((ay + by) * cross) / 6
    if (index) box[0] = Math.min(box[0], bx)
    else box.splice(0, 4, bx, by, bx, by)
    box[1] = Math.min(box[1], by)
    box[2] = Math.max(box[2], bx)
    box[3] = Math.max(box[3], by)
  })
  return { size: Math.abs(size), center: [round(x / size), round(y / size)], box: box.map(round) as Box }
}

/** The box that users expect for a country: its large parts, without those across an ocean. */
function mainBox(parts: Part[]): Box {
  const maxGap = 12
  return parts.reduce((total, { size, box }) => {
    const gap = Math.max(box[0] - total[2], total[0] - box[2], box[1] - total[3], total[1] - box[3])
    if (gap > maxGap || size < parts[0].size / 100) return total
    return [
      ...[Math.min(total[0], box[0]), Math.min(total[1], box[1])],
      ...[Math.max(total[2], box[2]), Math.max(total[3], box[3])],
    ] as Box
  }, parts[0].box)
}

function round(degrees: number): number {
  return Math.round(degrees * 1e6) / 1e6
}
