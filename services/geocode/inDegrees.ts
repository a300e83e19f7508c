import type Database from '../database/Database'
import { toWebMercator } from '../database/wkb'
import type { Reference } from '../geometry/references'
import { projectBox } from '../maps/readMap'
import type { Box } from './Place'

const radius = 6378137

/** A box of another reference system in degrees; nothing where it doesn't lie on the earth. */
export async function toDegrees(
  database: Database,
  reference: Reference,
  box: Box,
): Promise<Box | undefined> {
  if (reference.srid === 4326) return box
  if (!reference.webMercator) return projectBox(database, box, reference.srid, 4326)
  const longitude = (x: number) => ((x / radius) * 180) / Math.PI
  const latitude = (y: number) => ((2 * Math.atan(Math.exp(y / radius)) - Math.PI / 2) * 180) / Math.PI
  return [longitude(box[0]), latitude(box[1]), longitude(box[2]), latitude(box[3])]
}

/** A box in degrees in another reference system; nothing where that doesn't reach. */
export async function fromDegrees(
  database: Database,
  reference: Reference,
  box: Box,
): Promise<Box | undefined> {
  if (reference.srid === 4326) return box
  if (!reference.webMercator) return projectBox(database, box, 4326, reference.srid)
  return [...toWebMercator(box.slice(0, 2)), ...toWebMercator(box.slice(2))] as Box
}
