import { feature } from 'topojson-client'
import { readLand, unrolled } from '../database/atlas'
import type { Shape } from '../database/Table'
import { type Boxed, detailOf, finestDetail, toDegrees } from '../maps/basemap/geodata'
import type { Part } from './tile'

/** Land, lakes, coasts, and borders. */
export function landParts(): Part[] {
  const atlas = readLand()
  const land = feature(atlas, atlas.objects.land).features.map(({ geometry }) => {
    const { coordinates } = unrolled(geometry as Shape) as GeoJSON.MultiPolygon
    return shape({ type: 'MultiPolygon', coordinates: coordinates.map(withItsSeas) })
  })
  const detail = detailOf(finestDetail)
  const lines = (items: Boxed[], kind: string) =>
    once(items).flatMap((item) =>
      withoutSeams(item).map((coordinates) => shape({ type: 'LineString', coordinates }, { kind })),
    )
  const areas = (items: Boxed[], kind: string) =>
    once(items).map((item) => shape({ type: 'Polygon', coordinates: [placesOf(item)] }, { kind }))
  return [
    { name: 'land', from: 0, features: land },
    {
      name: 'lake',
      from: 0,
      features: [...areas(detail.lakes, 'water'), ...areas(detail.lakeLand, 'land')],
    },
    {
      name: 'coast',
      from: 0,
      features: [...lines(detail.coasts, 'sea'), ...lines(detail.lakeShores, 'lake')],
    },
    { name: 'border', from: 0, features: lines(detail.borders, 'country') },
    { name: 'state', from: 2, features: lines(detail.states, 'state') },
    { name: 'county', from: 6, features: lines(detail.counties, 'county') },
  ]
}

/** If land continues beyond the date line, moves the seas inside it along. */
function withItsSeas([land, ...seas]: GeoJSON.Position[][]): GeoJSON.Position[][] {
  const middle = middleOf(land)
  return [
    land,
    ...seas.map((sea) => {
      const turn = Math.round((middle - middleOf(sea)) / 360) * 360
      return sea.map(([longitude, latitude]) => [longitude + turn, latitude])
    }),
  ]
}

function middleOf(ring: GeoJSON.Position[]): number {
  const ends = ring.reduce(
    ([west, east], [x]) => [Math.min(west, x), Math.max(east, x)],
    [Infinity, -Infinity],
  )
  return (ends[0] + ends[1]) / 2
}

export function shape(geometry: GeoJSON.Geometry, properties: object = {}): GeoJSON.Feature {
  return { type: 'Feature', geometry, properties: { ...properties } }
}

/** Shapes that cross the date line are listed once for each side. Keep one, because the tiles repeat it themselves. */
function once(items: Boxed[]): Boxed[] {
  return items.filter(({ box }) => {
    const middle = (box[0] + box[2]) / 2
    return middle >= 0 && middle < 1
  })
}

function placesOf({ line }: Boxed): [number, number][] {
  return Array.from({ length: line.length / 2 }, (_, i) => toDegrees([line[2 * i], line[2 * i + 1]]))
}

/** Removes the parts of a line along the edge of the world, where there is no coast. */
function withoutSeams(item: Boxed): [number, number][][] {
  const parts: [number, number][][] = [[]]
  const isSeam = (place?: [number, number]) =>
    !!place && (Math.abs(Math.abs(place[0]) - 180) < 1e-4 || place[1] < -85)
  for (const place of placesOf(item)) {
    const part = parts[parts.length - 1]
    if (isSeam(place) && isSeam(part[part.length - 1])) parts.push([place])
    else part.push(place)
  }
  return parts.filter(({ length }) => length > 1)
}
