import type { Attributes } from 'corvane/graphic'
import type { ChartTask } from './ChartConfig'
import type FieldTexts from './FieldTexts'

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
export default function itemsOf<F extends Feature>(
  task: ChartTask,
  features: F[],
  fields: Pick<FieldTexts, 'isNumber' | 'isDate' | 'category' | 'round' | 'roundAverages'>,
): ChartItem<F>[] {
  const { mode, labelField = '', categoryField = '', valueFields = [], operation, sortOrder } = task
  const resultsOf = (groups: F[][], name: string) => {
    const values = groups.map((group) => statistic(group, name, operation))
    if (operation === 'average') return fields.roundAverages(name, values)
    return operation === 'sum' ? values.map((value) => fields.round(name, value)) : values
  }
  // One item per field, each for all features.
  if (mode === 'field')
    return valueFields.map((name) => ({
      category: name,
      values: resultsOf([features], name),
      features,
    }))
  if (mode === 'feature')
    return sorted(
      features.map((feature) => ({
        category: categoryOf(feature, labelField),
        values: valueFields.map((name) => numberIn(feature, name)),
        features: [feature],
      })),
      sortOrder,
    )
  const groups = groupsOf(features, categoryField, fields)
  if (mode === 'count')
    return sorted(
      groups.map(([category, group]) => ({ category, values: [group.length], features: group })),
      sortOrder,
    )
  if (mode !== 'category') throw new Error(`Unknown chart mode: "${mode}"`)
  const isNumber = fields.isNumber(categoryField)
  // If the categories are numbers, leave out features without one.
  const shown = groups.filter(([category]) => !isNumber || category !== null)
  const results = valueFields.map((name) =>
    resultsOf(
      shown.map(([, group]) => group),
      name,
    ),
  )
  return sorted(
    shown.map(([category, features], index) => ({
      category,
      values: results.map((values) => values[index]!),
      features,
    })),
    sortOrder,
  )
}

/** Groups the features by category. Dates with the same text, such as the same day or year, are one category. */
function groupsOf<F extends Feature>(
  features: F[],
  name: string,
  fields: Pick<FieldTexts, 'isDate' | 'category'>,
): [ChartItem['category'], F[]][] {
  const isDate = fields.isDate(name)
  const groups = new Map<ChartItem['category'], [ChartItem['category'], F[]]>()
  for (const feature of features) {
    const category = categoryOf(feature, name)
    const key = isDate && category !== null ? fields.category(name, category) : category
    const group = groups.get(key)
    if (group) group[1].push(feature)
    else groups.set(key, [category, [feature]])
  }
  return [...groups.values()]
}

/** Summarizes the values that are numbers, or returns 0 if there are none. */
function statistic(features: Feature[], name: string, operation?: string): number {
  let [sum, count, least, most] = [0, 0, Infinity, -Infinity]
  for (const feature of features) {
    const value = numberIn(feature, name)
    if (value === null) continue
    sum += value
    count++
    if (value < least) least = value
    if (value > most) most = value
  }
  const results: Record<string, number> = { sum, average: sum / count, max: most, min: least }
  return count ? (results[operation ?? ''] ?? 0) : 0
}

function numberIn({ attributes }: Feature, name: string): number | null {
  const value = attributes[name]
  return typeof value === 'number' && Number.isFinite(value) ? value : null
}

function categoryOf({ attributes }: Feature, name: string): string | number | null {
  const value = attributes[name]
  if (value == null || value === '' || Number.isNaN(value)) return null
  return typeof value === 'number' ? value : String(value)
}

/** Sorts the items by category, and dates by time. Features without a category always come last. */
function sorted<F>(items: ChartItem<F>[], order?: string): ChartItem<F>[] {
  const sign = order === 'des' ? -1 : 1
  return items.sort(({ category: a }, { category: b }) => {
    if (a === null || b === null) return Number(a === null) - Number(b === null)
    return a < b ? -sign : a > b ? sign : 0
  })
}
