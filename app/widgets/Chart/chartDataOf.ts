import type { ChartData, ChartKind } from 'kesto/controls/Chart'
import { localizeNumber } from 'kesto/utils/texts'
import { numberFormat } from 'toolkit/formats'
import type { ChartRecord, ChartTask } from './ChartConfig'
import type FieldTexts from './FieldTexts'
import type { ChartItem } from './itemsOf'
import type texts from './nls/strings.json'

type Words = Pick<typeof texts, 'category' | 'count' | 'noValue'>

/**
 * Converts a task's items into data for one chart type, with names for the categories and descriptions of the values.
 */
export default function chartDataOf(
  kind: ChartKind,
  task: ChartTask,
  items: ChartItem<unknown>[],
  fields: FieldTexts,
  nls: Words,
  { colors, horizontalAxis, verticalAxis, label }: ChartRecord,
): ChartData {
  const { mode, name, labelField, categoryField = '', valueFields = [], operation } = task
  const isByValue = mode === 'feature' || mode === 'category'
  const namedBy = (mode === 'feature' ? labelField : categoryField) ?? ''
  const nameOf = ({ category }: ChartItem<unknown>) => {
    if (mode === 'field') return fields.alias(String(category))
    return category === null ? nls.noValue : fields.category(namedBy, category)
  }
  const categories = items.map(nameOf)
  const isPie = kind === 'pie'
  // A pie chart can only show one field: the last one.
  const shown = isByValue ? (isPie ? valueFields.slice(-1) : valueFields) : ['']
  const numberOf = (item: ChartItem<unknown>, series: number) =>
    item.values[isByValue ? valueFields.length - shown.length + series : 0] ?? null
  const total = isPie ? items.reduce((sum, item) => sum + Math.abs(numberOf(item, 0) ?? 0), 0) : 0

  const describe: ChartData['describe'] = ({ category: index, series }) => {
    const item = items[index]!
    const value = numberOf(item, series)
    const lines = {
      feature: () => [
        [nls.category, categories[index]],
        [fields.alias(shown[series]!), fields.value(shown[series]!, value)],
      ],
      category: () =>
        operation === 'average'
          ? [
              [nls.category, categories[index]],
              [fields.alias(shown[series]!), fields.average(shown[series]!, value)],
            ]
          : lines.feature(),
      count: () => [
        [fields.alias(categoryField), categories[index]],
        [nls.count, localizeNumber(value)],
      ],
      field: () => [[categories[index], localizeNumber(value)]],
    }
    const share = numberFormat({ style: 'percent', minimumFractionDigits: 1, maximumFractionDigits: 1 })
    return [
      ...lines[mode]().map((pair) => pair.join(' : ')),
      ...(isPie ? [share.format(total ? (value ?? 0) / total : 0)] : []),
    ]
  }

  const [along, across] = kind === 'bar' ? [verticalAxis, horizontalAxis] : [horizontalAxis, verticalAxis]
  return {
    kind,
    label: name,
    categories,
    colors,
    describe,
    series: shown.map((field, series) => ({
      name: field ? fields.alias(field) : mode === 'count' ? nls.count : name,
      values: items.map((item) => numberOf(item, series) ?? (kind === 'line' ? 0 : null)),
    })),
    categoryAxis: { shown: along !== false },
    valueAxis: { shown: across !== false },
    sliceLabels: label !== false,
  }
}
