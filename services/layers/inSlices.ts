import { quote } from '../database/columns'
import type Database from '../database/Database'
import { isTooLong } from '../database/Database'
import { takesTooLong } from '../ServiceFault'
import timeOf from '../turns/timeOf'
import type Values from './Values'

/** With fewer comparisons for each record, all are looked at together. */
export const fewComparisons = 50
/** To write a record as text takes as long as so many. */
export const writeCost = 200
/** Comparisons that take some hundredths of a second. */
const many = 2_000_000
/** Milliseconds for all slices. */
const patience = 60_000
/** Milliseconds for a slice; after a shorter one the next is larger. */
const short = 50

/**
 * Asks about the records of a table by their ids, so many at a time that whoever asks for little gets an answer in
 * between. Each record is held against so many parts of what a request brings, as far as its length tells: a slice that
 * takes too long all the same is cut.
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

/** The condition that an id lies in a slice, whose ends follow a statement's other values. */
export function idsAfter({ list }: Values): string {
  return `"OBJECTID" BETWEEN $${list.length + 1}::int AND $${list.length + 2}::int`
}
