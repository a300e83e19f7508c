import type { Position, Shape } from './Table'

/**
 * The center of a made-up town with the plan of a real one. Its streets run north to south and east to west, and its
 * people and houses are invented. The town is the same for every user.
 */
const center: Position = [-96.7026, 40.8136]
const columns = 40
const rows = 30
/** The distance between the centers of neighboring streets, and the width of a street, in meters. */
const streetSpacing = 120
const streetWidth = 20
const lotsPerSide = 5

/** Converts meters east and north of the town's center to degrees. */
export function toDegrees(east: number, north: number): Position {
  const metersPerDegree = (Math.PI * 6378137) / 180
  const round = (degrees: number) => Math.round(degrees * 1e7) / 1e7
  return [
    round(center[0] + east / (metersPerDegree * Math.cos((center[1] * Math.PI) / 180))),
    round(center[1] + north / metersPerDegree),
  ]
}

/** Converts degrees to meters east and north of the town's center. */
export function toMeters([longitude, latitude]: Position): [east: number, north: number] {
  const metersPerDegree = (Math.PI * 6378137) / 180
  return [
    (longitude - center[0]) * metersPerDegree * Math.cos((center[1] * Math.PI) / 180),
    (latitude - center[1]) * metersPerDegree,
  ]
}

/** The town extends equally in all directions from its center. */
export const townSize = { width: columns * streetSpacing, height: rows * streetSpacing }

export function rectangle(west: number, south: number, width: number, height: number): Shape {
  const [east, north] = [west + width, south + height]
  const corners = [
    [west, south],
    [west, north],
    [east, north],
    [east, south],
    [west, south],
  ]
  return { type: 'Polygon', coordinates: [corners.map(([x, y]) => toDegrees(x, y))] }
}

/** Generates the same numbers in the same order for the same seed. */
export class Random {
  constructor(private state: number) {}

  next(): number {
    this.state = (this.state + 0x6d2b79f5) | 0
    let value = Math.imul(this.state ^ (this.state >>> 15), 1 | this.state)
    value = (value + Math.imul(value ^ (value >>> 7), 61 | value)) ^ value
    return ((value ^ (value >>> 14)) >>> 0) / 4294967296
  }

  between(low: number, high: number): number {
    return low + this.next() * (high - low)
  }

  integer(low: number, high: number): number {
    return Math.floor(this.between(low, high + 1))
  }

  /** Picks an entry of a list. The lower `evenness` is, the more often it is one of the first. */
  pick<T>(list: readonly T[], evenness = 1): T {
    return list[Math.floor(this.next() ** (1 / evenness) * list.length)]
  }
}

const eastWestStreets = [
  ...'ABCDEFGHJKLMNOPQRSTUVWXY'.split('').map((letter) => `${letter} Street`),
  'Adams Street',
  'Baldwin Avenue',
  'Cleveland Avenue',
  'Dudley Street',
  'Everett Street',
  'Fairfield Street',
  'Garfield Street',
]

export interface Street {
  name: string
  kind: 'arterial' | 'collector' | 'local'
  /** The ends of the street, in meters from the town's center. */
  from: Position
  to: Position
  /** Whether cars can only drive from the first end to the second, or only the other way. */
  oneWay?: 'forward' | 'backward'
}

/** Miles per hour. */
export const speedLimits: Record<Street['kind'], number> = { arterial: 45, collector: 35, local: 25 }

/** "forward" means from west to east, or from south to north. */
const oneWays: Record<string, Street['oneWay']> = {
  'K Street': 'backward',
  'L Street': 'forward',
  'P Street': 'forward',
  'Q Street': 'backward',
  '9th Street': 'backward',
  '10th Street': 'forward',
}

export function createStreets(): Street[] {
  const [width, height] = [(columns * streetSpacing) / 2, (rows * streetSpacing) / 2]
  const kindOf = (index: number) => (index % 8 === 4 ? 'arterial' : index % 4 === 0 ? 'collector' : 'local')
  const eastWest = Array.from({ length: rows + 1 }, (_, row): Street => {
    const north = row * streetSpacing - height
    return { name: eastWestStreets[row], kind: kindOf(row), from: [-width, north], to: [width, north] }
  })
  const northSouth = Array.from({ length: columns + 1 }, (_, column): Street => {
    const east = column * streetSpacing - width
    return {
      name: `${ordinal(column + 1)} Street`,
      kind: kindOf(column),
      from: [east, -height],
      to: [east, height],
    }
  })
  return [...eastWest, ...northSouth].map((street) => ({ ...street, oneWay: oneWays[street.name] }))
}

export type Zone = 'B-4' | 'B-1' | 'R-6' | 'R-4' | 'R-2' | 'I-1' | 'P'

export interface Block {
  column: number
  row: number
  zone: Zone
  /** The southwest corner, at the center of both streets, in meters from the town's center. */
  west: number
  south: number
}

export const blockSize = streetSpacing

export function createBlocks(): Block[] {
  const random = new Random(11)
  return Array.from({ length: rows * columns }, (_, index) => {
    const [column, row] = [index % columns, Math.floor(index / columns)]
    return {
      column,
      row,
      zone: zoneOf(column - columns / 2 + 0.5, row - rows / 2 + 0.5, random),
      west: (column - columns / 2) * streetSpacing,
      south: (row - rows / 2) * streetSpacing,
    }
  })
}

function zoneOf(east: number, north: number, random: Random): Zone {
  const distance = Math.hypot(east, north * 1.2)
  if (distance > 3 && random.next() < 0.035) return 'P'
  if (east < -14 && Math.abs(north) < 9) return 'I-1'
  if (distance < 4) return 'B-4'
  if (Math.abs(north) < 1 || random.next() < 0.03) return 'B-1'
  if (distance < 8) return 'R-6'
  return distance < 13 ? 'R-4' : 'R-2'
}

export interface Lot {
  number: string
  address: string
  owner: string
  zone: Zone
  west: number
  south: number
  width: number
  height: number
}

/** The lots of all blocks except parks. Each block has two rows, each facing its own street. */
export function createLots(): Lot[] {
  const random = new Random(23)
  const innerSize = streetSpacing - streetWidth
  return createBlocks().flatMap((block) => {
    if (block.zone === 'P') return []
    return Array.from({ length: lotsPerSide * 2 }, (_, index): Lot => {
      const [position, side] = [index % lotsPerSide, Math.floor(index / lotsPerSide)]
      const houseNumber = (block.column + 1) * 100 + position * 20 + 2 + side
      const prefix = `${String(block.row + 1).padStart(2, '0')}${String(block.column + 1).padStart(2, '0')}`
      return {
        number: `${prefix}-${String(index + 1).padStart(3, '0')}`,
        address: `${houseNumber} ${eastWestStreets[block.row + side]}`,
        owner: ownerOf(block.zone, random),
        zone: block.zone,
        west: block.west + streetWidth / 2 + (position * innerSize) / lotsPerSide,
        south: block.south + streetWidth / 2 + (side * innerSize) / 2,
        width: innerSize / lotsPerSide,
        height: innerSize / 2,
      }
    })
  })
}

export function centerOf({ west, south, width, height }: Lot): Position {
  return toDegrees(west + width / 2, south + height / 2)
}

const familyNames =
  "Miller Johnson O'Brien Schmidt Novak Garcia Nguyen Olson Weber Hansen Martinez Kowalski Brown Patel Jensen D'Angelo Larsen Becker Young Haddad Svoboda Clark Reyes Müller Fischer Tran Walker Petersen Okafor Lindqvist".split(
    ' ',
  )
const givenNames =
  'Maria James Linh Anna David Elena Thomas Grace Omar Ruth Peter Sofia Daniel Helen Victor Nora Samuel Clara Hugo Iris'.split(
    ' ',
  )
const firms = [
  'Prairie Holdings',
  'Capitol Trust',
  'Salt Creek Mills',
  'Haymarket Partners',
  'City of Lincoln',
]

function ownerOf(zone: Zone, random: Random): string {
  const isFirm = random.next() < (zone.startsWith('R') ? 0.05 : 0.7)
  return isFirm ? random.pick(firms) : createPersonName(random)
}

export function createPersonName(random: Random): string {
  return `${random.pick(givenNames)} ${random.pick(familyNames, 0.7)}`
}

function ordinal(number: number): string {
  const ending =
    number % 100 > 10 && number % 100 < 14 ? 'th' : (['th', 'st', 'nd', 'rd'][number % 10] ?? 'th')
  return `${number}${ending}`
}
