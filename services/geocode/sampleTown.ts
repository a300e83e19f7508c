import type { Position as PositionInMeters } from '../database/Table'
import { createLots, createStreets, toDegrees, townSize } from '../database/town'
import { type Area, type Box, boxAround, type House, type Place, type Position } from './Place'
import sights from './sights'

/** The sample town is fictitious, but has the location of a real one. */
export const townArea: Area = {
  country: 'US',
  countryName: 'United States',
  region: 'Nebraska',
  regionCode: 'NE',
  city: 'Lincoln',
  postal: '68508',
}

const [halfWidth, halfHeight] = [townSize.width / 2, townSize.height / 2]
/** The extent of all its streets. */
export const townBox = [...toDegrees(-halfWidth, -halfHeight), ...toDegrees(halfWidth, halfHeight)] as Box

/** The sample town's streets with their houses, its intersections, and its sights. */
export default function sampleTown(): Place[] {
  const houses = new Map<string, House[]>()
  for (const { address, west, south, width, height } of createLots()) {
    const [, number, street] = /^(\d+) (.*)$/.exec(address)!
    const house = { number: Number(number), at: positionOf([west + width / 2, south + height / 2]) }
    if (!houses.has(street)) houses.set(street, [])
    houses.get(street)!.push(house)
  }
  for (const list of houses.values()) list.sort((a, b) => a.number - b.number)
  const allStreets = createStreets()
  const places = allStreets.map(({ name, from, to }): Place => {
    const [west, south, east, north] = [...positionOf(from), ...positionOf(to)]
    const center = positionOf([(from[0] + to[0]) / 2, (from[1] + to[1]) / 2])
    const box: Box = [west - 0.001, south - 0.001, east + 0.001, north + 0.001]
    return { kind: 'street', name, area: townArea, at: center, box, prominence: 3, houses: houses.get(name) }
  })
  for (const eastWest of allStreets.filter(({ from, to }) => from[1] === to[1])) {
    for (const northSouth of allStreets.filter(({ from, to }) => from[0] === to[0])) {
      const center = positionOf([northSouth.from[0], eastWest.from[1]])
      const name = `${eastWest.name} & ${northSouth.name}`
      places.push({
        kind: 'crossing',
        name,
        area: townArea,
        at: center,
        box: boxAround(center, 150),
        prominence: 2,
      })
    }
  }
  return [...places, ...sights(townArea)]
}

function positionOf([east, north]: PositionInMeters): Position {
  return toDegrees(east, north) as Position
}
