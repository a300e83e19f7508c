import type { ChartData, ChartKind } from 'kesto/controls/Chart'
import { localizeNumber } from 'kesto/utils/texts'
import { numberFormat } from 'toolkit/formats'
import type { ChartRecord, ChartTask } from './ChartConfig'
import type { ChartItem } from './createChartItems'
import type texts from './nls/strings.json'
import type ValueFormatter from './ValueFormatter'

type Texts = Pick<typeof texts, 'category' | 'count' | 'noValue'>

/**
 * Converts a task's items into data for one chart type, with names for the categories and descriptions of the values.
 */
export default function createChartData(
  kind: ChartKind,
  task: ChartTask,
  items: ChartItem<unknown>[],
  formatter: ValueFormatter,
  nls: Texts,
  { colors, horizontalAxis, verticalAxis, label }: ChartRecord,
): ChartData {
  const { mode, name, labelField, categoryField = '', valueFields = [], operation } = task
  const hasSeriesPerField = mode === 'feature' || mode === 'category'
  const nameField = (mode === 'feature' ? labelField : categoryField) ?? ''
  const nameOf = ({ category }: ChartItem<unknown>) => {
    if (mode === 'field') return formatter.alias(String(category))
    return category === null ? nls.noValue : formatter.category(nameField, category)
  }
  const categories = items.map(nameOf)
  const isPie = kind === 'pie'
  // A pie chart can only show one field: the last one.
  const shownFields = hasSeriesPerField ? (isPie ? valueFields.slice(-1) : valueFields) : ['']
  const getValue = (item: ChartItem<unknown>, series: number) =>
    item.values[hasSeriesPerField ? valueFields.length - shownFields.length + series : 0] ?? null
  const total = isPie ? items.reduce((sum, item) => sum + Math.abs(getValue(item, 0) ?? 0), 0) : 0

  const formatTooltip: ChartData['formatTooltip'] = ({ category: index, series }) => {
    const item = items[index]!
    const value = getValue(item, series)
    const lines = {
      feature: () => [
        [nls.category, categories[index]],
        [formatter.alias(shownFields[series]!), formatter.value(shownFields[series]!, value)],
      ],
      category: () =>
        operation === 'average'
          ? [
              [nls.category, categories[index]],
              [formatter.alias(shownFields[series]!), formatter.average(shownFields[series]!, value)],
            ]
          : lines.feature(),
      count: () => [
        [formatter.alias(categoryField), categories[index]],
        [nls.count, localizeNumber(value)],
      ],
      field: () => [[categories[index], localizeNumber(value)]],
    }
    const percentFormat = numberFormat({
      style: 'percent',
      minimumFractionDigits: 1,
      maximumFractionDigits: 1,
    })
    return [
      ...lines[mode]().map((pair) => pair.join(' : ')),
      ...(isPie ? [percentFormat.format(total ? (value ?? 0) / total : 0)] : []),
    ]
  }

  const [showsCategories, showsValues] =
    kind === 'bar' ? [verticalAxis, horizontalAxis] : [horizontalAxis, verticalAxis]
  return {
    kind,
    label: name,
    categories,
    colors,
    formatTooltip,
    series: shownFields.map((field, series) => ({
      name: field ? formatter.alias(field) : mode === 'count' ? nls.count : name,
      values: items.map((item) => getValue(item, series) ?? (kind === 'line' ? 0 : null)),
    })),
    categoryAxis: { shown: showsCategories !== false },
    valueAxis: { shown: showsValues !== false },
    sliceLabels: label !== false,
  }
}
