/*
 * Turns a drawn line or polygon into a length and, for polygons, an area in the caller's units.
 * Both ways of measuring take the same geometry and give the same kind of result, so callers
 * needn't know which one ran. Each unit object serves both: its `unit` is the key to the constant
 * for the geometry engine, and its `code` goes to the service. Polygons get extra vertices first
 * on either path, while lines are passed on as they are.
 */
import config from 'corvane/config'
import { densify, geodesicArea, geodesicLength } from 'corvane/geometry/geometryEngine'
import Polygon from 'corvane/geometry/Polygon'
import type Polyline from 'corvane/geometry/Polyline'
import AreasAndLengthsParameters from 'corvane/tasks/AreasAndLengthsParameters'
import LengthsParameters from 'corvane/tasks/LengthsParameters'
import corvaneUnits from 'corvane/units'
import type { AreaUnit, DistanceUnit } from './units'

export interface Measurements {
  /** For an area, its perimeter. */
  length: number
  /**
   * Missing for a line, so callers test for undefined. An area of zero is still an area.
   */
  area?: number
}

/** Measures on the ground: in the page for Web Mercator and WGS 84, otherwise with the geometry service. */
export default async function measure(
  geometry: Polyline | Polygon,
  distanceUnit: DistanceUnit,
  areaUnit: AreaUnit,
): Promise<Measurements> {
  const { spatialReference } = geometry
  const canMeasureInPage = spatialReference.isWebMercator() || spatialReference.wkid === 4326
  return canMeasureInPage
    ? measureInPage(geometry, distanceUnit, areaUnit)
    : measureWithService(geometry, distanceUnit, areaUnit)
}

function measureInPage(
  geometry: Polyline | Polygon,
  { unit }: DistanceUnit,
  { unit: areaUnit }: AreaUnit,
): Measurements {
  const lengthUnit = corvaneUnits[unit]
  if (!(geometry instanceof Polygon)) return { length: geodesicLength(geometry, lengthUnit) }
  // Both sizes come from the same densified shape, so they describe the same outline.
  const densified = densifySides(geometry)
  return {
    length: geodesicLength(densified, lengthUnit),
    area: geodesicArea(densified, corvaneUnits[areaUnit]),
  }
}

async function measureWithService(
  geometry: Polyline | Polygon,
  { code: lengthUnit }: DistanceUnit,
  { code: areaUnit }: AreaUnit,
): Promise<Measurements> {
  const service = config.defaults.geometryService
  // Inside an async function, this reaches the caller of `measure` as a rejected promise.
  if (!service) throw new Error('No geometry service is configured.')
  if (!(geometry instanceof Polygon)) {
    const parameters = Object.assign(new LengthsParameters(), {
      polylines: [geometry],
      lengthUnit,
      geodesic: true,
    })
    const { lengths } = await service.lengths(parameters)
    return { length: lengths[0]! }
  }
  // A polygon takes two requests, one after the other, because the simplified shape is what gets
  // measured. One polygon goes in, so the sizes are at index 0.
  const polygons = await service.simplify([densifySides(geometry)])
  const parameters = Object.assign(new AreasAndLengthsParameters(), {
    polygons,
    lengthUnit,
    areaUnit,
    calculationType: 'geodesic',
  })
  const { areas, lengths } = await service.areasAndLengths(parameters)
  return { length: lengths[0]!, area: areas[0]! }
}

/** Sides are straight on the map, but not on the ground. Added vertices keep them where they are drawn. */
function densifySides(polygon: Polygon): Polygon {
  const { xmin, ymin, xmax, ymax } = polygon.getExtent()!
  // The longest side allowed is a hundredth of the extent's larger dimension, in map units. An
  // extent 5000 wide and 2000 high gives 50, so a side of 5000 becomes about 100 pieces.
  return densify(polygon, Math.max(xmax - xmin, ymax - ymin) / 100)
}
