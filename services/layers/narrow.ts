import type { LayerEntry } from '../catalog/types'
import { quote } from '../database/columns'
import type Database from '../database/Database'
import { isTooLong } from '../database/Database'
import conditionOf, { type Selection } from './conditionOf'
import inSlices, { fewComparisons, idsAfter, writeCost } from './inSlices'
import Surroundings from './Surroundings'
import Values from './Values'

/**
 * Queries the records of a selection. If it takes long to find them, their IDs are found first, slice by slice, so that
 * others get their responses in between.
 */
export default async function narrow<T>(
  database: Database,
  layer: LayerEntry,
  selection: Selection,
  ask: (selection: Selection) => Promise<T>,
): Promise<T> {
  const { area } = selection
  if (area?.around && layer.geometryType) {
    const inside = { ...selection, area: { shape: area.around.inside }, spatialRel: undefined }
    const within = await narrow(database, layer, inside, (found) => finder(database, layer, found)())
    const near = await Surroundings.of(database).find(layer, selection)
    return ask({ objectIds: [...new Set([...within, ...near])] })
  }
  const comparisons = comparisonsOf(selection)
  if (comparisons < fewComparisons) {
    try {
      return await ask(selection)
    } catch (error) {
      if (!isTooLong(error) || !comparisons) throw error
    }
  }
  const { spatialRel } = selection
  // The database speeds up comparisons with an area only for these relations.
  const isEasy = !layer.geometryType || !spatialRel || /(Intersects|Contains)$/.test(spatialRel)
  const objectIds =
    isEasy || comparisonsOf({ area, spatialRel }) < fewComparisons
      ? await inSlices(database, layer.table!, comparisons, finder(database, layer, selection))
      : await inSlices(database, layer.table!, writeCost, comparer(database, layer, selection))
  return ask({ objectIds })
}

/**
 * Like `finder`, but for slow relations: finds records around the area, and compares them outside the main database.
 * That may take long, and use memory that isn't released afterwards.
 */
function comparer(database: Database, layer: LayerEntry, selection: Selection) {
  const { spatialRel, relationParam, area, ...others } = selection
  const values = new Values()
  const around = { ...others, area, spatialRel: 'corvaneSpatialRelEnvelopeIntersects' }
  const text = `SELECT json_agg(json_build_array("OBJECTID", shape::text))::text AS records FROM ${quote(layer.table!)}
    WHERE ${conditionOf(layer, around, values)} AND ${idsAfter(values)}`
  const own = new Values()
  const relation = conditionOf(layer, { spatialRel, relationParam, area }, own)
  const compared = `SELECT id FROM (SELECT (record->>0)::int AS id, (record->>1)::geometry AS shape
    FROM jsonb_array_elements($${own.list.length + 1}::text::jsonb) AS list(record) OFFSET 0) AS records WHERE ${relation}`
  return async (...range: [first: number, last: number]): Promise<number[]> => {
    const [{ records }] = await database.query<{ records: string | null }>(text, [...values.list, ...range])
    if (!records) return []
    const found = await database.compute<{ id: number }>(compared, [...own.list, records])
    return found.map(({ id }) => id)
  }
}

/**
 * Returns a function that finds the IDs of a selection's records, either all of them or those in a range. It can be
 * called for each slice without reading long clauses again.
 */
function finder(database: Database, layer: LayerEntry, selection: Selection) {
  const values = new Values()
  const all = `SELECT string_agg("OBJECTID"::text, ',') AS ids FROM ${quote(layer.table!)}
    WHERE ${conditionOf(layer, selection, values)}`
  const some = `${all} AND ${idsAfter(values)}`
  return async (...range: [first: number, last: number] | []): Promise<number[]> => {
    const [{ ids }] = await database.query<{ ids: string | null }>(range.length ? some : all, [
      ...values.list,
      ...range,
    ])
    return ids?.split(',').map(Number) ?? []
  }
}

/** How many comparisons each record takes, estimated from the length of the selection. */
function comparisonsOf({ where = [], area, spatialRel = 'Intersects' }: Selection): number {
  // `IN` lists don't count: the database finds a value in them at once. Each side of a shape takes 32 characters.
  const clauses = where.join(' ').replace(/\bIN\s*\([^()]*\)/gi, '')
  return clauses.length / 20 + (area ? (area.shape.length / 32) * effortOf(spatialRel) : 0)
}

/**
 * The comparisons for each side of an area. There are none for "intersects", because the database looks up the parts.
 */
function effortOf(relation: string): number {
  return relation.endsWith('Intersects') ? 0 : 1 / 20
}
