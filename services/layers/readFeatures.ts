import type Database from '../database/Database'
import type Values from './Values'

/**
 * Reads the features that an expression writes of each record, as the JSON text of a list, and whether there are more
 * than the limit. One row with everything in it is read many times as fast as one for each record.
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
