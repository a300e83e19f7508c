import type { LayerEntry } from '../catalog/types'
import { quote } from '../database/columns'
import type Database from '../database/Database'
import type Area from './Area'
import conditionOf, { type Selection } from './conditionOf'
import slicesOf, { whole } from './slicesOf'
import Values from './Values'

/** Finds the records of a selection one slice after the other, where it would take long to find them at once. */
export default async function narrow(
  database: Database,
  layer: LayerEntry,
  selection: Selection,
): Promise<Selection> {
  const objectIds: number[] = []
  for await (const slice of slicesOf(database, layer.table!, comparisonsOf(selection))) {
    if (slice === whole) return selection
    const values = new Values()
    const condition = conditionOf(layer, selection, values)
    const [first, last] = slice.map((id) => values.add(id, 'int'))
    const [{ ids }] = await database.query<{ ids: string | null }>(
      `SELECT string_agg("OBJECTID"::text, ',') AS ids FROM ${quote(layer.table!)}
        WHERE "OBJECTID" BETWEEN ${first} AND ${last} AND ${condition}`,
      values.list,
    )
    for (const id of ids?.split(',') ?? []) objectIds.push(Number(id))
  }
  return { objectIds }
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
