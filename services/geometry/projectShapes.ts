import type Database from '../database/Database'
import { timeoutFault } from '../ServiceFault'
import { rowsOf } from './Operation'

/** GeoJSON, and the database's ID of its reference system. */
export interface SourceShape {
  text: string
  srid: number
}

/** In an outline with up to this many characters, sides can't cross often enough to take long. */
const maxQuickLength = 1000
/** More corners than a request can contain, because repairing an outline adds some wherever its sides cross. */
const maxCorners = 600_000
/** The relative effort of moving points: small for each point, and no higher if there are many. */
const pointEffort = 1 / 50

/**
 * Converts shapes to Web Mercator, which tables use. The SQL expression `repairSql` can repair each shape `g`. Repairs
 * can take a long time, and no one can read while a record is written, so they run before the write.
 */
export default async function projectShapes(
  database: Database,
  shapes: SourceShape[],
  repairSql?: string,
): Promise<(string | null)[]> {
  if (!repairSql) return project(database, shapes, 'g')
  // Most shapes are valid, and checking that is fast.
  const projected = await project(database, shapes, `CASE WHEN ST_IsValid(g) THEN ${repairSql} END`)
  const invalidIndexes = [...shapes.keys()].filter((index) => projected[index] === null)
  if (!invalidIndexes.length) return projected
  const invalidShapes = invalidIndexes.map((index) => shapes[index])
  const repaired = await project(database, invalidShapes, repairSql, ({ length }) =>
    length > maxQuickLength ? 1 : pointEffort,
  )
  for (const [position, index] of invalidIndexes.entries()) projected[index] = repaired[position]
  return projected
}

async function project(
  database: Database,
  shapes: SourceShape[],
  shapeSql: string,
  effortOf: (text: string) => number = () => pointEffort,
): Promise<(string | null)[]> {
  const texts = shapes.map(({ text }) => text)
  const effort = texts.reduce((sum, text) => sum + text.length * effortOf(text), 0)
  const projected = `SELECT index, ST_Transform(ST_SetSRID(g, $2::int), 3857) AS g FROM ${rowsOf(1)} AS list OFFSET 0`
  const rows = await database.compute<{ shape: string | null; isLarge: boolean }>(
    `SELECT CASE WHEN NOT large THEN g::text END AS shape, large AS "isLarge"
      FROM (SELECT *, coalesce(ST_NPoints(g) > ${maxCorners}, false) AS large
        FROM (SELECT index, ${shapeSql} AS g FROM (${projected}) AS projected OFFSET 0) AS repaired) AS measured
      ORDER BY index`,
    [`[${texts.join()}]`, shapes[0].srid],
    effort,
  )
  if (rows.some(({ isLarge }) => isLarge)) throw timeoutFault()
  return rows.map(({ shape }) => shape)
}
