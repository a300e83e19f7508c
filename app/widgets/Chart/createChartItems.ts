import type { Attributes } from 'corvane/graphic'
import type { ChartTask } from './ChartConfig'
import type ValueFormatter from './ValueFormatter'

interface Feature {
  attributes: Attributes
}

/** One category of a chart. */
export interface ChartItem<F = Feature> {
  /** The value that identifies the category. Null for features without one. */
  category: string | number | null
  /** One value for each value field. In the mode "count", the number of features. */
  values: (number | null)[]
  /** The features that belong to the category. */
  features: F[]
}

/** Calculates a chart's items from its features, in the order in which they are shown. */
export default function createChartItems<F extends Feature>(
  task: ChartTask,
  features: F[],
  formatter: Pick<ValueFormatter, 'isNumber' | 'isDate' | 'category' | 'round' | 'roundAverages'>,
): ChartItem<F>[] {
  const { mode, labelField = '', categoryField = '', valueFields = [], operation, sortOrder } = task
  const summarize = (groups: F[][], name: string) => {
    const values = groups.map((group) => calculateStatistic(group, name, operation))
    if (operation === 'average') return formatter.roundAverages(name, values)
    return operation === 'sum' ? values.map((value) => formatter.round(name, value)) : values
  }
  // One item per field, each for all features.
  if (mode === 'field')
    return valueFields.map((name) => ({
      category: name,
      values: summarize([features], name),
      features,
    }))
  if (mode === 'feature')
    return sortItems(
      features.map((feature) => ({
        category: getCategory(feature, labelField),
        values: valueFields.map((name) => getNumber(feature, name)),
        features: [feature],
      })),
      sortOrder,
    )
  const groups = groupByCategory(features, categoryField, formatter)
  if (mode === 'count')
    return sortItems(
      groups.map(([category, group]) => ({ category, values: [group.length], features: group })),
      sortOrder,
    )
  if (mode !== 'category') throw new Error(`Unknown chart mode: "${mode}"`)
  const isNumber = formatter.isNumber(categoryField)
  // If the categories are numbers, leave out features without one.
  const shown = groups.filter(([category]) => !isNumber || category !== null)
  const results = valueFields.map((name) =>
    summarize(
      shown.map(([, group]) => group),
      name,
    ),
  )
  return sortItems(
    shown.map(([category, features], index) => ({
      category,
      values: results.map((values) => values[index]!),
      features,
    })),
    sortOrder,
  )
}

/** Groups the features by category. Dates with the same text, such as the same day or year, are one category. */
function groupByCategory<F extends Feature>(
  features: F[],
  name: string,
  formatter: Pick<ValueFormatter, 'isDate' | 'category'>,
): [ChartItem['category'], F[]][] {
  const isDate = formatter.isDate(name)
  const groups = new Map<ChartItem['category'], [ChartItem['category'], F[]]>()
  for (const feature of features) {
    const category = getCategory(feature, name)
    const key = isDate && category !== null ? formatter.category(name, category) : category
    const group = groups.get(key)
    if (group) group[1].push(feature)
    else groups.set(key, [category, [feature]])
  }
  return [...groups.values()]
}

/** Summarizes the values that are numbers, or returns 0 if there are none. */
function calculateStatistic(features: Feature[], name: string, operation?: string): number {
  let [sum, count, lowest, highest] = [0, 0, Infinity, -Infinity]
  for (const feature of features) {
    const value = getNumber(feature, name)
    if (value === null) continue
    sum += value
    count++
    if (value < lowest) lowest = value
    if (value > highest) highest = value
  }
  const results: Record<string, number> = { sum, average: sum / count, max: highest, min: lowest }
  return count ? (results[operation ?? ''] ?? 0) : 0
}

function getNumber({ attributes }: Feature, name: string): number | null {
  const value = attributes[name]
  return typeof value === 'number' && Number.isFinite(value) ? value : null
}

function getCategory({ attributes }: Feature, name: string): string | number | null {
  const value = attributes[name]
  if (value == null || value === '' || Number.isNaN(value)) return null
  return typeof value === 'number' ? value : String(value)
}

/** Sorts the items by category, and dates by time. Features without a category always come last. */
function sortItems<F>(items: ChartItem<F>[], order?: string): ChartItem<F>[] {
  const direction = order === 'des' ? -1 : 1
  return items.sort(({ category: a }, { category: b }) => {
    if (a === null || b === null) return Number(a === null) - Number(b === null)
    return a < b ? -direction : a > b ? direction : 0
  })
}
