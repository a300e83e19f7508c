import { createStreets, type Random } from '../database/town'
import { loop, type Ride } from './positionAt'

const twoWayStreets = createStreets().filter(({ oneWay }) => !oneWay)
const isNorthSouth = ({ from, to }: (typeof twoWayStreets)[number]) => from[0] === to[0]
const northings = twoWayStreets.filter((street) => !isNorthSouth(street)).map(({ from }) => from[1])
const eastings = twoWayStreets.filter(isNorthSouth).map(({ from }) => from[0])

/** A trip around some blocks on two-way streets, with up to `maxBlocks` blocks on each side. */
export function createRoundTrip(random: Random, maxBlocks: number): Ride['corners'] {
  const [west, east] = pickSides(eastings, random, maxBlocks)
  const [south, north] = pickSides(northings, random, maxBlocks)
  const corners = loop(west, south, east, north)
  return random.next() < 0.5 ? corners : corners.reverse()
}

function pickSides(coordinates: number[], random: Random, maxBlocks: number): [number, number] {
  const first = random.integer(0, coordinates.length - 2)
  const last = random.integer(first + 1, Math.min(coordinates.length - 1, first + maxBlocks))
  return [coordinates[first], coordinates[last]]
}
