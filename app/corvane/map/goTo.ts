import { extentOf } from '../geometry/bounds'
import Extent from '../geometry/Extent'
import type Geometry from '../geometry/Geometry'
import type { Position } from '../geometry/Geometry'
import { copyOf, worldWidth } from '../geometry/worlds'
import Graphic from '../graphic'
import type CorvaneMap from '../map'
import { inReference, whenKnown } from './inReference'

type Place = Geometry | Graphic

export interface GoToOptions {
  /** The scale at which a single place shows; a map that is closer already stays so. */
  scale?: number
  /** How much larger than the places the view is. An extent is shown as it is. */
  expand?: number
}

/**
 * Shows places and features, whatever system their coordinates are in: an area whole, a single place in the middle,
 * both beside what covers the map. Resolves when the map stands there; without any place it stays where it is.
 */
export default async function goTo(
  map: CorvaneMap,
  target: Place | Place[],
  { scale = 10_000, expand = target instanceof Extent ? 1 : 1.1 }: GoToOptions = {},
): Promise<void> {
  const extents = [target]
    .flat()
    .flatMap((place) => extentsOf(place instanceof Graphic ? place.geometry : place))
  const reference = map.spatialReference
  const shown = await whenKnown(
    extents.map(({ spatialReference }) => spatialReference),
    () => extents.map((extent) => inReference(extent, reference)),
  )
  if (!shown.length) return
  const all = aroundAll(shown)
  if (all.getWidth() || all.getHeight()) await map.setExtent(all.expand(expand), true, true)
  else {
    void map.setScale(Math.min(map.getScale(), scale))
    await map.centerAt(all.getCenter())
  }
}

/**
 * The scale so many times closer. Where no levels end it, whoever goes on from place to place would soon see nothing
 * but the place.
 */
export function closerScale(map: CorvaneMap, times: number): number {
  return Math.max(map.getScale() / times, map.getNumLevels() ? 0 : 1000)
}

/** What reaches around half the world may lie on both sides of the date line: then each part counts. */
function extentsOf(shape: Geometry | null | undefined): Extent[] {
  const extent = shape?.getExtent()
  if (!shape || !extent) return []
  const { spatialReference } = extent
  const { rings, paths, points } = shape as Geometry &
    Partial<Record<'rings' | 'paths', Position[][]>> & { points?: Position[] }
  const parts = rings ?? paths ?? points?.map((point) => [point])
  const isWide = extent.getWidth() > worldWidth(spatialReference) / 2
  return parts && isWide ? parts.flatMap((part) => extentOf([part], spatialReference) ?? []) : [extent]
}

/** The narrowest extent around all; for places on both sides of the date line it goes on beyond it. */
function aroundAll(extents: Extent[]): Extent {
  const union = (all: Extent[]) => all.reduce((whole, extent) => whole.union(extent))
  const plain = union(extents)
  const world = worldWidth(plain.spatialReference)
  if (!world || plain.getWidth() <= world / 2) return plain
  const inWorld = extents
    .map((extent) => extent.offset(-copyOf(extent.xmin, world) * world, 0))
    .sort((a, b) => a.xmin - b.xmin)
  // What lies west of the widest gap is shown east of the rest.
  let [widest, beginning, end] = [0, 0, inWorld[0]!.xmax]
  for (const [index, { xmin, xmax }] of inWorld.entries()) {
    if (xmin - end > widest) [widest, beginning] = [xmin - end, index]
    end = Math.max(end, xmax)
  }
  const moved = union(inWorld.map((extent, index) => (index < beginning ? extent.offset(world, 0) : extent)))
  return moved.getWidth() < plain.getWidth() ? moved : plain
}
