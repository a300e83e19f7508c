import type { LayerEntry, ServiceEntry } from '../catalog/types'
import { quote } from '../database/columns'
import type Database from '../database/Database'
import type { Row } from '../database/Database'
import conditionOf from '../layers/conditionOf'
import { describeField } from '../layers/describe'
import { attributesText } from '../layers/fieldText'
import Values from '../layers/Values'
import { missingValue, readCountableName, reportField, reportLayers } from './fields'
import type { Filters } from './readFilters'

/** Counts the reports that match a filter by the values of a field. */
export async function countReports(
  database: Database,
  service: ServiceEntry,
  name: string,
  filters: Filters,
) {
  const fieldName = readCountableName(name)
  const column = quote(reportField(service, fieldName).name)
  const rows = await queryReports<{ value: string | number | null; count: number }>(
    database,
    service,
    filters,
    () => `${column} AS value`,
    (reports) =>
      `SELECT value, count(*)::int AS count FROM (${reports}) AS reports GROUP BY value ORDER BY value`,
  )
  const dashboardResults = rows.map(({ value, count }) => ({ fieldValue: value ?? missingValue, count }))
  return { fieldName, dashboardResults, filters: filters.applied }
}

/** A where clause for the reports that match a filter, which works in all report layers. */
export async function clauseOf(database: Database, service: ServiceEntry, filters: Filters): Promise<string> {
  if (!filters.areas.length) return filters.clause
  // A clause can't contain areas, so it lists the reports that are there now.
  const rows = await queryReports<{ id: number }>(database, service, filters, () => 'recordid AS id')
  return rows.length ? `recordid IN (${rows.map(({ id }) => id).join(',')})` : '1 = 0'
}

const maxReports = 2000

export async function listReports(database: Database, service: ServiceEntry, filters: Filters) {
  const [{ fields = [] }] = reportLayers(service)
  const rows = await queryReports<{ attributes: string }>(
    database,
    service,
    filters,
    () => `recordid, ${attributesText(fields)} AS attributes`,
    (reports) => `SELECT attributes FROM (${reports}) AS reports ORDER BY recordid LIMIT ${maxReports + 1}`,
  )
  return {
    fieldAliases: Object.fromEntries(fields.map(({ name, alias }) => [name, alias])),
    fields: fields.map(describeField),
    features: rows.slice(0, maxReports).map(({ attributes }) => ({ attributes: JSON.parse(attributes) })),
    exceededTransferLimit: rows.length > maxReports,
  }
}

/** Reads the matching reports of all layers in one statement. `finish` can process the combined rows. */
export function queryReports<T extends Row>(
  database: Database,
  service: ServiceEntry,
  { clause, areas }: Filters,
  columnsOf: (layer: LayerEntry) => string,
  finish = (reports: string) => reports,
): Promise<T[]> {
  const values = new Values()
  const layers = reportLayers(service)
  // The condition can be long, and is the same for all layers.
  const condition = conditionOf(layers[0], { where: [clause] }, values)
  const parts = layers.map((layer) => {
    const areaConditions = areas.map((area) => conditionOf(layer, { area }, values))
    const areaCondition = areaConditions.length ? ` AND (${areaConditions.join(' OR ')})` : ''
    return `SELECT ${columnsOf(layer)} FROM ${quote(layer.table!)} WHERE ${condition}${areaCondition}`
  })
  return database.query<T>(finish(parts.join(' UNION ALL ')), values.list)
}
