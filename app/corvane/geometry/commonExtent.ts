import { extentOf } from './bounds'
import Extent from './Extent'
import type Geometry from './Geometry'
import type { Position } from './Geometry'
import { copyOf, worldWidth } from './worlds'

/** The narrowest extent around all shapes. If they are on both sides of the date line, it continues across it. */
export default function commonExtent(shapes: (Geometry | null | undefined)[]): Extent | null {
  const extents = shapes.flatMap(extentsOf)
  if (!extents.length) return null
  const plain = union(extents)
  const world = worldWidth(plain.spatialReference)
  if (!isWide(plain)) return plain
  const inWorld = extents
    .map((extent) => extent.offset(-copyOf(extent.xmin, world) * world, 0))
    .sort((a, b) => a.xmin - b.xmin)
  // Everything west of the widest gap is moved east of the rest.
  let [widest, beginning, end] = [0, 0, inWorld[0]!.xmax]
  for (const [index, { xmin, xmax }] of inWorld.entries()) {
    if (xmin - end > widest) [widest, beginning] = [xmin - end, index]
    end = Math.max(end, xmax)
  }
  const moved = union(inWorld.map((extent, index) => (index < beginning ? extent.offset(world, 0) : extent)))
  return moved.getWidth() < plain.getWidth() ? moved : plain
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
export async function narrowed(extent: Extent, hasAny: (part: Extent) => Promise<boolean>): Promise<Extent> {
  const { ymin, ymax, spatialReference } = extent
  if (!isWide(extent)) return extent
  const half = worldWidth(spatialReference) / 2
  const part = (xmin: number, xmax: number) => new Extent(xmin, ymin, xmax, ymax, spatialReference)
  const least = half / 10_000
  // If all features fit into the half of the world around the date line, none of them touches the prime meridian.
  if (await hasAny(part(-least, least))) return extent
  /**
   * How far the area without features extends from the prime meridian to one side. The wider the area with features,
   * the less precise this is.
   */
  const freeTo = async (side: 1 | -1): Promise<number> => {
    let [free, end] = [0, half]
    while (end - free > Math.max(least, (half - free) / 16)) {
      const middle = (free + end) / 2
      if (await hasAny(side > 0 ? part(free, middle) : part(-middle, -free))) end = middle
      else free = middle
    }
    return free
  }
  const [east, west] = await Promise.all([freeTo(1), freeTo(-1)])
  const beyond = part(east, 2 * half - west)
  return beyond.getWidth() < extent.getWidth() ? beyond : extent
}

const union = (extents: Extent[]) => extents.reduce((whole, extent) => whole.union(extent))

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
