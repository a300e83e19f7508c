import type { LayerEntry } from '../catalog/types'
import { quote } from '../database/columns'
import { decimal, integer } from '../database/fields'
import type { Field } from '../database/Table'
import { doubleText } from '../layers/fieldText'
import { findField } from '../layers/parameters'
import ServiceFault from '../ServiceFault'
import type { default as AnalysisTable, Column } from './AnalysisTable'

/** The IDs that the records of a table had where they were read. Results don't have this field. */
export const sourceIdField = integer('source_objectid', 'ID')

/** The SQL for the ID that users know a record by. */
export function sourceIdIn(alias: string): string {
  return `coalesce(${alias}.${sourceIdField.name}, ${alias}."OBJECTID")`
}

/** All fields but the keys. */
export function dataFields({ fields = [] }: LayerEntry): Column[] {
  return fields.filter((field) => !/OID|GlobalID$/.test(field.type) && field !== sourceIdField)
}

/** The columns of some fields, each with a comma before it. */
export function columnsIn(alias: string, fields: Field[]): string {
  return fields.map(({ name }) => `, ${alias}.${quote(name)}`).join('')
}

export function findNumericField(input: AnalysisTable, name: string, parameter: string): Column {
  const field = findField(dataFields(input), name, parameter)
  if (/Integer|Double|Single/.test(field.type)) return field
  throw new ServiceFault(400, `"${field.alias}" in "${input.name}" isn’t a numeric field.`)
}

/** The available statistics. A feature that is only partly inside an area counts in proportion. */
const statistics: Record<string, [label: string, sql: (value: string, share: string) => string]> = {
  SUM: ['Sum of', (value, share) => `sum(${value} * ${share})`],
  MEAN: [
    'Mean of',
    (value, share) =>
      `sum(${value} * ${share}) / nullif(sum(${share}) FILTER (WHERE ${value} IS NOT NULL), 0)`,
  ],
  MIN: ['Minimum', (value) => `min(${value})`],
  MAX: ['Maximum', (value) => `max(${value})`],
  STDDEV: ['Standard deviation of', (value) => `stddev_samp(${value})`],
}

export interface Summary {
  field: Field
  /** An SQL aggregate over the records of a table alias. */
  sql(alias: string, share?: string): string
}

export const summaryFields = {
  label: 'Statistics',
  dataType: 'GPMultiValue:GPString',
  description: 'A field followed by Sum, Mean, Min, Max or Stddev. For example: "POPULATION Sum".',
  optional: true,
} as const

export function readSummaries(input: AnalysisTable, texts: string[] = []): Summary[] {
  return texts.map((text) => {
    const [, name = '', kind = ''] = /^(.+)\s(\w+)$/s.exec(text.trimEnd()) ?? []
    const statistic = kind.toUpperCase()
    if (!Object.hasOwn(statistics, statistic))
      throw new ServiceFault(400, `The parameter "summaryFields" can’t be "${text}".`, [
        summaryFields.description,
      ])
    const field = findNumericField(input, name, 'summaryFields')
    const [label, sql] = statistics[statistic]
    // The smallest and the largest value look like the others.
    const options = /^M(IN|AX)$/.test(statistic) ? { format: field.format } : {}
    return {
      field: decimal(`${statistic}_${field.publicName ?? field.name}`, `${label} ${field.alias}`, options),
      sql: (alias, share = '1') => `(${sql(`${alias}.${doubleText(field)}`, share)})::float8`,
    }
  })
}
