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
  const { srid } = await extents.reference(service)
  const layers = new Map<number, Boxes>()
  await Promise.all(
    service.layers.map(async (layer) => {
      const extent = await extents.layer(service, layer)
      if (!extent) return
      const box: Box = [extent.xmin, extent.ymin, extent.xmax, extent.ymax]
      const [degrees, metres] = await Promise.all(
        [4326, 3857].map((to) => projectBox(database, box, srid, to)),
      )
      if (degrees && metres) layers.set(layer.id, { 'EPSG:4326': degrees, 'EPSG:3857': metres })
    }),
  )
  const childrenOf = (parent: number | undefined) => service.layers.filter((layer) => layer.parent === parent)
  const around = ({ id }: LayerEntry): Boxes[] => {
    const own = layers.get(id)
    if (own) return [own]
    const inner = childrenOf(id).flatMap(around)
    if (inner.length) layers.set(id, union(inner))
    return inner
  }
  const all = childrenOf(undefined).flatMap(around)
  return { layers, whole: all.length ? union(all) : world }
}

function union(boxes: Boxes[]): Boxes {
  const around = (system: keyof Boxes) =>
    boxes
      .map((box) => box[system])
      .reduce(([west, south, east, north], [w, s, e, n]) => [
        Math.min(west, w),
        Math.min(south, s),
        Math.max(east, e),
        Math.max(north, n),
      ])
  return { 'EPSG:4326': around('EPSG:4326'), 'EPSG:3857': around('EPSG:3857') }
}
