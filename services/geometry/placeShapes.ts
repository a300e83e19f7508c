import type Database from '../database/Database'
import { takesTooLong } from '../ServiceFault'
import { rowsOf } from './Operation'

/** GeoJSON in a system of the database's. */
export interface GivenShape {
  text: string
  srid: number
}

/** Signs of an outline whose sides can't cross so often that it matters. */
const short = 1000
/** Corners of an outline, more than a request can bring: each time that sides cross adds to them. */
const mostCorners = 600_000
/** To move points takes little for each, and no more the more there are. */
const evenness = 1 / 50

/**
 * Gives shapes of one system as tables keep them, in web Mercator; an expression may mend each shape `g`. That may take
 * long, and nobody can read while a record is written: so it happens before, where it is no matter.
 */
export default async function placeShapes(
  database: Database,
  shapes: GivenShape[],
  mended?: string,
): Promise<(string | null)[]> {
  if (!mended) return place(database, shapes, 'g')
  // Most are sound, and that is seen in a moment.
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
