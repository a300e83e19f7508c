import { findFieldByName } from '../../rules/where/readClause'
import type { LayerEntry } from '../catalog/types'
import { quote } from '../database/columns'
import type Database from '../database/Database'
import type { Field, FieldTypeName } from '../database/Table'
import { checkResponseSize } from '../requests/writeJson'
import ServiceFault from '../ServiceFault'
import conditionOf, { type Selection } from './conditionOf'
import { describeField } from './describe'
import fieldText, { doubleText } from './fieldText'
import { findField, isTrue, type Parameters, readCount, readFields, readJson } from './parameters'
import readFeatures from './readFeatures'
import { readOrders, withCollation, withDirection } from './readOrder'
import Values from './Values'

/** The maximum number of values in all groups together. */
const maxValues = 500_000

/**
 * The maximum length of a name that a caller gives to a statistic. It has room for the name of a field and an addition,
 * and is repeated in each group.
 */
const maxNameLength = 128

interface Definition {
  statisticType: string
  onStatisticField: string
  outStatisticFieldName?: string
}

const functions: Record<string, string> = {
  count: 'count',
  sum: 'sum',
  min: 'min',
  max: 'max',
  avg: 'avg',
  stddev: 'stddev_samp',
  var: 'var_samp',
}

/** A column of the response. Its name comes from the caller, and never becomes part of the SQL text. */
interface Column {
  field: Field
  expression: string
}

export async function queryStatistics(
  database: Database,
  layer: LayerEntry,
  selection: Selection,
  parameters: Parameters,
) {
  const definitions = readJson<Definition[]>(parameters.outStatistics!, 'outStatistics')
  if (!Array.isArray(definitions) || !definitions.length) {
    throw new ServiceFault(400, 'The parameter "outStatistics" must be a list of statistics.')
  }
  if (parameters.having?.trim()) throw new ServiceFault(400, 'Groups can\'t be filtered with "having".')
  const groupColumns = readFields(
    layer,
    parameters.groupByFieldsForStatistics,
    'groupByFieldsForStatistics',
  ).map((field): Column => ({ field, expression: withCollation(field, fieldText(field)) }))
  const columns = [...groupColumns, ...definitions.map((definition) => columnOf(layer, definition))]
  const maxGroups = Math.floor(maxValues / columns.length)
  const values = new Values()
  const condition = conditionOf(layer, selection, values)
  const records = `SELECT ${columns.map(({ expression }, index) => `${expression} AS c${index}`).join(', ')}
    FROM ${quote(layer.table!)} WHERE ${condition}
    ${groupColumns.length ? `GROUP BY ${groupColumns.map(({ field }) => quote(field.name)).join(', ')}` : ''}
    ${orderClause(columns, parameters.orderByFields, groupColumns.length, layer)}${limitClause(parameters, maxGroups + 1)}`
  const { features, more } = await readFeatures(
    database,
    featureOf(columns, values),
    records,
    maxGroups,
    values,
  )
  if (more) throw new ServiceFault(413, 'There are too many groups for so many statistics.')
  return createResponse(columns, features)
}

export async function queryDistinct(
  database: Database,
  layer: LayerEntry,
  selection: Selection,
  parameters: Parameters,
  maxRecords: number,
) {
  const fields = readFields(layer, parameters.outFields)
  if (!fields.length) throw new ServiceFault(400, 'Distinct values require "outFields".')
  const columns = fields.map(
    (field): Column => ({ field, expression: withCollation(field, fieldText(field)) }),
  )
  const values = new Values()
  const condition = conditionOf(layer, selection, values)
  const distinct = `SELECT DISTINCT ${columns.map(({ expression }, index) => `${expression} AS c${index}`).join(', ')}
    FROM ${quote(layer.table!)} WHERE ${condition}`
  if (isTrue(parameters.returnCountOnly)) {
    const [row] = await database.query(
      `SELECT count(*)::int AS count FROM (${distinct}) AS found`,
      values.list,
    )
    return { count: row.count }
  }
  const limit = Math.min(
    readCount(parameters.resultRecordCount, 'resultRecordCount') || maxRecords,
    maxRecords,
  )
  const records = `${distinct} ${orderClause(columns, parameters.orderByFields, columns.length, layer)}
    LIMIT ${limit + 1} OFFSET ${readCount(parameters.resultOffset, 'resultOffset') ?? 0}`
  const { features, more } = await readFeatures(database, featureOf(columns, values), records, limit, values)
  return createResponse(columns, features, more)
}

function columnOf({ fields = [] }: LayerEntry, definition: Definition): Column {
  const type = String(definition?.statisticType).toLowerCase()
  if (!Object.hasOwn(functions, type)) {
    throw new ServiceFault(400, `There is no statistic "${type}".`)
  }
  const field = findField(fields, String(definition.onStatisticField), 'outStatistics')
  const name = String(definition.outStatisticFieldName || `${type}_${field.name}`)
  if (name.length > maxNameLength) throw new ServiceFault(413, 'A name in "outStatistics" is too long.')
  const isDate = field.type === 'corvaneFieldTypeDate'
  const isText = field.type === 'corvaneFieldTypeString' || field.type === 'corvaneFieldTypeGlobalID'
  const keepsType = type === 'min' || type === 'max'
  if (isText && !keepsType && type !== 'count') {
    throw new ServiceFault(
      400,
      `"${type}" can't be calculated because the field "${field.name}" is not numeric.`,
    )
  }
  const isSingle = field.type === 'corvaneFieldTypeSingle'
  const call = `${functions[type]}(${isSingle && !keepsType ? doubleText(field) : fieldText(field)})`
  const outType: FieldTypeName = keepsType
    ? field.type
    : type === 'count'
      ? 'corvaneFieldTypeInteger'
      : 'corvaneFieldTypeDouble'
  return {
    field: { name, alias: name, type: outType, ...(keepsType && { length: field.length }) },
    expression: keepsType && !isDate ? call : `${call}::float8`,
  }
}

function orderClause(
  columns: Column[],
  text: string | undefined,
  defaultCount: number,
  { fields: layerFields = [] }: LayerEntry,
): string {
  const fields = columns.map(({ field }) => field)
  const orders = readOrders(layerFields, text, fields).map(({ name, descending }) => {
    const field = findFieldByName(fields, name)
    if (!field)
      throw new ServiceFault(
        400,
        `The results can't be sorted by "${name}" because they don't have this field.`,
      )
    return withDirection(String(fields.indexOf(field) + 1), descending)
  })
  // Also sort what is equal in this order. Otherwise, it could be on several pages or on none.
  for (let index = 1; index <= defaultCount; index++) orders.push(withDirection(String(index), false))
  return orders.length ? `ORDER BY ${orders.join(', ')}` : ''
}

function limitClause(parameters: Parameters, maxRecords: number): string {
  const count = Math.min(
    readCount(parameters.resultRecordCount, 'resultRecordCount') || maxRecords,
    maxRecords,
  )
  const offset = readCount(parameters.resultOffset, 'resultOffset')
  return ` LIMIT ${count}${offset ? ` OFFSET ${offset}` : ''}`
}

/** SQL that writes a row as the JSON text of a feature. */
function featureOf(columns: Column[], values: Values): string {
  const members = columns.map(({ field }, index) => {
    const name = values.add(`${index ? ',' : ''}${JSON.stringify(field.name)}:`, 'text')
    return `${name} || coalesce(to_json(c${index})::text, 'null')`
  })
  return `'{"attributes":{' || ${members.join(' || ')} || '}}'`
}

function createResponse(columns: Column[], features: string, more = false): string {
  checkResponseSize(features.length)
  const header = {
    displayFieldName: '',
    fields: columns.map(({ field }) => describeField(field)),
    ...(more && { exceededTransferLimit: true }),
  }
  return `${JSON.stringify(header).slice(0, -1)},"features":[${features}]}`
}
