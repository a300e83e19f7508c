import type Database from '../database/Database'
import type { Position } from '../database/Table'
import { type AerialPicture, aerialPictures } from '../database/tables/aerial_pictures'
import { metresTo } from '../database/town'
import type { GeometryJson } from '../geometry/json'
import { readReference } from '../geometry/references'
import { areaUnit, lengthUnit } from '../geometry/units'
import { readGeometry } from '../layers/parameters'
import ServiceFault from '../ServiceFault'
import readChoice, { inMercator } from './catalogue'
import { latitudeOf, longitudeOf } from './Frame'
import type { ImageCall } from './ImageCall'
import { leanOf, shadowOf } from './rasters/paintTown'

type Metres = [east: number, north: number]

interface Measured {
  value: number
  displayValue: string
  uncertainty: number
  unit: string
}

/** The size of a pixel in meters. A click can miss its target by half a pixel. */
const pixel = 0.75

/** Measures lengths, areas, and the heights of objects from locations in an image. */
export default async function measure(call: ImageCall): Promise<object> {
  const { raster, service, parameters, database } = call
  if (!raster.canMeasure) throw new ServiceFault(400, 'This service doesn’t support measuring.')
  const [, operation = '', is3D] =
    /^corvaneMensuration(\w+?)(3D)?$/.exec(parameters.measureOperation ?? '') ?? []
  const from = await readPlaces(call, 'fromGeometry')
  const choice = await readChoice(database, service.layers[0], parameters, from.mercator[0])
  const picture = pictureAt(from.metres[0], choice.items)
  const head = { name: picture.name, sensorName: picture.flight.sensor }
  const measured = (value: number, uncertainty: number) => lengthOf(value, uncertainty, parameters.linearUnit)

  switch (operation) {
    case 'Point':
    case 'Centroid': {
      const [x, y] = operation === 'Point' ? from.given[0] : centroid(from.given)
      const z =
        is3D &&
        (await heightsAt(call, [operation === 'Point' ? from.mercator[0] : centroid(from.mercator)]))[0]
      return { ...head, point: { x, y, ...(is3D && { z }), spatialReference: from.reference } }
    }
    case 'DistanceAndAngle': {
      const to = await readPlaces(call, 'toGeometry')
      const [, [east, north]] = await onGround(database, [from.degrees[0], to.degrees[0]])
      const distance = Math.hypot(east, north)
      const azimuth = ((Math.atan2(east, north) * 180) / Math.PI + 360) % 360
      const doubt = (Math.atan(pixel / (distance || pixel)) * 180) / Math.PI
      const angle = (value: number) => angleOf(value, doubt, parameters.angularUnit)
      if (!is3D)
        return { ...head, distance: measured(distance, pixel * Math.SQRT1_2), azimuthAngle: angle(azimuth) }
      const [low, high] = await heightsAt(call, [from.mercator[0], to.mercator[0]])
      return {
        ...head,
        distance: measured(Math.hypot(distance, high - low), pixel * Math.SQRT1_2),
        azimuthAngle: angle(azimuth),
        elevationAngle: angle((Math.atan2(high - low, distance) * 180) / Math.PI),
      }
    }
    case 'AreaAndPerimeter': {
      const heights = is3D ? await heightsAt(call, from.mercator) : []
      const ground = await onGround(database, from.degrees)
      const ring = ground.map((point, index) => [...point, heights[index] ?? 0])
      const perimeter = sumOf(ring, (a, b) => Math.hypot(b[0] - a[0], b[1] - a[1], b[2] - a[2]))
      // The length of the area's normal vector takes its slope into account.
      const sides = [
        [0, 1],
        [1, 2],
        [2, 0],
      ].map(([a, b]) => sumOf(ring, (p, q) => p[a] * q[b] - q[a] * p[b]) / 2)
      const unit = parameters.areaUnit || 'corvaneSquareMeters'
      const metres = areaUnit(unit)!
      return {
        ...head,
        area: record(Math.hypot(...sides) / metres, (perimeter * pixel * Math.SQRT1_2) / 2 / metres, unit),
        perimeter: measured(perimeter, pixel * Math.SQRT1_2 * Math.sqrt(ring.length)),
      }
    }
  }
  const directions: Record<string, () => Metres> = {
    HeightFromBaseAndTop: () => leanOf(picture.flight),
    HeightFromBaseAndTopShadow: () => shadowOf(picture.flight),
    HeightFromTopAndTopShadow: () => difference(leanOf(picture.flight), shadowOf(picture.flight)),
  }
  const perMetre = directions[operation]?.()
  if (!perMetre)
    throw new ServiceFault(400, `There is no measure operation "${parameters.measureOperation}".`)
  const to = await readPlaces(call, 'toGeometry')
  return { ...head, height: heightFrom(difference(from.metres[0], to.metres[0]), perMetre, measured) }
}

/**
 * In an image, the top of an object is offset from its base, and its shadow from both. `perMetre` is the offset for
 * each meter of height.
 */
function heightFrom(
  line: Metres,
  perMetre: Metres,
  measured: (value: number, uncertainty: number) => Measured,
) {
  const length = Math.hypot(...perMetre)
  const along = (line[0] * perMetre[0] + line[1] * perMetre[1]) / length
  const beside = Math.abs(line[0] * perMetre[1] - line[1] * perMetre[0]) / length
  if (along <= 0 || beside > Math.max(3 * pixel, along * 0.7))
    throw new ServiceFault(
      400,
      'These two points aren’t on the same vertical edge in this image. Click the same corner both times.',
    )
  return measured(along / length, (pixel * Math.SQRT1_2) / length)
}

function pictureAt([east, north]: Metres, items?: number[]): AerialPicture {
  const order = items?.map((id) => aerialPictures[id - 1]) ?? [...aerialPictures].reverse()
  const found = order.find(
    ({ west, south, width, height }) =>
      east >= west && east <= west + width && north >= south && north <= south + height,
  )
  if (!found) throw new ServiceFault(400, 'There is no image of this location.')
  return found
}

async function readPlaces({ database, parameters }: ImageCall, name: 'fromGeometry' | 'toGeometry') {
  if (!parameters[name]?.trim()) throw new ServiceFault(400, `The parameter "${name}" is missing.`)
  const geometry = readGeometry(parameters[name]) as GeometryJson & { spatialReference?: object }
  const reference = await readReference(
    database,
    JSON.stringify(geometry.spatialReference ?? { wkid: 102100 }),
  )
  const given = 'x' in geometry ? [[geometry.x, geometry.y]] : 'rings' in geometry ? geometry.rings[0] : []
  if (!given?.length || given.length > 1000 || !given.flat().every(Number.isFinite))
    throw new ServiceFault(400, `The parameter "${name}" is neither a point nor an area.`)
  const mercator = await Promise.all(given.map((point) => inMercator(database, point as number[], reference)))
  const degrees = mercator.map(([x, y]): Position => [longitudeOf(x), latitudeOf(y)])
  // The positions of images are in these units, too.
  const metres = degrees.map(metresTo)
  return { given: given as number[][], mercator, degrees, metres, reference: reference.json }
}

/**
 * Meters east and north of the first location, on the ellipsoid. So lengths and areas match those of all other tools.
 */
async function onGround(database: Database, places: Position[]): Promise<Metres[]> {
  const rows = await database.compute<{ distance: number; azimuth: number }>(
    `SELECT ST_Distance(first, place) AS distance, coalesce(ST_Azimuth(first, place), 0) AS azimuth
      FROM (SELECT ST_Point((one->>0)::float8, (one->>1)::float8)::geography AS place, turn,
        ST_Point(($1::jsonb->0->>0)::float8, ($1::jsonb->0->>1)::float8)::geography AS first
        FROM jsonb_array_elements($1::jsonb) WITH ORDINALITY AS list(one, turn)) AS places ORDER BY turn`,
    [JSON.stringify(places)],
  )
  return rows.map(({ distance, azimuth }) => [distance * Math.sin(azimuth), distance * Math.cos(azimuth)])
}

/** The elevation in meters, at the top of whatever is there. */
async function heightsAt({ imagery }: ImageCall, places: number[][]): Promise<number[]> {
  const found = await Promise.all(
    places.map(([x, y]) =>
      imagery.ask(
        'values',
        'heights',
        { box: [x - 0.5, y - 0.5, x + 0.5, y + 0.5], geographic: false, width: 1, height: 1 },
        [{}],
      ),
    ),
  )
  return found.map(([values]) => values?.[0] ?? 0)
}

function difference([x1, y1]: Metres, [x2, y2]: Metres): Metres {
  return [x2 - x1, y2 - y1]
}

function sumOf(ring: number[][], of: (from: number[], to: number[]) => number): number {
  return ring.reduce((sum, point, index) => sum + of(point, ring[(index + 1) % ring.length]), 0)
}

function centroid(ring: number[][]): number[] {
  const [ox, oy] = ring[0]
  const cross = (a: number[], b: number[]) => (a[0] - ox) * (b[1] - oy) - (b[0] - ox) * (a[1] - oy)
  const area = sumOf(ring, cross)
  if (!area) return ring[0]
  return [0, 1].map(
    (axis) =>
      ring[0][axis] +
      sumOf(ring, (a, b) => (a[axis] + b[axis] - 2 * ring[0][axis]) * cross(a, b)) / (3 * area),
  )
}

function lengthOf(metres: number, uncertainty: number, unit = ''): Measured {
  const name = unit || 'corvaneMeters'
  const size = lengthUnit(name)!
  return record(metres / size, uncertainty / size, name)
}

function angleOf(degrees: number, uncertainty: number, unit = ''): Measured {
  const name = unit || 'corvaneDUDecimalDegrees'
  const size = name === 'corvaneDURadians' ? 180 / Math.PI : 1
  return record(degrees / size, uncertainty / size, name)
}

/** Small values are displayed with more decimal places, to keep their significant digits. */
function record(value: number, uncertainty: number, unit: string): Measured {
  const places = Math.max(2, Math.min(8, 2 - Math.floor(Math.log10(Math.abs(value) || 1))))
  const displayValue = value.toLocaleString('en-US', {
    maximumFractionDigits: Math.abs(value) < 1 ? places : 2,
  })
  return { value, displayValue, uncertainty, unit }
}
