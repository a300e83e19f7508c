import { parkNames } from '../database/tables/parks'
import schools from '../database/tables/schools'
import {
  blockSize,
  createBlocks,
  createLots,
  createStreets,
  Random,
  toDegrees,
  type Zone,
} from '../database/town'
import { type Area, boxAround, type Place, type Position } from './Place'

interface SightGroup {
  type: string
  zones: Zone[]
  names: string[]
}

/** Types of sights. The town has one sight for each name, on a lot in one of the `zones`. */
const sightGroups: SightGroup[] = [
  {
    type: 'Government Office',
    zones: ['B-4'],
    names: ['City Hall', 'County Court House', 'Tax Office', 'Planning Department'],
  },
  { type: 'Library', zones: ['B-4', 'R-6'], names: ['Central Library', 'Eastside Library', 'South Library'] },
  {
    type: 'Museum',
    zones: ['B-4'],
    names: ['Prairie History Museum', 'Museum of Telephones', 'Children’s Museum', 'Café Müller Gallery'],
  },
  { type: 'Hospital', zones: ['B-1', 'R-6'], names: ['Saint Agnes Hospital', 'Antelope Creek Clinic'] },
  {
    type: 'Restaurant',
    zones: ['B-4', 'B-1'],
    names: [
      'The Blue Plate',
      'Casa Muñoz',
      'Pho Linh',
      'Old Mill Grill',
      'Olson’s Kitchen',
      'Trattoria Elena',
    ],
  },
  {
    type: 'Coffee Shop',
    zones: ['B-4', 'B-1'],
    names: ['Corner Café', 'The Daily Bean', 'Haymarket Coffee', 'Second Cup of Joy'],
  },
  { type: 'Hotel', zones: ['B-4'], names: ['Hotel Capitol', 'Depot Inn', 'Prairie Star Hotel'] },
  {
    type: 'Pharmacy',
    zones: ['B-1', 'B-4'],
    names: ['Schmidt Pharmacy', 'Northside Pharmacy', 'Novak Drugs'],
  },
  { type: 'Gas Station', zones: ['B-1', 'I-1'], names: ['Westgate Fuel', 'Sunrise Gas', 'Fuel and Go'] },
  {
    type: 'Fire Station',
    zones: ['B-1', 'R-4'],
    names: ['Fire Station 1', 'Fire Station 2', 'Fire Station 3'],
  },
  { type: 'Train Station', zones: ['I-1'], names: ['Lincoln Depot'] },
]

export const sightTypes = [...sightGroups.map(({ type }) => type), 'Park', 'School']

/** Points of interest in the sample town. */
export default function sights(area: Area): Place[] {
  const random = new Random(211)
  const freeLots = createLots()
  const places = sightGroups.flatMap(({ type, zones, names }) =>
    names.map((name): Place => {
      const suitable = freeLots.filter(({ zone }) => zones.includes(zone))
      const lot = random.pick(suitable)
      freeLots.splice(freeLots.indexOf(lot), 1)
      const at = toDegrees(lot.west + lot.width / 2, lot.south + lot.height / 2) as Position
      return createSight(name, type, at, area, lot.address)
    }),
  )
  const allStreets = createStreets()
  const parkBlocks = createBlocks().filter(({ zone }) => zone === 'P')
  for (const [index, name] of parkNames.entries()) {
    const { column, row, west, south } = parkBlocks[index]
    const at = toDegrees(west + blockSize / 2, south + blockSize / 2) as Position
    places.push(createSight(name, 'Park', at, area, `${(column + 1) * 100} ${allStreets[row].name}`))
  }
  for (const { geometry, attributes } of schools.records()) {
    const at = geometry?.coordinates as Position
    places.push(createSight(String(attributes.NAME), 'School', at, area, String(attributes.ADDRESS)))
  }
  return places
}

/** Places in the open ocean, which have no address. */
export function oceanPlaces(): Place[] {
  return [
    createSight('Point Nemo', 'Ocean', [-123.3933, -48.8767], {}),
    createSight('Null Island', 'Ocean', [0, 0], {}),
  ]
}

function createSight(name: string, type: string, at: Position, area: Area, address?: string): Place {
  return { kind: 'sight', name, type, at, area, address, box: boxAround(at, 200), prominence: 3 }
}
