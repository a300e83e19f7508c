/*
 * Turns chart data into the engine options for columns, bars and lines. `createValueScale` sets
 * the range and ticks, a formatter is derived from these ticks, and the width of the formatted
 * labels is subtracted before the category names are fitted, so these steps depend on their order.
 * The category and value axes are built without regard to direction and are assigned to x and y at
 * the end. The result depends on the arguments and on text measured through the drawing area; no
 * state is kept.
 */
import { numberFormat } from 'toolkit/formats'
import type { Axis, ChartData } from './ChartData'
import chartColors from './chartColors'
import createValueScale, { type ValueScale } from './createValueScale'
import {
  type DrawingArea,
  fontSize,
  lineHeight,
  colors as pageColors,
  sharedOptions,
  shorten,
} from './drawing'
import type { EngineOptions } from './engine'

const symbols = ['circle', 'rect', 'triangle', 'diamond']
const margins = { left: 4, right: 12, top: 10, bottom: 4 }
/**
 * `inherit` keeps a highlighted bar or point in its own color, so only the border marks it.
 */
const highlightStyle = { color: 'inherit', borderColor: pageColors.text, borderWidth: 1.5 } as const

/** The options to draw some categories as bars, columns, or lines. */
export default function createAxesOptions(
  data: ChartData,
  drawnCategories: number[],
  area: DrawingArea,
): EngineOptions {
  const {
    kind,
    series,
    categories,
    categoryAxis = {},
    valueAxis = {},
    categoryColors,
    maxLabelLength = 30,
  } = data
  const isBar = kind === 'bar'
  const isLine = kind === 'line'
  // For bars, the categories share the height and the values share the width; for the other kinds
  // it's the reverse.
  const [categoryLength, valueLength] = isBar ? [area.height, area.width] : [area.width, area.height]
  const names = drawnCategories.map((index) => shorten(categories[index]!, maxLabelLength))
  // All categories count here, even those not drawn. For columns with values 3 and 47 on a height
  // of 225 pixels, there is room for 5 steps. The range from 0 to 47 needs steps of at least 9.4,
  // which are rounded up to 10, so the axis runs from 0 to 50.
  const scale = createValueScale(
    series.flatMap(({ values }) => values),
    valueLength / (isBar ? 70 : 45),
    data.fromZero ?? !isLine,
  )
  const colors = chartColors(data.colors, series.length)
  const isDense = categoryLength / drawnCategories.length < 6
  const [minBarWidth, maxBarWidth] = data.barSizes ?? [2, 60]

  const formatValue = createValueFormatter(scale)
  // Only `fitLabels` uses this width, for columns and lines. Bars give their names a fixed share
  // of the area instead.
  const valueAxisWidth = measureValueAxis(
    valueAxis,
    [scale.min, scale.max, scale.min + scale.interval].map(formatValue),
    area,
  )

  const categoryAxisOptions = {
    ...getAxisStyle(categoryAxis, area),
    type: 'category' as const,
    data: names.map((_, index) => String(index)),
    // The first category is at the top, like in a list.
    inverse: isBar,
    axisLabel: {
      ...getLabelStyle(categoryAxis, area),
      // Indexes stand in for the names in the axis data, so categories with the same name don't
      // merge. These are positions in `names`, not in `data.categories`.
      formatter: (index: string) => names[Number(index)]!,
      ...(isBar
        ? { width: Math.min(180, area.width * 0.4), overflow: 'truncate' as const }
        : fitLabels(names, (categoryLength - valueAxisWidth) / names.length, area)),
    },
  }
  const valueAxisOptions = {
    ...getAxisStyle(valueAxis, area),
    ...scale,
    type: 'value' as const,
    axisLine: { show: false },
    splitLine: { lineStyle: { color: pageColors.faint, type: 'dashed' as const } },
    axisLabel: { ...getLabelStyle(valueAxis, area), formatter: formatValue },
  }
  return {
    ...sharedOptions(area),
    grid: { ...margins, outerBoundsMode: 'same', outerBoundsContain: 'all' },
    xAxis: isBar ? valueAxisOptions : categoryAxisOptions,
    yAxis: isBar ? categoryAxisOptions : valueAxisOptions,
    series: series.map(({ name, values }, index) => {
      const color = colors[index]!
      const shared = {
        name,
        silent: true,
        color,
        data: drawnCategories.map((category) => {
          const categoryColor = categoryColors?.[category]
          // `??` replaces only null and undefined, so a zero is still drawn. The "-" keeps the
          // place of a missing value, so later values stay at their categories.
          const value = values[category] ?? '-'
          return categoryColor ? { value, itemStyle: { color: categoryColor } } : value
        }),
      }
      // Points get symbols only above 9 pixels per category: 50 categories on 600 pixels have 12
      // each and show them, 100 have 6 and don't.
      if (isLine)
        return {
          ...shared,
          type: 'line',
          symbol: symbols[index % symbols.length]!,
          symbolSize: 7,
          showSymbol: categoryLength / drawnCategories.length > 9,
          smooth: 0.3,
          smoothMonotone: 'x',
          lineStyle: { width: 2 },
          emphasis: { scale: 1.6, itemStyle: highlightStyle, lineStyle: { width: 2 } },
        }
      return {
        ...shared,
        type: 'bar',
        barMinWidth: minBarWidth,
        barMaxWidth: maxBarWidth,
        barGap: '0%',
        barCategoryGap: isDense ? 0 : '24%',
        emphasis: { itemStyle: highlightStyle },
      }
    }),
  }
}

function getAxisStyle({ shown = true, title }: Axis, { fontFamily }: DrawingArea) {
  return {
    show: shown,
    name: title,
    nameLocation: 'middle' as const,
    nameTextStyle: { color: pageColors.text, fontSize, fontFamily },
    axisTick: { show: false },
    axisLine: { onZero: true, lineStyle: { color: pageColors.strong } },
  }
}

function getLabelStyle({ hasLabels = true }: Axis, { fontFamily }: DrawingArea) {
  return { show: hasLabels, color: pageColors.quiet, fontSize, lineHeight, fontFamily, hideOverlap: true }
}

/** The width that the value axis and the margins take up. */
function measureValueAxis(
  { shown = true, hasLabels = true, title }: Axis,
  labels: string[],
  { measureText }: DrawingArea,
) {
  // The 8 pixels are added to the widest label. Hidden labels aren't measured at all.
  const maxLabelWidth = shown && hasLabels ? Math.max(...labels.map(measureText)) + 8 : 0
  return margins.left + margins.right + maxLabelWidth + (shown && title ? 2 * lineHeight : 0)
}

/** Breaks names that don't fit into lines, or rotates them. If short names don't fit, some are left out. */
function fitLabels(names: string[], spacing: number, { height, measureText }: DrawingArea) {
  const maxWidth = names.reduce((max, name) => Math.max(max, name.length > 1 ? measureText(name) : 0), 0)
  // The order of these checks matters. Wide spacing wins even if the names would fit: 5 names on
  // 600 pixels have 120 each and wrap at 106. Below 72 pixels, names stay flat if they fit with 6
  // pixels to spare, and only wider ones get rotated.
  if (spacing >= 72) return { interval: 0, width: spacing - 14, overflow: 'break' as const }
  if (maxWidth + 6 <= spacing) return { rotate: 0, interval: 0 }
  if (maxWidth < 36) return { rotate: 0 }
  // Leave most of the height to the values.
  const maxLength = Math.max(60, height * 0.45)
  // Names at 45 degrees also take up some of the width, and hide each other if they are too close.
  const isUpright =
    spacing < 2 * lineHeight || Math.min(maxWidth, maxLength) * 0.7 > (spacing * names.length) / 4
  // The chart leaves this width free even if the names are shorter.
  const width = Math.min(maxWidth + 2, isUpright ? Math.max(60, height * 0.35) : maxLength)
  // For example, 10 names up to 100 pixels wide, 50 apart on a height of 300: the limit is 135,
  // and 100 * 0.7 = 70 isn't more than 500 / 4 = 125. They are tilted by 45 degrees with a width
  // of 102, unless two line heights exceed the spacing.
  return { rotate: isUpright ? 90 : 45, width, overflow: 'truncate' as const }
}

/** Formats large numbers like "20M". Those that have no short name look like "2E21". */
function createValueFormatter({ min, max, interval }: ValueScale): (value: number) => string {
  const isLarge = Math.max(-min, max) >= 10_000
  const compact = numberFormat({ notation: 'compact', maximumFractionDigits: 2 })
  // Rounding absorbs floating point errors: 0.3 / 0.1 is slightly below 3 but must still give 4
  // ticks.
  const ticks = Array.from({ length: Math.round((max - min) / interval) + 1 }, (_, i) => min + i * interval)
  // If a line changes little, several ticks would be "1.21M".
  const isDistinct = new Set(ticks.map((tick) => compact.format(tick))).size === ticks.length
  // From 1,210,000 to 1,214,000 in steps of 1,000, the compact texts repeat, so the numbers are
  // written out in full.
  const format = isLarge && isDistinct ? compact : numberFormat({ maximumFractionDigits: 10 })
  const scientific = numberFormat({ notation: 'scientific', maximumFractionDigits: 2 })
  return (value) => (Math.abs(value) >= 1e15 ? scientific : format).format(value)
}
