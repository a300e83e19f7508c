import { buildings, footprintOf } from '../database/tables/buildings'
import { blockSize, blocks, place, rectangle, streets, townSize } from '../database/town'
import type { Part } from './tile'
import { shape } from './world'

const grounds: Record<string, string> = { P: 'park', 'I-1': 'industry', 'B-4': 'centre' }

/** The streets and houses of the sample town. */
export function townParts(): Part[] {
  const { width, height } = townSize
  const area = (west: number, south: number, width: number, height: number, properties = {}) =>
    shape(rectangle(west, south, width, height) as GeoJSON.Polygon, properties)
  return [
    {
      name: 'ground',
      from: 8,
      features: [
        area(-width / 2, -height / 2, width, height, { kind: 'town' }),
        ...blocks()
          .filter(({ zone }) => grounds[zone])
          .map(({ west, south, zone }) => area(west, south, blockSize, blockSize, { kind: grounds[zone] })),
      ],
    },
    {
      name: 'building',
      from: 14,
      features: buildings().map((building) => {
        const { west, south, width, height } = footprintOf(building)
        return area(west, south, width, height)
      }),
    },
    {
      name: 'street',
      from: 9,
      features: streets().map(({ name, kind, from, to }) => {
        const coordinates = [from, to].map(([east, north]) => place(east, north))
        return shape({ type: 'LineString', coordinates }, { name, kind })
      }),
    },
  ]
}
