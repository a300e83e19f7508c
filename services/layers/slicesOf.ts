import { quote } from '../database/columns'
import type Database from '../database/Database'
import { takesTooLong } from '../ServiceFault'

type Slice = [first: number, last: number]

/** With fewer comparisons for each record, all are looked at together. */
const few = 50
/** Comparisons that take some hundredths of a second. */
const many = 2_000_000
/** Milliseconds for all slices. */
const patience = 60_000

export const whole: Slice = [-(2 ** 31), 2 ** 31 - 1]

/**
 * The records of a table by their ids, so many at a time that whoever asks for little gets an answer in between: each
 * record is held against so many parts of what a request brings.
 */
export default async function* slicesOf(
  database: Database,
  table: string,
  comparisons: number,
): AsyncGenerator<Slice> {
  if (comparisons < few) return yield whole
  const [{ least, most }] = await database.query<{ least: number | null; most: number }>(
    `SELECT min("OBJECTID") AS least, max("OBJECTID") AS most FROM ${quote(table)}`,
  )
  const step = Math.ceil(many / comparisons)
  if (least === null || most - least < step) return yield whole
  const end = performance.now() + patience
  for (let from = least; from <= most; from += step) {
    if (performance.now() > end) throw takesTooLong()
    yield [from, from + step - 1]
  }
}
