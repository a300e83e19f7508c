import { quote } from '../database/columns'
import type Database from '../database/Database'
import { isTooLong } from '../database/Database'
import { takesTooLong } from '../ServiceFault'
import timeOf from '../turns/timeOf'
import type Values from './Values'

/** With fewer comparisons than this for each record, the first slice contains all records. */
export const fewComparisons = 50
/** Writing a record as text takes as long as this many comparisons. */
export const writeCost = 200
/** This many comparisons take some hundredths of a second. */
const many = 2_000_000
/** The limit for all slices together, in milliseconds. */
const patience = 60_000
/** In milliseconds. If a slice takes less, the next one is larger. */
const short = 50

/**
 * Queries the records of a table in slices of IDs, so that others with small requests get their responses in between.
 * `comparisons` is the estimated work for each record, based on the length of the request. A slice that still takes too
 * long is divided.
 */
export default async function inSlices<T>(
  database: Database,
  table: string,
  comparisons: number,
  ask: (first: number, last: number) => Promise<T[]>,
): Promise<T[]> {
  const [{ least, most }] = await database.query<{ least: number | null; most: number }>(
    `SELECT min("OBJECTID") AS least, max("OBJECTID") AS most FROM ${quote(table)}`,
  )
  const found: T[] = []
  if (least === null) return found
  let size = Math.ceil(comparisons < fewComparisons ? most - least + 1 : many / comparisons)
  let taken = 0
  for (let from = least; from <= most; ) {
    if (taken > patience) throw takesTooLong()
    const last = Math.min(most, from + size - 1)
    const time = await timeOf(async () => {
      try {
        for (const one of await ask(from, last)) found.push(one)
        from = last + 1
      } catch (error) {
        if (!isTooLong(error) || last === from) throw error
        size = Math.ceil((last - from + 1) / 8)
      }
    })
    taken += time
    if (from > last && time < short) size *= 2
  }
  return found
}

/** The condition that an ID is in a slice. The slice's first and last ID follow the other values of the statement. */
export function idsAfter({ list }: Values): string {
  return `"OBJECTID" BETWEEN $${list.length + 1}::int AND $${list.length + 2}::int`
}
