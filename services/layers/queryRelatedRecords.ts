import type { LayerEntry, ServiceEntry } from '../catalog/types'
import { quote } from '../database/columns'
import type Database from '../database/Database'
import ServiceFault from '../ServiceFault'
import conditionOf from './conditionOf'
import { describeField } from './describe'
import featureText from './featureText'
import maxRecordsOf from './maxRecordsOf'
import { type Parameters, readCount, readFields, readIds, readOutputReference } from './parameters'
import { readOrder } from './readOrder'
import Values from './Values'

/** The records of another layer that are related to some records of this one, with a group for each of these. */
export default async function queryRelatedRecords(
  database: Database,
  service: ServiceEntry,
  layer: LayerEntry,
  parameters: Parameters,
): Promise<string | object> {
  const { relationship, related } = findRelationship(service, layer, parameters.relationshipId)
  const reference = await readOutputReference(database, parameters.outSR, service.wkid)
  const maxRecords = maxRecordsOf(service)
  const limit = Math.min(
    readCount(parameters.resultRecordCount, 'resultRecordCount') || maxRecords,
    maxRecords,
  )
  const fields = readFields(related, parameters.outFields || '*')
  const values = new Values()
  const ids = values.add(readIds(parameters.objectIds), 'int[]')
  const condition = conditionOf(
    related,
    { where: [parameters.definitionExpression || parameters.where] },
    values,
  )
  const feature = featureText(related, fields, reference, parameters)
  const rows = await database.query<{ id: number; count: number; features: string; total: number }>(
    // The blanks keep these names apart from those of users' columns and tables.
    `SELECT " origin" AS id, count(*)::int AS count, string_agg(" feature", ',') AS features, max(" total")::int AS total
    FROM (
      SELECT " origin", ${feature} AS " feature", count(*) OVER () AS " total"
      FROM (SELECT "OBJECTID" AS " origin", ${quote(relationship.keyField)} AS " key" FROM ${quote(layer.table!)}
        WHERE "OBJECTID" = ANY(${ids})) AS " origins"
      JOIN ${quote(related.table!)} ON ${quote(related.table!)}.${quote(relationship.relatedKeyField)} = " key"
      WHERE ${condition} ORDER BY " origin", ${readOrder(related, parameters.orderByFields)}
      LIMIT ${limit} OFFSET ${readCount(parameters.resultOffset, 'resultOffset') ?? 0}
    ) AS found GROUP BY " origin" ORDER BY " origin"`,
    values.list,
  )
  if (parameters.returnCountOnly?.toLowerCase() === 'true') {
    return { relatedRecordGroups: rows.map(({ id, count }) => ({ objectId: id, count })) }
  }
  const header = {
    ...(related.geometryType && { geometryType: related.geometryType, spatialReference: reference.json }),
    fields: fields.map(describeField),
    ...(rows.length > 0 && rows[0].total > limit && { exceededTransferLimit: true }),
  }
  const groups = rows.map(({ id, features }) => `{"objectId":${id},"relatedRecords":[${features}]}`)
  return `${JSON.stringify(header).slice(0, -1)},"relatedRecordGroups":[${groups.join(',')}]}`
}

function findRelationship(service: ServiceEntry, layer: LayerEntry, id: string | undefined) {
  const relationship = layer.relationships?.find((candidate) => String(candidate.id) === id?.trim())
  const related = service.layers.find((candidate) => candidate.id === relationship?.relatedTableId)
  if (!relationship || !related?.table) {
    throw new ServiceFault(400, `The layer has no relationship "${id ?? ''}".`)
  }
  return { relationship, related }
}
