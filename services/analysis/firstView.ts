import type { ServiceEntry } from '../catalog/types'
import { quote } from '../database/columns'
import type Database from '../database/Database'
import extentsOf from '../layers/extentsOf'

const worldWidth = 40_075_016.68

/** Land on both sides of the date line is shown as one; measured as it is, it would take the whole world. */
export default async function firstView(
  database: Database,
  service: ServiceEntry,
): Promise<ServiceEntry['initialExtent']> {
  const { xmin, ymin, xmax, ymax } = await extentsOf(database).service(service)
  const parts = service.layers
    .filter(({ geometryType }) => geometryType)
    .map(({ table }) => `SELECT (ST_Dump(shape)).geom AS part FROM ${quote(table!)}`)
  if (!parts.length || xmax - xmin < worldWidth / 2) return
  const [{ west, east }] = await database.query<Record<'west' | 'east', number | null>>(
    `SELECT min(ST_XMin(part) + moved) AS west, max(ST_XMax(part) + moved) AS east
    FROM (${parts.join(' UNION ALL ')}) AS parts,
      LATERAL (SELECT CASE WHEN ST_XMax(part) <= 0 THEN ${worldWidth} ELSE 0 END AS moved) AS places`,
  )
  if (west === null || east === null || east - west >= xmax - xmin) return
  const beyond = west + east > worldWidth ? worldWidth : 0
  return [west - beyond, ymin, east - beyond, ymax]
}
