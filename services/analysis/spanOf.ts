import { quote } from '../database/columns'
import type Database from '../database/Database'
import { halfWorld } from './places'

export interface Span {
  xmin: number
  xmax: number
}

/**
 * Corrects the measured x range of shapes on both sides of the date line. Instead of spanning the whole world, the
 * range continues east beyond the date line.
 */
export default async function spanOf(
  database: Database,
  tables: string[],
  { xmin, xmax }: Span,
): Promise<Span> {
  if (!tables.length || xmax - xmin < halfWorld) return { xmin, xmax }
  const parts = tables.map((table) => `SELECT (ST_Dump(shape)).geom AS part FROM ${quote(table)}`)
  const [{ west, east }] = await database.query<Record<'west' | 'east', number | null>>(
    `SELECT min(ST_XMin(part) + shift) AS west, max(ST_XMax(part) + shift) AS east
    FROM (${parts.join(' UNION ALL ')}) AS parts,
      LATERAL (SELECT CASE WHEN ST_XMax(part) <= 0 THEN ${2 * halfWorld} ELSE 0 END AS shift) AS shifts`,
  )
  if (west === null || east === null || east - west >= xmax - xmin) return { xmin, xmax }
  return { xmin: west, xmax: east }
}
