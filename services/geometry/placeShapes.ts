import type Database from '../database/Database'
import { takesTooLong } from '../ServiceFault'
import { rowsOf } from './Operation'

/** GeoJSON, and the database's ID of its reference system. */
export interface GivenShape {
  text: string
  srid: number
}

/** In an outline with up to this many characters, sides can't cross often enough to take long. */
const short = 1000
/** More corners than a request can contain, because repairing an outline adds some wherever its sides cross. */
const mostCorners = 600_000
/** The relative effort of moving points: small for each point, and no higher if there are many. */
const evenness = 1 / 50

/**
 * Converts shapes to Web Mercator, which tables use. The SQL expression `mended` can repair each shape `g`. That may
 * take long, and nobody can read while a record is written, so it is done before.
 */
export default async function placeShapes(
  database: Database,
  shapes: GivenShape[],
  mended?: string,
): Promise<(string | null)[]> {
  if (!mended) return place(database, shapes, 'g')
  // Most shapes are valid, and checking that is fast.
  const placed = await place(database, shapes, `CASE WHEN ST_IsValid(g) THEN ${mended} END`)
  const unsound = [...shapes.keys()].filter((index) => placed[index] === null)
  if (!unsound.length) return placed
  const others = unsound.map((index) => shapes[index])
  const rest = await place(database, others, mended, ({ length }) => (length > short ? 1 : evenness))
  for (const [place, index] of unsound.entries()) placed[index] = rest[place]
  return placed
}

async function place(
  database: Database,
  shapes: GivenShape[],
  stored: string,
  effortOf: (text: string) => number = () => evenness,
): Promise<(string | null)[]> {
  const texts = shapes.map(({ text }) => text)
  const effort = texts.reduce((sum, text) => sum + text.length * effortOf(text), 0)
  const placed = `SELECT place, ST_Transform(ST_SetSRID(g, $2::int), 3857) AS g FROM ${rowsOf(1)} AS list OFFSET 0`
  const rows = await database.compute<{ shape: string | null; isLarge: boolean }>(
    `SELECT CASE WHEN NOT large THEN g::text END AS shape, large AS "isLarge"
      FROM (SELECT *, coalesce(ST_NPoints(g) > ${mostCorners}, false) AS large
        FROM (SELECT place, ${stored} AS g FROM (${placed}) AS placed OFFSET 0) AS stored) AS measured
      ORDER BY place`,
    [`[${texts.join()}]`, shapes[0].srid],
    effort,
  )
  if (rows.some(({ isLarge }) => isLarge)) throw takesTooLong()
  return rows.map(({ shape }) => shape)
}
