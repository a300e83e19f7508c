import { createBuildings, footprintOf } from '../database/tables/buildings'
import { blockSize, createBlocks, createStreets, rectangle, toDegrees, townSize } from '../database/town'
import type { TileLayer } from './tile'
import { createFeature } from './world'

const landUseByZone: Record<string, string> = { P: 'park', 'I-1': 'industry', 'B-4': 'centre' }

/** The streets and houses of the sample town. */
export function townLayers(): TileLayer[] {
  const { width, height } = townSize
  const area = (west: number, south: number, width: number, height: number, properties = {}) =>
    createFeature(rectangle(west, south, width, height) as GeoJSON.Polygon, properties)
  return [
    {
      name: 'ground',
      minLevel: 8,
      features: [
        area(-width / 2, -height / 2, width, height, { kind: 'town' }),
        ...createBlocks()
          .filter(({ zone }) => landUseByZone[zone])
          .map(({ west, south, zone }) =>
            area(west, south, blockSize, blockSize, { kind: landUseByZone[zone] }),
          ),
      ],
    },
    {
      name: 'building',
      minLevel: 14,
      features: createBuildings().map((building) => {
        const { west, south, width, height } = footprintOf(building)
        return area(west, south, width, height)
      }),
    },
    {
      name: 'street',
      minLevel: 9,
      features: createStreets().map(({ name, kind, from, to }) => {
        const coordinates = [from, to].map(([east, north]) => toDegrees(east, north))
        return createFeature({ type: 'LineString', coordinates }, { name, kind })
      }),
    },
  ]
}
