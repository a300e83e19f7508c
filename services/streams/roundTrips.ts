import { type Random, streets } from '../database/town'
import { loop, type Ride } from './positionAt'

const twoWayStreets = streets().filter(({ oneWay }) => !oneWay)
const isNorthSouth = ({ from, to }: (typeof twoWayStreets)[number]) => from[0] === to[0]
const northings = twoWayStreets.filter((street) => !isNorthSouth(street)).map(({ from }) => from[1])
const eastings = twoWayStreets.filter(isNorthSouth).map(({ from }) => from[0])

/** A trip around some blocks on two-way streets, with up to `maxBlocks` blocks on each side. */
export function roundTrip(random: Random, maxBlocks: number): Ride['corners'] {
  const [west, east] = sides(eastings, random, maxBlocks)
  const [south, north] = sides(northings, random, maxBlocks)
  const corners = loop(west, south, east, north)
  return random.next() < 0.5 ? corners : corners.reverse()
}

function sides(coordinates: number[], random: Random, maxBlocks: number): [number, number] {
  const first = random.integer(0, coordinates.length - 2)
  const last = random.integer(first + 1, Math.min(coordinates.length - 1, first + maxBlocks))
  return [coordinates[first], coordinates[last]]
}
