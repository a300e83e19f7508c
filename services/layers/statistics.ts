import type { LayerEntry } from '../catalog/types'
import { quote } from '../database/columns'
import type Database from '../database/Database'
import type { Field, FieldTypeName } from '../database/Table'
import { checkAnswer } from '../requests/writeAnswer'
import ServiceFault from '../ServiceFault'
import conditionOf, { type Selection } from './conditionOf'
import { describeField } from './describe'
import fieldText from './fieldText'
import { findField, isTrue, type Parameters, readCount, readFields, readJson } from './parameters'
import readFeatures from './readFeatures'
import { direction, inAlphabet, readOrders } from './readOrder'
import Values from './Values'

/** The maximum number of values in all groups together. */
const mostValues = 500_000

/**
 * The maximum length of a name that a caller gives to a statistic. It has room for the name of a field and an addition,
 * and is repeated in each group.
 */
const longestName = 128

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
  const groups = readFields(layer, parameters.groupByFieldsForStatistics, 'groupByFieldsForStatistics').map(
    (field): Column => ({ field, expression: inAlphabet(field, fieldText(field)) }),
  )
  const columns = [...groups, ...definitions.map((definition) => columnOf(layer, definition))]
  const most = Math.floor(mostValues / columns.length)
  const values = new Values()
  const condition = conditionOf(layer, selection, values)
  const records = `SELECT ${columns.map(({ expression }, index) => `${expression} AS c${index}`).join(', ')}
    FROM ${quote(layer.table!)} WHERE ${condition}
    ${groups.length ? `GROUP BY ${groups.map(({ field }) => quote(field.name)).join(', ')}` : ''}
    ${orderOf(columns, parameters.orderByFields, groups.length)}${pageOf(parameters, most + 1)}`
  const { features, more } = await readFeatures(database, featureOf(columns, values), records, most, values)
  if (more) throw new ServiceFault(413, 'There are too many groups for so many statistics.')
  return answer(columns, features)
}

export async function queryDistinct(
  database: Database,
  layer: LayerEntry,
  selection: Selection,
  parameters: Parameters,
  most: number,
) {
  const fields = readFields(layer, parameters.outFields)
  if (!fields.length) throw new ServiceFault(400, 'Distinct values require "outFields".')
  const columns = fields.map((field): Column => ({ field, expression: inAlphabet(field, fieldText(field)) }))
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
  const limit = Math.min(readCount(parameters.resultRecordCount, 'resultRecordCount') || most, most)
  const records = `${distinct} ${orderOf(columns, parameters.orderByFields, columns.length)}
    LIMIT ${limit + 1} OFFSET ${readCount(parameters.resultOffset, 'resultOffset') ?? 0}`
  const { features, more } = await readFeatures(database, featureOf(columns, values), records, limit, values)
  return answer(columns, features, more)
}

function columnOf({ fields = [] }: LayerEntry, definition: Definition): Column {
  const type = String(definition?.statisticType).toLowerCase()
  if (!Object.hasOwn(functions, type)) {
    throw new ServiceFault(400, `There is no statistic "${type}".`)
  }
  const field = findField(fields, String(definition.onStatisticField), 'outStatistics')
  const name = String(definition.outStatisticFieldName || `${type}_${field.name}`)
  if (name.length > longestName) throw new ServiceFault(413, 'A name in "outStatistics" is too long.')
  const isDate = field.type === 'corvaneFieldTypeDate'
  const isText = field.type === 'corvaneFieldTypeString' || field.type === 'corvaneFieldTypeGlobalID'
  const keeps = type === 'min' || type === 'max'
  if (isText && !keeps && type !== 'count') {
    throw new ServiceFault(
      400,
      `"${type}" can't be calculated because the field "${field.name}" is not numeric.`,
    )
  }
  const call = `${functions[type]}(${fieldText(field)})`
  const outType: FieldTypeName = keeps
    ? field.type
    : type === 'count'
      ? 'corvaneFieldTypeInteger'
      : 'corvaneFieldTypeDouble'
  return {
    field: { name, alias: name, type: outType, ...(keeps && { length: field.length }) },
    expression: keeps && !isDate ? call : `${call}::float8`,
  }
}

function orderOf(columns: Column[], text: string | undefined, standard: number): string {
  const orders = readOrders(text).map(({ name, descending }) => {
    const index = columns.findIndex(({ field }) => field.name.toUpperCase() === name.toUpperCase())
    if (index < 0)
      throw new ServiceFault(
        400,
        `The results can't be sorted by "${name}" because they don't have this field.`,
      )
    return direction(String(index + 1), descending)
  })
  const all = orders.length
    ? orders
    : columns.slice(0, standard).map((_, index) => direction(String(index + 1), false))
  return all.length ? `ORDER BY ${all.join(', ')}` : ''
}

function pageOf(parameters: Parameters, most: number): string {
  const count = Math.min(readCount(parameters.resultRecordCount, 'resultRecordCount') || most, most)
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

function answer(columns: Column[], features: string, more = false): string {
  checkAnswer(features.length)
  const head = {
    displayFieldName: '',
    fields: columns.map(({ field }) => describeField(field)),
    ...(more && { exceededTransferLimit: true }),
  }
  return `${JSON.stringify(head).slice(0, -1)},"features":[${features}]}`
}
