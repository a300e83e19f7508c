import SpatialReference, { type SpatialReferenceJSON } from '../SpatialReference'
import Extent from './Extent'
import type Geometry from './Geometry'
import { earthRadius, latitudeOf, longitudeOf, mercatorX, mercatorY } from './mercator'
import type { Projector } from './projectionEngine'
import { standardWkid } from './systems'
import transform, { type Mapping } from './transform'
import { worldWidth } from './worlds'

/** Geographic systems that match WGS 84 to within a few decimeters. */
const wgs84Equivalents = [4326, 4269, 4258, 4283, 4490, 4167, 4617, 4612, 4674, 7844]

let engine: typeof import('./projectionEngine') | null = null
let loading: Promise<typeof import('./projectionEngine')> | null = null

/**
 * Loads coordinate systems, so that `project` can use them synchronously. Web Mercator and the common geographic
 * systems don't need this. Rejects if a system is unknown.
 */
export async function load(...references: (SpatialReference | SpatialReferenceJSON)[]): Promise<void> {
  const loadable = references.filter((reference) => !isBuiltIn(SpatialReference.from(reference)))
  if (!loadable.length) return
  loading ??= import('./projectionEngine').catch((error) => {
    loading = null
    throw error
  })
  engine = await loading
  for (const reference of loadable) await engine.loadDefinition(reference)
}

export function isLoaded(reference: SpatialReference | SpatialReferenceJSON): boolean {
  return isBuiltIn(SpatialReference.from(reference)) || !!engine?.definitionOf(reference)
}

/** The definition of a loaded system, in the format of the drawing engine. */
export function definitionOf(reference: SpatialReference | SpatialReferenceJSON): string | undefined {
  return engine?.definitionOf(reference)
}

/** Meters per map unit. For degrees, this is measured along the equator. */
export function metersPerUnit(reference: SpatialReference | SpatialReferenceJSON): number {
  const system = SpatialReference.from(reference)
  if (system.isWebMercator()) return 1
  if (system.isGeographic()) return (Math.PI / 180) * earthRadius
  return engine?.metersPerUnit(system) ?? 1
}

/** Converts positions from one system to another. Null if one of the two isn't loaded. */
export function mappingBetween(
  from: SpatialReference | SpatialReferenceJSON,
  to: SpatialReference | SpatialReferenceJSON,
): Mapping | null {
  const [source, target] = [SpatialReference.from(from), SpatialReference.from(to)]
  if (source.equals(target)) return (position) => position
  if (isBuiltIn(source) && isBuiltIn(target)) {
    if (target.isWebMercator()) return ([x, y]) => [mercatorX(x), mercatorY(y)]
    if (source.isWebMercator()) return ([x, y]) => [longitudeOf(x), latitudeOf(y)]
    return (position) => position
  }
  const projector: Projector | null = engine?.projectorBetween(source, target) ?? null
  return projector
}

/** A copy of the geometry in another system. Throws if one of the two systems isn't loaded. */
export function project<T extends Geometry>(geometry: T, target: SpatialReference | SpatialReferenceJSON): T {
  const mapping = mappingBetween(geometry.spatialReference, target)
  if (!mapping) {
    const missing = isLoaded(geometry.spatialReference) ? target : geometry.spatialReference
    throw new Error(`The coordinate system ${missing.wkid ?? 'of this text'} is not loaded.`)
  }
  if (geometry instanceof Extent && !geometry.spatialReference.equals(target))
    return projectExtent(geometry, mapping, SpatialReference.from(target)) as Geometry as T
  return transform(geometry, mapping, target)
}

/** The extent around the projected sides of an extent, which may be curved. */
function projectExtent(extent: Extent, mapping: Mapping, target: SpatialReference): Extent {
  const { xmin, ymin, xmax, ymax } = extent
  // If an extent is in one piece in a country's own system, keep it that way across the date line.
  const world = worldWidth(extent.spatialReference) ? 0 : worldWidth(target)
  const [centerX] = mapping([(xmin + xmax) / 2, (ymin + ymax) / 2])
  const steps = 16
  let result: Extent | null = null
  for (let i = 0; i <= steps; i++) {
    const sideX = xmin + ((xmax - xmin) * i) / steps
    const sideY = ymin + ((ymax - ymin) * i) / steps
    for (const position of [
      [sideX, ymin],
      [sideX, ymax],
      [xmin, sideY],
      [xmax, sideY],
    ] as [number, number][]) {
      const [px, py] = mapping(position)
      if (!Number.isFinite(px) || !Number.isFinite(py)) continue
      const worlds = (world && Math.round((px - centerX) / world)) || 0
      const x = px - worlds * world
      const pointExtent = new Extent(x, py, x, py, target)
      result = result ? result.union(pointExtent) : pointExtent
    }
  }
  return result ?? new Extent(Number.NaN, Number.NaN, Number.NaN, Number.NaN, target)
}

function isBuiltIn(reference: SpatialReference): boolean {
  return reference.isWebMercator() || wgs84Equivalents.includes(standardWkid(reference) ?? 0)
}
