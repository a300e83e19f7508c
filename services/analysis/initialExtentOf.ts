import type { ServiceEntry } from '../catalog/types'
import type Database from '../database/Database'
import extentsOf from '../layers/extentsOf'
import { halfWorld } from './places'
import spanOf from './spanOf'

/**
 * The initial extent of a service that crosses the date line, with both sides next to each other. Its measured extent
 * would span the whole world.
 */
export default async function initialExtentOf(
  database: Database,
  service: ServiceEntry,
): Promise<ServiceEntry['initialExtent']> {
  const extent = await extentsOf(database).getServiceExtent(service)
  const tables = service.layers.flatMap(({ geometryType, table }) => (geometryType ? table! : []))
  const { xmin, xmax } = await spanOf(database, tables, extent)
  if (xmax <= extent.xmax) return
  const shift = xmin + xmax > 2 * halfWorld ? 2 * halfWorld : 0
  return [xmin - shift, extent.ymin, xmax - shift, extent.ymax]
}
