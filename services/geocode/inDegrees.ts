import type Database from '../database/Database'
import { toWebMercator } from '../database/wkb'
import type { SpatialReference } from '../geometry/references'
import { latitudeOf, longitudeOf } from '../images/Frame'
import { projectBox } from '../maps/readMap'
import type { Box } from './Place'

/** Converts a box to degrees. Returns undefined if it isn't on the earth. */
export async function toDegrees(
  database: Database,
  reference: SpatialReference,
  box: Box,
): Promise<Box | undefined> {
  if (reference.srid === 4326) return box
  if (!reference.webMercator) return projectBox(database, box, reference.srid, 4326)
  return [longitudeOf(box[0]), latitudeOf(box[1]), longitudeOf(box[2]), latitudeOf(box[3])]
}

/** Converts a box from degrees. Returns undefined if the reference system doesn't reach that far. */
export async function fromDegrees(
  database: Database,
  reference: SpatialReference,
  box: Box,
): Promise<Box | undefined> {
  if (reference.srid === 4326) return box
  if (!reference.webMercator) return projectBox(database, box, 4326, reference.srid)
  return [...toWebMercator(box.slice(0, 2)), ...toWebMercator(box.slice(2))] as Box
}
