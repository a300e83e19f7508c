import type Database from '../database/Database'
import type { Position } from '../database/Table'
import { type AerialImage, aerialImages } from '../database/tables/aerial_pictures'
import { toMeters } from '../database/town'
import type { GeometryJson } from '../geometry/json'
import { readSpatialReference } from '../geometry/references'
import { readMetersPerUnit, readSquareMetersPerUnit } from '../geometry/units'
import { readGeometry } from '../layers/parameters'
import ServiceFault from '../ServiceFault'
import { latitudeOf, longitudeOf } from './Frame'
import type { ImageCall } from './ImageCall'
import { leanOf, shadowOf } from './rasters/paintTown'
import readImageSelection, { convertToMercator } from './readImageSelection'

type Meters = [east: number, north: number]

interface Measurement {
  value: number
  displayValue: string
  uncertainty: number
  unit: string
}

/** The size of a pixel in meters. A click can miss its target by half a pixel. */
const pixelSize = 0.75

/** Measures lengths, areas, and the heights of objects from locations in an image. */
export default async function measure(call: ImageCall): Promise<object> {
  const { raster, service, parameters, database } = call
  if (!raster.canMeasure) throw new ServiceFault(400, 'This service doesn’t support measuring.')
  const [, operation = '', is3D] =
    /^corvaneMensuration(\w+?)(3D)?$/.exec(parameters.measureOperation ?? '') ?? []
  const from = await readPoints(call, 'fromGeometry')
  const selection = await readImageSelection(database, service.layers[0], parameters, from.mercator[0])
  const image = findImage(from.meters[0], selection.items)
  const imageInfo = { name: image.name, sensorName: image.flight.sensor }
  const toLength = (value: number, uncertainty: number) => lengthOf(value, uncertainty, parameters.linearUnit)

  switch (operation) {
    case 'Point':
    case 'Centroid': {
      const [x, y] = operation === 'Point' ? from.points[0] : centroid(from.points)
      const z =
        is3D &&
        (await heightsAt(call, [operation === 'Point' ? from.mercator[0] : centroid(from.mercator)]))[0]
      return { ...imageInfo, point: { x, y, ...(is3D && { z }), spatialReference: from.reference } }
    }
    case 'DistanceAndAngle': {
      const to = await readPoints(call, 'toGeometry')
      const [, [east, north]] = await toGroundMeters(database, [from.degrees[0], to.degrees[0]])
      const distance = Math.hypot(east, north)
      const azimuth = ((Math.atan2(east, north) * 180) / Math.PI + 360) % 360
      const angleUncertainty = (Math.atan(pixelSize / (distance || pixelSize)) * 180) / Math.PI
      const angle = (value: number) => angleOf(value, angleUncertainty, parameters.angularUnit)
      if (!is3D)
        return {
          ...imageInfo,
          distance: toLength(distance, pixelSize * Math.SQRT1_2),
          azimuthAngle: angle(azimuth),
        }
      const [fromHeight, toHeight] = await heightsAt(call, [from.mercator[0], to.mercator[0]])
      return {
        ...imageInfo,
        distance: toLength(Math.hypot(distance, toHeight - fromHeight), pixelSize * Math.SQRT1_2),
        azimuthAngle: angle(azimuth),
        elevationAngle: angle((Math.atan2(toHeight - fromHeight, distance) * 180) / Math.PI),
      }
    }
    case 'AreaAndPerimeter': {
      const heights = is3D ? await heightsAt(call, from.mercator) : []
      const ground = await toGroundMeters(database, from.degrees)
      const ring = ground.map((point, index) => [...point, heights[index] ?? 0])
      const perimeter = sumOf(ring, (a, b) => Math.hypot(b[0] - a[0], b[1] - a[1], b[2] - a[2]))
      // The length of the area's normal vector takes its slope into account.
      const normal = [
        [0, 1],
        [1, 2],
        [2, 0],
      ].map(([a, b]) => sumOf(ring, (p, q) => p[a] * q[b] - q[a] * p[b]) / 2)
      const unit = parameters.areaUnit || 'corvaneSquareMeters'
      const squareMetersPerUnit = readSquareMetersPerUnit(unit)!
      return {
        ...imageInfo,
        area: formatMeasurement(
          Math.hypot(...normal) / squareMetersPerUnit,
          (perimeter * pixelSize * Math.SQRT1_2) / 2 / squareMetersPerUnit,
          unit,
        ),
        perimeter: toLength(perimeter, pixelSize * Math.SQRT1_2 * Math.sqrt(ring.length)),
      }
    }
  }
  const directions: Record<string, () => Meters> = {
    HeightFromBaseAndTop: () => leanOf(image.flight),
    HeightFromBaseAndTopShadow: () => shadowOf(image.flight),
    HeightFromTopAndTopShadow: () => difference(leanOf(image.flight), shadowOf(image.flight)),
  }
  const offsetPerMeter = directions[operation]?.()
  if (!offsetPerMeter)
    throw new ServiceFault(400, `There is no measure operation "${parameters.measureOperation}".`)
  const to = await readPoints(call, 'toGeometry')
  return {
    ...imageInfo,
    height: heightFrom(difference(from.meters[0], to.meters[0]), offsetPerMeter, toLength),
  }
}

/**
 * In an image, the top of an object is offset from its base, and its shadow from both. `offsetPerMeter` is the offset
 * for each meter of height.
 */
function heightFrom(
  line: Meters,
  offsetPerMeter: Meters,
  toLength: (value: number, uncertainty: number) => Measurement,
) {
  const length = Math.hypot(...offsetPerMeter)
  const offset = (line[0] * offsetPerMeter[0] + line[1] * offsetPerMeter[1]) / length
  const deviation = Math.abs(line[0] * offsetPerMeter[1] - line[1] * offsetPerMeter[0]) / length
  if (offset <= 0 || deviation > Math.max(3 * pixelSize, offset * 0.7))
    throw new ServiceFault(
      400,
      'These two points aren’t on the same vertical edge in this image. Click the same corner both times.',
    )
  return toLength(offset / length, (pixelSize * Math.SQRT1_2) / length)
}

function findImage([east, north]: Meters, items?: number[]): AerialImage {
  const order = items?.map((id) => aerialImages[id - 1]) ?? [...aerialImages].reverse()
  const image = order.find(
    ({ west, south, width, height }) =>
      east >= west && east <= west + width && north >= south && north <= south + height,
  )
  if (!image) throw new ServiceFault(400, 'There is no image of this location.')
  return image
}

async function readPoints({ database, parameters }: ImageCall, name: 'fromGeometry' | 'toGeometry') {
  if (!parameters[name]?.trim()) throw new ServiceFault(400, `The parameter "${name}" is missing.`)
  const geometry = readGeometry(parameters[name]) as GeometryJson & { spatialReference?: object }
  const reference = await readSpatialReference(
    database,
    JSON.stringify(geometry.spatialReference ?? { wkid: 102100 }),
  )
  const points = 'x' in geometry ? [[geometry.x, geometry.y]] : 'rings' in geometry ? geometry.rings[0] : []
  if (!points?.length || points.length > 1000 || !points.flat().every(Number.isFinite))
    throw new ServiceFault(400, `The parameter "${name}" is neither a point nor an area.`)
  const mercator = await Promise.all(
    points.map((point) => convertToMercator(database, point as number[], reference)),
  )
  const degrees = mercator.map(([x, y]): Position => [longitudeOf(x), latitudeOf(y)])
  // The positions of images are in these units, too.
  const meters = degrees.map(toMeters)
  return { points: points as number[][], mercator, degrees, meters, reference: reference.json }
}

/**
 * Meters east and north of the first location, on the ellipsoid. So lengths and areas match those of all other tools.
 */
async function toGroundMeters(database: Database, points: Position[]): Promise<Meters[]> {
  const rows = await database.compute<{ distance: number; azimuth: number }>(
    `SELECT ST_Distance(first, point) AS distance, coalesce(ST_Azimuth(first, point), 0) AS azimuth
      FROM (SELECT ST_Point((coordinates->>0)::float8, (coordinates->>1)::float8)::geography AS point, index,
        ST_Point(($1::jsonb->0->>0)::float8, ($1::jsonb->0->>1)::float8)::geography AS first
        FROM jsonb_array_elements($1::jsonb) WITH ORDINALITY AS list(coordinates, index)) AS points ORDER BY index`,
    [JSON.stringify(points)],
  )
  return rows.map(({ distance, azimuth }) => [distance * Math.sin(azimuth), distance * Math.cos(azimuth)])
}

/** The elevation in meters, at the top of whatever is there. */
async function heightsAt({ imagery }: ImageCall, points: number[][]): Promise<number[]> {
  const results = await Promise.all(
    points.map(([x, y]) =>
      imagery.run(
        'values',
        'heights',
        { box: [x - 0.5, y - 0.5, x + 0.5, y + 0.5], geographic: false, width: 1, height: 1 },
        [{}],
      ),
    ),
  )
  return results.map(([values]) => values?.[0] ?? 0)
}

function difference([x1, y1]: Meters, [x2, y2]: Meters): Meters {
  return [x2 - x1, y2 - y1]
}

function sumOf(ring: number[][], term: (from: number[], to: number[]) => number): number {
  return ring.reduce((sum, point, index) => sum + term(point, ring[(index + 1) % ring.length]), 0)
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

function lengthOf(meters: number, uncertainty: number, unit = ''): Measurement {
  const name = unit || 'corvaneMeters'
  const metersPerUnit = readMetersPerUnit(name)!
  return formatMeasurement(meters / metersPerUnit, uncertainty / metersPerUnit, name)
}

function angleOf(degrees: number, uncertainty: number, unit = ''): Measurement {
  const name = unit || 'corvaneDUDecimalDegrees'
  const degreesPerUnit = name === 'corvaneDURadians' ? 180 / Math.PI : 1
  return formatMeasurement(degrees / degreesPerUnit, uncertainty / degreesPerUnit, name)
}

/** Small values are displayed with more decimal places, to keep their significant digits. */
function formatMeasurement(value: number, uncertainty: number, unit: string): Measurement {
  const decimals = Math.max(2, Math.min(8, 2 - Math.floor(Math.log10(Math.abs(value) || 1))))
  const displayValue = value.toLocaleString('en-US', {
    maximumFractionDigits: Math.abs(value) < 1 ? decimals : 2,
  })
  return { value, displayValue, uncertainty, unit }
}
