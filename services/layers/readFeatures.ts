import type Database from '../database/Database'
import type Values from './Values'

/**
 * Reads records as the JSON text of a list of features, and whether there are more than `limit`. `feature` is the SQL
 * that writes each one. Reading a single row with everything is many times faster than one row for each record.
 */
export default async function readFeatures(
  database: Database,
  feature: string,
  records: string,
  limit: number,
  values: Values,
): Promise<{ features: string; more: boolean }> {
  const [row] = await database.query<{ features: string; more: boolean }>(
    `SELECT coalesce(string_agg(feature, ',') FILTER (WHERE number <= ${limit}), '') AS features,
      count(*) > ${limit} AS more
    FROM (SELECT row_number() OVER () AS number, ${feature} AS feature FROM (${records}) AS records) AS written`,
    values.list,
  )
  return row
}
