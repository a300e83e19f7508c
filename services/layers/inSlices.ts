import { quote } from '../database/columns'
import type Database from '../database/Database'
import { isTimeout } from '../database/Database'
import { timeoutFault } from '../ServiceFault'
import measureTime from '../turns/measureTime'
import type Values from './Values'

/** With fewer comparisons than this for each record, the first slice contains all records. */
export const minComparisonsForSlices = 50
/** Writing a record as text takes as long as this many comparisons. */
export const writeCost = 200
/** This many comparisons take some hundredths of a second. */
const comparisonsPerSlice = 2_000_000
/** The limit for all slices together, in milliseconds. */
const maxTotalTime = 60_000
/** In milliseconds. If a slice takes less, the next one is larger. */
const minSliceTime = 50

/**
 * Queries the records of a table in slices of IDs, so that others with small requests get their responses in between.
 * `comparisons` is the estimated work for each record, based on the length of the request. A slice that still takes too
 * long is divided.
 */
export default async function inSlices<T>(
  database: Database,
  table: string,
  comparisons: number,
  querySlice: (first: number, last: number) => Promise<T[]>,
): Promise<T[]> {
  const [{ min, max }] = await database.query<{ min: number | null; max: number }>(
    `SELECT min("OBJECTID") AS min, max("OBJECTID") AS max FROM ${quote(table)}`,
  )
  const results: T[] = []
  if (min === null) return results
  let size = Math.ceil(
    comparisons < minComparisonsForSlices ? max - min + 1 : comparisonsPerSlice / comparisons,
  )
  let totalTime = 0
  for (let from = min; from <= max; ) {
    if (totalTime > maxTotalTime) throw timeoutFault()
    const last = Math.min(max, from + size - 1)
    const time = await measureTime(async () => {
      try {
        for (const result of await querySlice(from, last)) results.push(result)
        from = last + 1
      } catch (error) {
        if (!isTimeout(error) || last === from) throw error
        size = Math.ceil((last - from + 1) / 8)
      }
    })
    totalTime += time
    if (from > last && time < minSliceTime) size *= 2
  }
  return results
}

/** The condition that an ID is in a slice. The slice's first and last ID follow the other values of the statement. */
export function sliceCondition({ list }: Values): string {
  return `"OBJECTID" BETWEEN $${list.length + 1}::int AND $${list.length + 2}::int`
}
