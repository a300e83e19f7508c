/*
 * Builds the engine options for columns, bars and lines from chart data and the space to draw in.
 * The value scale comes first, because its formatted labels decide how much width remains for the
 * category names, and that width decides whether the names wrap, rotate or stay flat. The same two
 * axis objects serve all three kinds and trade places for bars. `shown` holds indexes into the
 * full `categories`, while the axis itself works with positions within `shown`. Nothing is kept
 * between calls.
 */
import { numberFormat } from 'toolkit/formats'
import type { Axis, ChartData } from './ChartData'
import chartColors from './chartColors'
import { fontSize, lineHeight, colors as page, type Room, sharedOptions, shorten } from './drawing'
import type { EngineOptions } from './engine'
import valueScale from './valueScale'

const symbols = ['circle', 'rect', 'triangle', 'diamond']
const margins = { left: 4, right: 12, top: 10, bottom: 4 }
const pointedAt = { color: 'inherit', borderColor: page.text, borderWidth: 1.5 } as const

/** The options to draw some categories as bars, columns, or lines. */
export default function axesOptions(data: ChartData, shown: number[], room: Room): EngineOptions {
  // `length` runs along the categories and `across` along the values, so bars swap height and
  // width. Later size checks use these two and needn't know the direction.
  const {
    kind,
    series,
    categories,
    categoryAxis = {},
    valueAxis = {},
    categoryColors,
    longestLabel = 30,
  } = data
  const isBar = kind === 'bar'
  const isLine = kind === 'line'
  const [length, across] = isBar ? [room.height, room.width] : [room.width, room.height]
  const names = shown.map((index) => shorten(categories[index]!, longestLabel))
  // The scale covers the values of all categories, not only the shown ones, so it stays the same
  // whichever of them are drawn. A plot 450 pixels high has room for 450 / 45 = 10 steps; bars
  // allow 70 pixels per step because their value labels stand side by side.
  const scale = valueScale(
    series.flatMap(({ values }) => values),
    across / (isBar ? 70 : 45),
    data.fromZero ?? !isLine,
  )
  const colors = chartColors(data.colors, series.length)
  // With 100 categories on 300 pixels, each has 3 pixels, so the gaps between them are dropped to
  // leave room for the bars.
  const isDense = length / shown.length < 6
  const [thinnest, thickest] = data.barSizes ?? [2, 60]

  const valueLabel = valueLabels(scale)
  // The first tick after the minimum is measured too, since it can be wider than both ends: a
  // scale from 0 to 1 in steps of 0.2 has "0.2" between "0" and "1".
  const besidePlot = widthBesidePlot(
    valueAxis,
    [scale.min, scale.max, scale.min + scale.interval].map(valueLabel),
    room,
  )

  const categoryLine = {
    ...axisLook(categoryAxis, room),
    type: 'category' as const,
    data: names.map((_, place) => String(place)),
    // The first category is at the top, like in a list.
    inverse: isBar,
    axisLabel: {
      ...labelLook(categoryAxis, room),
      // The axis data are positions as strings, so equal names still belong to separate
      // categories. The formatter maps "2" back to `names[2]`.
      formatter: (place: string) => names[Number(place)]!,
      ...(isBar
        ? { width: Math.min(180, room.width * 0.4), overflow: 'truncate' as const }
        : besideEachOther(names, (length - besidePlot) / names.length, room)),
    },
  }
  // `axisLine` must follow the spread of `axisLook`, or the line set there would show.
  const valueLine = {
    ...axisLook(valueAxis, room),
    ...scale,
    type: 'value' as const,
    axisLine: { show: false },
    splitLine: { lineStyle: { color: page.faint, type: 'dashed' as const } },
    axisLabel: { ...labelLook(valueAxis, room), formatter: valueLabel },
  }
  return {
    ...sharedOptions(room),
    grid: { ...margins, outerBoundsMode: 'same', outerBoundsContain: 'all' },
    xAxis: isBar ? valueLine : categoryLine,
    yAxis: isBar ? categoryLine : valueLine,
    series: series.map(({ name, values }, index) => {
      const color = colors[index]!
      const all = {
        name,
        silent: true,
        color,
        data: shown.map((category) => {
          // `category` indexes the full lists, so colors and values stay matched when only some
          // categories are shown. A missing value becomes "-", a gap, while zero is kept as a
          // value.
          const own = categoryColors?.[category]
          const value = values[category] ?? '-'
          return own ? { value, itemStyle: { color: own } } : value
        }),
      }
      if (isLine)
        return {
          ...all,
          type: 'line',
          symbol: symbols[index % symbols.length]!,
          symbolSize: 7,
          showSymbol: length / shown.length > 9,
          smooth: 0.3,
          smoothMonotone: 'x',
          lineStyle: { width: 2 },
          emphasis: { scale: 1.6, itemStyle: pointedAt, lineStyle: { width: 2 } },
        }
      return {
        ...all,
        type: 'bar',
        barMinWidth: thinnest,
        barMaxWidth: thickest,
        barGap: '0%',
        barCategoryGap: isDense ? 0 : '24%',
        emphasis: { itemStyle: pointedAt },
      }
    }),
  }
}

function axisLook({ shown = true, title }: Axis, { fontFamily }: Room) {
  return {
    show: shown,
    name: title,
    nameLocation: 'middle' as const,
    nameTextStyle: { color: page.text, fontSize, fontFamily },
    axisTick: { show: false },
    axisLine: { onZero: true, lineStyle: { color: page.strong } },
  }
}

function labelLook({ hasLabels = true }: Axis, { fontFamily }: Room) {
  return { show: hasLabels, color: page.quiet, fontSize, lineHeight, fontFamily, hideOverlap: true }
}

/** The width that the value axis and the margins take up. */
function widthBesidePlot(
  { shown = true, hasLabels = true, title }: Axis,
  labels: string[],
  { measure }: Room,
) {
  const widest = shown && hasLabels ? Math.max(...labels.map(measure)) + 8 : 0
  // A title takes two line heights of width here, and a hidden axis takes nothing but the margins.
  return margins.left + margins.right + widest + (shown && title ? 2 * lineHeight : 0)
}

/** Breaks names that don't fit into lines, or rotates them. If short names don't fit, some are left out. */
function besideEachOther(names: string[], step: number, { height, measure }: Room) {
  // Names of one character count as zero wide, so they never lead to rotation.
  const widest = names.reduce((most, name) => Math.max(most, name.length > 1 ? measure(name) : 0), 0)
  if (step >= 72) return { interval: 0, width: step - 14, overflow: 'break' as const }
  if (widest + 6 <= step) return { rotate: 0, interval: 0 }
  // Without `interval: 0`, the engine may skip some of these labels.
  if (widest < 36) return { rotate: 0 }
  // Leave most of the height to the values.
  const longest = Math.max(60, height * 0.45)
  // Names at 45 degrees also take up some of the width, and hide each other if they are too close.
  const isUpright = step < 2 * lineHeight || Math.min(widest, longest) * 0.7 > (step * names.length) / 4
  // The chart leaves this width free even if the names are shorter.
  const width = Math.min(widest + 2, isUpright ? Math.max(60, height * 0.35) : longest)
  return { rotate: isUpright ? 90 : 45, width, overflow: 'truncate' as const }
}

/** Formats large numbers like "20M". Those that have no short name look like "2E21". */
function valueLabels({ min, max }: { min: number; max: number }): (value: number) => string {
  // `-min` makes large negative scales count too: from -20,000 to 5,000 gives 20,000, which is
  // large.
  const isLarge = Math.max(-min, max) >= 10_000
  const format = numberFormat(
    isLarge ? { notation: 'compact', maximumFractionDigits: 2 } : { maximumFractionDigits: 10 },
  )
  const nameless = numberFormat({ notation: 'scientific', maximumFractionDigits: 2 })
  return (value) => (Math.abs(value) >= 1e15 ? nameless : format).format(value)
}
