import { coded, integer, objectId, smallInteger, text } from '../fields'
import type Table from '../Table'
import { createLots, type Lot, Random, rectangle } from '../town'

export interface Building {
  number: number
  lot: Lot
  stories: number
  built: number
  width: number
  depth: number
}

/** The buildings of the town. Some lots are empty. */
export function createBuildings(): Building[] {
  const random = new Random(41)
  const result: Building[] = []
  for (const lot of createLots()) {
    const [stories, width, depth] = sizeOf(lot, random)
    const built = random.integer(1890, 2024)
    if (random.next() < 0.07) continue
    result.push({ number: 10_000 + result.length, lot, stories, built, width, depth })
  }
  return result
}

/** The rectangle of a building on its lot, in meters from the town's center. */
export function footprintOf({ lot, width, depth }: Building) {
  const setback = (lot.height - depth) / 3
  return { west: lot.west + (lot.width - width) / 2, south: lot.south + setback, width, height: depth }
}

function sizeOf(
  { zone, width, height }: Lot,
  random: Random,
): [stories: number, width: number, depth: number] {
  if (zone === 'B-4') return [random.integer(3, 14), width * 0.95, height * 0.85]
  if (zone === 'I-1') return [random.integer(1, 2), width * 0.9, height * 0.8]
  if (zone === 'R-6') return [random.integer(2, 4), width * 0.75, height * random.between(0.45, 0.6)]
  return [random.integer(1, 2), random.between(8, width * 0.7), random.between(9, 16)]
}

const uses: Record<string, string> = { 'B-4': 'office', 'B-1': 'shop', 'I-1': 'industry' }

const table: Table = {
  name: 'buildings',
  geometryType: 'corvaneGeometryPolygon',
  fields: [
    objectId,
    integer('BUILDING_NO', 'Building number'),
    text('PARCEL_NO', 'Parcel number', 12),
    text('ADDRESS', 'Address'),
    text('OWNER', 'Owner', 80),
    text('USE_TYPE', 'Use', 10, {
      domain: coded('BuildingUse', { home: 'Home', office: 'Office', shop: 'Shop', industry: 'Industry' }),
    }),
    smallInteger('STOREYS', 'Stories'),
    smallInteger('YEAR_BUILT', 'Year built'),
  ],
  *records() {
    for (const building of createBuildings()) {
      const { number, lot, stories, built } = building
      const { west, south, width, height } = footprintOf(building)
      yield {
        geometry: rectangle(west, south, width, height),
        attributes: {
          BUILDING_NO: number,
          PARCEL_NO: lot.number,
          ADDRESS: lot.address,
          OWNER: lot.owner,
          USE_TYPE: uses[lot.zone] ?? 'home',
          STOREYS: stories,
          YEAR_BUILT: built,
        },
      }
    }
  },
}
export default table
