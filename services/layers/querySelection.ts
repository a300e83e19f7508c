import type { LayerEntry } from '../catalog/types'
import { quote } from '../database/columns'
import type Database from '../database/Database'
import { isTimeout } from '../database/Database'
import conditionOf, { type Selection } from './conditionOf'
import inSlices, { minComparisonsForSlices, sliceCondition, writeCost } from './inSlices'
import NearbySearch from './NearbySearch'
import Values from './Values'

/**
 * Queries the records of a selection. If it takes long to find them, their IDs are found first, slice by slice, so that
 * others get their responses in between.
 */
export default async function querySelection<T>(
  database: Database,
  layer: LayerEntry,
  selection: Selection,
  runQuery: (selection: Selection) => Promise<T>,
): Promise<T> {
  const { area } = selection
  if (area?.around && layer.geometryType) {
    const intersecting = { ...selection, area: { shape: area.around.inside }, spatialRel: undefined }
    const insideIds = await querySelection(database, layer, intersecting, (selected) =>
      createIdFinder(database, layer, selected)(),
    )
    const nearbyIds = await NearbySearch.of(database).find(layer, selection)
    return runQuery({ objectIds: [...new Set([...insideIds, ...nearbyIds])] })
  }
  const comparisons = comparisonsOf(selection)
  if (comparisons < minComparisonsForSlices) {
    try {
      return await runQuery(selection)
    } catch (error) {
      if (!isTimeout(error) || !comparisons) throw error
    }
  }
  const { spatialRel } = selection
  // The database speeds up comparisons with an area only for these relations.
  const isIndexed = !layer.geometryType || !spatialRel || /(Intersects|Contains)$/.test(spatialRel)
  const objectIds =
    isIndexed || comparisonsOf({ area, spatialRel }) < minComparisonsForSlices
      ? await inSlices(database, layer.table!, comparisons, createIdFinder(database, layer, selection))
      : await inSlices(database, layer.table!, writeCost, createComparer(database, layer, selection))
  return runQuery({ objectIds })
}

/**
 * Like `createIdFinder`, but for slow relations: finds records around the area, and compares them outside the main
 * database. That may take long, and use memory that isn't released afterwards.
 */
function createComparer(database: Database, layer: LayerEntry, selection: Selection) {
  const { spatialRel, relationParam, area, ...conditions } = selection
  const values = new Values()
  const candidates = { ...conditions, area, spatialRel: 'corvaneSpatialRelEnvelopeIntersects' }
  const text = `SELECT json_agg(json_build_array("OBJECTID", shape::text))::text AS records FROM ${quote(layer.table!)}
    WHERE ${conditionOf(layer, candidates, values)} AND ${sliceCondition(values)}`
  const relationValues = new Values()
  const relation = conditionOf(layer, { spatialRel, relationParam, area }, relationValues)
  const compared = `SELECT id FROM (SELECT (record->>0)::int AS id, (record->>1)::geometry AS shape
    FROM jsonb_array_elements($${relationValues.list.length + 1}::text::jsonb) AS list(record) OFFSET 0) AS records WHERE ${relation}`
  return async (...range: [first: number, last: number]): Promise<number[]> => {
    const [{ records }] = await database.query<{ records: string | null }>(text, [...values.list, ...range])
    if (!records) return []
    const found = await database.compute<{ id: number }>(compared, [...relationValues.list, records])
    return found.map(({ id }) => id)
  }
}

/**
 * Returns a function that finds the IDs of a selection's records, either all of them or those in a range. It can be
 * called for each slice without reading long clauses again.
 */
function createIdFinder(database: Database, layer: LayerEntry, selection: Selection) {
  const values = new Values()
  const allIds = `SELECT string_agg("OBJECTID"::text, ',') AS ids FROM ${quote(layer.table!)}
    WHERE ${conditionOf(layer, selection, values)}`
  const idsInRange = `${allIds} AND ${sliceCondition(values)}`
  return async (...range: [first: number, last: number] | []): Promise<number[]> => {
    const [{ ids }] = await database.query<{ ids: string | null }>(range.length ? idsInRange : allIds, [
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
