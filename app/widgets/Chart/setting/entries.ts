import { isHostedService } from 'corvane/layers/textLiteral'
import type { FilterObject } from 'kesto/filter/FilterObject'
import FilterUtils, { type FieldDescription } from 'kesto/filterUtils'
import { stripHTML } from 'toolkit/html'
import { type ChartTask, kindsOf } from '../ChartConfig'
import type texts from './nls/strings.json'

/** A chart, with any other properties that were stored with it. */
export type ChartEntry = ChartTask & Record<string, unknown>

export type ModeKey = 'labelField' | 'categoryField' | 'operation' | 'valueFields' | 'sortOrder'

/** The settings that each mode needs, in the order in which they are stored. */
export const keysOfMode: Record<ChartTask['mode'], ModeKey[]> = {
  feature: ['labelField', 'valueFields', 'sortOrder'],
  category: ['categoryField', 'operation', 'valueFields', 'sortOrder'],
  count: ['categoryField', 'sortOrder'],
  field: ['operation', 'valueFields'],
}

const commonKeys: (keyof ChartTask)[] = [
  ...(['url', 'filter', 'name', 'description', 'mode', 'symbol', 'highLightColor'] as const),
  ...(['column', 'pie', 'bar', 'line'] as const),
]

/** Prepares a chart for storage. Leaves out the widget's settings that the chart's mode doesn't need. */
export function toEntry(task: ChartTask): ChartEntry {
  const keys = [...commonKeys, ...keysOfMode[task.mode]]
  const knownKeys: string[] = [...commonKeys, ...Object.values(keysOfMode).flat()]
  const otherEntries = Object.entries(task).filter(([key]) => !knownKeys.includes(key))
  const settings = keys.map((key) => [key, task[key]]).filter(([, value]) => value !== undefined)
  return Object.fromEntries([...settings, ...otherEntries])
}

export type MissingSetting = keyof typeof texts &
  ('setChartTitleTip' | 'setChartTypeTip' | 'setDataFieldTip' | 'setNameFieldTip')

/** The key of the text that says what the chart still needs. */
export function findMissingSetting(task: ChartTask): MissingSetting | undefined {
  const { name, mode, valueFields, labelField, categoryField } = task
  const needs = (key: ModeKey) => keysOfMode[mode].includes(key)
  if (!stripHTML(name).trim()) return 'setChartTitleTip'
  if (needs('labelField') && !labelField) return 'setNameFieldTip'
  if (needs('categoryField') && !categoryField) return 'setNameFieldTip'
  if (needs('valueFields') && !valueFields?.length) return 'setDataFieldTip'
  if (!kindsOf(task).length) return 'setChartTypeTip'
  return undefined
}

/** Whether the chart shows several series, each with its own color. */
export function hasMultipleSeries({ mode, valueFields = [] }: ChartTask): boolean {
  return (mode === 'feature' || mode === 'category') && valueFields.length !== 1
}

/**
 * Updates the where clause from the filter's comparisons, according to the current rules. If there are none, or they
 * can't be read, the stored clause stays.
 */
export function refreshClause(task: ChartEntry): ChartEntry {
  const filter = task.filter as FilterObject | null | undefined
  if (!filter?.parts?.length) return task
  try {
    const utils = new FilterUtils()
    utils.isHosted = isHostedService(task.url)
    const expr = utils.getExprByFilterObj(structuredClone(filter)) || filter.expr
    return { ...task, filter: { ...filter, expr } as FilterObject }
  } catch (error) {
    console.error(`The filter of the chart "${task.name}" can't be read.`, error)
    return task
  }
}

/** Converts a where clause to a filter. If it can't be shown as comparisons, the clause is kept as it is. */
export function createFilter(clause: string | null, url: string, fields: FieldDescription[]): FilterObject {
  const filter: FilterObject = { logicalOperator: 'AND', parts: [], expr: clause || '1=1' }
  if (!hasClause(filter)) return filter
  try {
    const utils = new FilterUtils()
    utils.isHosted = isHostedService(url)
    utils.setFieldsStoreByFieldInfos(fields)
    return utils.getFilterObjByExpr(filter.expr!) ?? filter
  } catch (error) {
    console.error(error)
    return filter
  }
}

/** Whether a filter excludes any records. */
export function hasClause(filter: ChartTask['filter']): boolean {
  return !!filter?.expr && filter.expr.replace(/\s/g, '') !== '1=1'
}
