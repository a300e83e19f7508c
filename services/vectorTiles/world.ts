import { feature } from 'topojson-client'
import { readLand, unwrapShape } from '../database/atlas'
import type { Shape } from '../database/Table'
import { type BoxedLine, detailOf, fullDetailLevel, toDegrees } from '../maps/basemap/geodata'
import type { TileLayer } from './tile'

/** Land, lakes, coasts, and borders. */
export function landLayers(): TileLayer[] {
  const atlas = readLand()
  const land = feature(atlas, atlas.objects.land).features.map(({ geometry }) => {
    const { coordinates } = unwrapShape(geometry as Shape) as GeoJSON.MultiPolygon
    return createFeature({ type: 'MultiPolygon', coordinates: coordinates.map(alignSeas) })
  })
  const detail = detailOf(fullDetailLevel)
  const lines = (items: BoxedLine[], kind: string) =>
    removeDuplicates(items).flatMap((item) =>
      withoutSeams(item).map((coordinates) => createFeature({ type: 'LineString', coordinates }, { kind })),
    )
  const areas = (items: BoxedLine[], kind: string) =>
    removeDuplicates(items).map((item) =>
      createFeature({ type: 'Polygon', coordinates: [pointsOf(item)] }, { kind }),
    )
  return [
    { name: 'land', minLevel: 0, features: land },
    {
      name: 'lake',
      minLevel: 0,
      features: [...areas(detail.lakes, 'water'), ...areas(detail.lakeLand, 'land')],
    },
    {
      name: 'coast',
      minLevel: 0,
      features: [...lines(detail.coasts, 'sea'), ...lines(detail.lakeShores, 'lake')],
    },
    { name: 'border', minLevel: 0, features: lines(detail.borders, 'country') },
    { name: 'state', minLevel: 2, features: lines(detail.states, 'state') },
    { name: 'county', minLevel: 6, features: lines(detail.counties, 'county') },
  ]
}

/** If land continues beyond the date line, moves the seas inside it along. */
function alignSeas([land, ...seas]: GeoJSON.Position[][]): GeoJSON.Position[][] {
  const center = centerOf(land)
  return [
    land,
    ...seas.map((sea) => {
      const shift = Math.round((center - centerOf(sea)) / 360) * 360
      return sea.map(([longitude, latitude]) => [longitude + shift, latitude])
    }),
  ]
}

function centerOf(ring: GeoJSON.Position[]): number {
  const ends = ring.reduce(
    ([west, east], [x]) => [Math.min(west, x), Math.max(east, x)],
    [Infinity, -Infinity],
  )
  return (ends[0] + ends[1]) / 2
}

export function createFeature(geometry: GeoJSON.Geometry, properties: object = {}): GeoJSON.Feature {
  return { type: 'Feature', geometry, properties: { ...properties } }
}

/** Shapes that cross the date line are listed once for each side. Keep one, because the tiles repeat it themselves. */
function removeDuplicates(items: BoxedLine[]): BoxedLine[] {
  return items.filter(({ box }) => {
    const center = (box[0] + box[2]) / 2
    return center >= 0 && center < 1
  })
}

function pointsOf({ line }: BoxedLine): [number, number][] {
  return Array.from({ length: line.length / 2 }, (_, i) => toDegrees([line[2 * i], line[2 * i + 1]]))
}

/** Removes the parts of a line along the edge of the world, where there is no coast. */
function withoutSeams(item: BoxedLine): [number, number][][] {
  const parts: [number, number][][] = [[]]
  const isSeam = (point?: [number, number]) =>
    !!point && (Math.abs(Math.abs(point[0]) - 180) < 1e-4 || point[1] < -85)
  for (const point of pointsOf(item)) {
    const part = parts[parts.length - 1]
    if (isSeam(point) && isSeam(part[part.length - 1])) parts.push([point])
    else part.push(point)
  }
  return parts.filter(({ length }) => length > 1)
}
