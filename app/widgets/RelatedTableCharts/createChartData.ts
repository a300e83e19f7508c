import type { Attributes } from 'corvane/graphic'
import { type CodedDomain, dateText, nameOf, numberText } from 'corvane/layers/fieldText'
import withLayerFieldNames from 'corvane/layers/withLayerFieldNames'
import { locale } from 'toolkit/i18n'
import type ChartData from './ChartData'
import { getThemeColors } from './chartThemes'
import {
  type ChartColor,
  type ChartEntry,
  colorTypes,
  type FieldColors,
  noField,
} from './RelatedTableChartsConfig'

/** The color of values for which none is configured. */
const fallbackColor = '#9aa3ad'

/** Converts related records to bars or slices, sorted by label. Without labels, they keep their order. */
export default function createChartData(entry: ChartEntry, records: { attributes: Attributes }[]): ChartData {
  const { chartConfig, layerDetails } = withLayerFieldNames(entry, Object.keys(records[0]?.attributes ?? {}))
  const { dataSeriesField = '', labelField = noField, chartColor } = chartConfig
  const hasLabels = labelField !== noField
  const field = layerDetails.relatedLayerInfo.fields?.find(({ name }) => name === labelField)
  const isDate = field?.type === 'corvaneFieldTypeDate'
  const labels = records.map(({ attributes }) => attributes[labelField] ?? '')
  const formatDate = isDate ? createDateFormatter(labels) : String
  const colors = chartColor?.colorType === colorTypes.byFieldValue ? chartColor.colorInfo : null

  const chartSeries = records.map(({ attributes }, index) => {
    const label = labels[index]!
    const y = toNumber(attributes[dataSeriesField])
    const text = label === '' ? '' : (nameOf(label, field?.['domain'] as CodedDomain) ?? formatDate(label))
    return {
      y,
      tooltip: y === null ? '' : numberText(y),
      text: hasLabels ? text : '',
      ...(hasLabels && { sortValue: label }),
      ...(colors && { fill: getValueColor(colors, attributes) }),
    }
  })
  if (hasLabels) chartSeries.sort((a, b) => compare(a.sortValue, b.sortValue))
  const chartLabels = chartSeries.map(({ y, text, sortValue }, index) => ({
    value: index + 1,
    y,
    text,
    ...(hasLabels && { sortValue }),
  }))
  return { chartSeries, chartLabels, ...getChartColors(chartColor) }
}

function getChartColors(color: ChartColor | undefined): Pick<ChartData, 'fill' | 'selectedTheme'> {
  if (color?.colorType === colorTypes.singleColor) return { fill: color.colorInfo }
  if (color?.colorType === colorTypes.byThemeColor)
    return { selectedTheme: getThemeColors(color.colorInfo.themeName) }
  return {}
}

function getValueColor({ layerField, layerFieldValues = {} }: FieldColors, attributes: Attributes): string {
  const value = String(attributes[layerField])
  return Object.hasOwn(layerFieldValues, value) ? layerFieldValues[value]! : fallbackColor
}

function toNumber(value: unknown): number | null {
  const number = value === null || value === '' ? Number.NaN : Number(value)
  return Number.isFinite(number) ? number : null
}

/** Leaves out the time if it's the same for all dates. */
function createDateFormatter(values: unknown[]): (value: unknown) => string {
  const times = values.filter((value) => value !== '').map((value) => new Date(Number(value)))
  const isSameTime = new Set(times.map((time) => time.getHours() * 60 + time.getMinutes())).size < 2
  return (value) => dateText(value, isSameTime ? 'shortDate' : 'shortDateShortTime')
}

/** Sorts numbers by value, texts alphabetically, and missing values last. */
function compare(a: unknown, b: unknown): number {
  if (a === '' || b === '') return Number(a === '') - Number(b === '')
  if (typeof a === 'number' && typeof b === 'number') return a - b
  return String(a).localeCompare(String(b), locale.current, { numeric: true })
}
