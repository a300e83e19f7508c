import { type Random, streets } from '../database/town'
import { loop, type Ride } from './rides'

const open = streets().filter(({ oneWay }) => !oneWay)
const isAcross = ({ from, to }: (typeof open)[number]) => from[0] === to[0]
const norths = open.filter((street) => !isAcross(street)).map(({ from }) => from[1])
const easts = open.filter(isAcross).map(({ from }) => from[0])

/** A trip around some blocks on two-way streets, with up to `longest` blocks on each side. */
export function roundTrip(random: Random, longest: number): Ride['corners'] {
  const [west, east] = sides(easts, random, longest)
  const [south, north] = sides(norths, random, longest)
  const corners = loop(west, south, east, north)
  return random.next() < 0.5 ? corners : corners.reverse()
}

function sides(streets: number[], random: Random, longest: number): [number, number] {
  const first = random.whole(0, streets.length - 2)
  const last = random.whole(first + 1, Math.min(streets.length - 1, first + longest))
  return [streets[first], streets[last]]
}
