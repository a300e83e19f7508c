import type { LayerEntry, ServiceEntry } from '../catalog/types'
import type Database from '../database/Database'
import extentsOf from '../layers/extentsOf'
import { type Box, projectBox } from '../maps/readMap'

/** An extent in each of the coordinate systems for images. */
export type Boxes = Record<'EPSG:3857' | 'EPSG:4326', Box>

const world: Boxes = {
  'EPSG:4326': [-180, -85, 180, 85],
  'EPSG:3857': [-20037508.34, -19971868.88, 20037508.34, 19971868.88],
}

/** The extents of a service's layers and groups by ID, and of the whole service. Empty layers have none. */
export default async function boxesOf(database: Database, service: ServiceEntry) {
  const extents = extentsOf(database)
  const { srid } = await extents.getReference(service)
  const layers = new Map<number, Boxes>()
  await Promise.all(
    service.layers.map(async (layer) => {
      const extent = await extents.getLayerExtent(service, layer)
      if (!extent) return
      const box: Box = [extent.xmin, extent.ymin, extent.xmax, extent.ymax]
      const [degrees, meters] = await Promise.all(
        [4326, 3857].map((to) => projectBox(database, box, srid, to)),
      )
      if (degrees && meters) layers.set(layer.id, { 'EPSG:4326': degrees, 'EPSG:3857': meters })
    }),
  )
  const childrenOf = (parent: number | undefined) => service.layers.filter((layer) => layer.parent === parent)
  const boxesIn = ({ id }: LayerEntry): Boxes[] => {
    const ownBoxes = layers.get(id)
    if (ownBoxes) return [ownBoxes]
    const childBoxes = childrenOf(id).flatMap(boxesIn)
    if (childBoxes.length) layers.set(id, union(childBoxes))
    return childBoxes
  }
  const allBoxes = childrenOf(undefined).flatMap(boxesIn)
  return { layers, service: allBoxes.length ? union(allBoxes) : world }
}

function union(boxes: Boxes[]): Boxes {
  const joinBoxes = (system: keyof Boxes) =>
    boxes
      .map((box) => box[system])
      .reduce(([west, south, east, north], [w, s, e, n]) => [
        Math.min(west, w),
        Math.min(south, s),
        Math.max(east, e),
        Math.max(north, n),
      ])
  return { 'EPSG:4326': joinBoxes('EPSG:4326'), 'EPSG:3857': joinBoxes('EPSG:3857') }
}
