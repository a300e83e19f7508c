import type { LayerEntry } from '../catalog/types'
import { quote } from '../database/columns'
import type Database from '../database/Database'
import { isTooLong } from '../database/Database'
import type Area from './Area'
import conditionOf, { type Selection } from './conditionOf'
import inSlices, { few } from './inSlices'
import Values from './Values'

/**
 * Asks about the records of a selection. Where it takes long to find them, they are found first, one slice after the
 * other, so that others get their answers in between.
 */
export default async function narrow<T>(
  database: Database,
  layer: LayerEntry,
  selection: Selection,
  ask: (selection: Selection) => Promise<T>,
): Promise<T> {
  const comparisons = comparisonsOf(selection)
  if (comparisons < few) {
    try {
      return await ask(selection)
    } catch (error) {
      if (!isTooLong(error) || !comparisons) throw error
    }
  }
  const objectIds = await inSlices(database, layer.table!, comparisons, async (first, last) => {
    const values = new Values()
    const condition = conditionOf(layer, selection, values)
    const [{ ids }] = await database.query<{ ids: string | null }>(
      `SELECT string_agg("OBJECTID"::text, ',') AS ids FROM ${quote(layer.table!)}
        WHERE "OBJECTID" BETWEEN ${values.add(first, 'int')} AND ${values.add(last, 'int')} AND ${condition}`,
      values.list,
    )
    return ids?.split(',').map(Number) ?? []
  })
  return ask({ objectIds })
}

/** What each record is held against, as far as lengths tell. */
function comparisonsOf({ where = [], area, spatialRel = 'Intersects' }: Selection): number {
  // The database finds a value in a list at once.
  const clauses = where.join(' ').replace(/\bIN\s*\([^()]*\)/gi, '')
  return clauses.length / 20 + (area ? sidesOf(area) * effortOf(area, spatialRel) : 0)
}

/** A side is written in 32 signs. */
function sidesOf({ shape }: Area): number {
  return shape.length / 32
}

/** Of a side, in comparisons. Where records only have to meet the area, its parts are looked up. */
function effortOf({ around }: Area, relation: string): number {
  if (around) return 4
  return relation.endsWith('Intersects') ? 0 : 1 / 20
}
