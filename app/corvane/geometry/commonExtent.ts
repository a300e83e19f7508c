import { extentOf } from './bounds'
import Extent from './Extent'
import type Geometry from './Geometry'
import type { Position } from './Geometry'
import { worldIndexOf, worldWidth } from './worlds'

/** The narrowest extent around all shapes. If they are on both sides of the date line, it continues across it. */
export default function commonExtent(shapes: (Geometry | null | undefined)[]): Extent | null {
  const extents = shapes.flatMap(extentsOf)
  if (!extents.length) return null
  const direct = union(extents)
  const world = worldWidth(direct.spatialReference)
  if (!isWide(direct)) return direct
  const normalized = extents
    .map((extent) => extent.offset(-worldIndexOf(extent.xmin, world) * world, 0))
    .sort((a, b) => a.xmin - b.xmin)
  // Everything west of the widest gap is moved east of the rest.
  let [widestGap, startIndex, end] = [0, 0, normalized[0]!.xmax]
  for (const [index, { xmin, xmax }] of normalized.entries()) {
    if (xmin - end > widestGap) [widestGap, startIndex] = [xmin - end, index]
    end = Math.max(end, xmax)
  }
  const acrossDateLine = union(
    normalized.map((extent, index) => (index < startIndex ? extent.offset(world, 0) : extent)),
  )
  return acrossDateLine.getWidth() < direct.getWidth() ? acrossDateLine : direct
}

/** Whether an extent is so wide that one across the date line may be narrower. */
export function isWide(extent: Extent): boolean {
  const world = worldWidth(extent.spatialReference)
  return !!world && extent.getWidth() > world / 2
}

/**
 * Like `commonExtent`, but for features that only a service knows. If they are on both sides of the date line, the
 * service returns an extent around the whole world. `hasAny` checks whether there are features in a part of it.
 */
export async function narrowExtent(
  extent: Extent,
  hasAny: (part: Extent) => Promise<boolean>,
): Promise<Extent> {
  const { ymin, ymax, spatialReference } = extent
  if (!isWide(extent)) return extent
  const half = worldWidth(spatialReference) / 2
  const createPart = (xmin: number, xmax: number) => new Extent(xmin, ymin, xmax, ymax, spatialReference)
  const minWidth = half / 10_000
  // If all features fit into the half of the world around the date line, none of them touches the prime meridian.
  if (await hasAny(createPart(-minWidth, minWidth))) return extent
  /**
   * How far the area without features extends from the prime meridian to one side. The wider the area with features,
   * the less precise this is.
   */
  const findEmptyWidth = async (side: 1 | -1): Promise<number> => {
    let [low, high] = [0, half]
    while (high - low > Math.max(minWidth, (half - low) / 16)) {
      const middle = (low + high) / 2
      if (await hasAny(side > 0 ? createPart(low, middle) : createPart(-middle, -low))) high = middle
      else low = middle
    }
    return low
  }
  const [east, west] = await Promise.all([findEmptyWidth(1), findEmptyWidth(-1)])
  const acrossDateLine = createPart(east, 2 * half - west)
  return acrossDateLine.getWidth() < extent.getWidth() ? acrossDateLine : extent
}

const union = (extents: Extent[]) => extents.reduce((total, extent) => total.union(extent))

/**
 * The extents of a shape. If it is wider than half the world, its parts may be on both sides of the date line, so each
 * part has its own extent.
 */
function extentsOf(shape: Geometry | null | undefined): Extent[] {
  const extent = shape?.getExtent()
  if (!shape || !extent) return []
  const { spatialReference } = extent
  const { rings, paths, points } = shape as Geometry &
    Partial<Record<'rings' | 'paths', Position[][]>> & { points?: Position[] }
  const parts = rings ?? paths ?? points?.map((point) => [point])
  return parts && isWide(extent)
    ? parts.flatMap((part) => extentOf([part], spatialReference) ?? [])
    : [extent]
}
