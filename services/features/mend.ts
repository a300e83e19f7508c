import type Database from '../database/Database'
import { isTooLong } from '../database/Database'
import { asParameter, read, rowsOf } from '../geometry/Operation'
import ServiceFault, { takesTooLong } from '../ServiceFault'
import type { FeatureJson } from './writeRecord'

/** Signs of an outline whose sides can't cross so often that it matters. */
const short = 1000
/** Signs of one that can be kept; each time that sides cross adds to it. */
const longest = 10_000_000

/**
 * Outlines whose sides cross may take long to mend, and nobody can read while a record is written: so that happens
 * before, where it is no matter. What can't be mended fails with its own record.
 */
export default async function mend(database: Database, features: FeatureJson[]): Promise<void> {
  const outlines = features
    .map(({ geometry }) => geometry)
    .filter((geometry) => geometry && 'rings' in geometry && JSON.stringify(geometry.rings).length > short)
  if (!outlines.length) return
  const rows = await database
    .compute<{ mended: string | null }>(
      `SELECT CASE WHEN NOT ST_IsValid(g) THEN ST_AsGeoJSON(ST_CollectionExtract(ST_MakeValid(g), 3), 15, 0) END AS mended
        FROM ${rowsOf(1)} AS list ORDER BY place`,
      [asParameter(outlines.map((geometry) => geometry!))],
    )
    .catch((error) => {
      if (isTooLong(error) || error instanceof ServiceFault) throw takesTooLong()
      return []
    })
  for (const [index, { mended }] of rows.entries()) {
    if (mended && mended.length > longest) throw takesTooLong()
    if (mended) Object.assign(outlines[index]!, read(mended, 'corvaneGeometryPolygon'))
  }
}
