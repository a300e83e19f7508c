import type { ChartData } from './ChartData'
import chartColors from './chartColors'
import { fontSize, lineHeight, colors as page, type Room, sharedOptions, shorten } from './drawing'
import type { EngineOptions } from './engine'
import othersText from './othersText'
import type { Slices } from './slices'

/** Pixels between a pie and its labels, for the lines that connect them. */
const besidePie = 22

export interface PiePlace {
  x: number
  y: number
  radius: number
}

/** Centers a pie, and leaves space next to it for labels. */
export function piePlace(data: ChartData, { width, height, measure }: Room): PiePlace {
  const { radius, sliceLabels = true, categories, longestLabel = 30 } = data
  const largest = Math.min(width, height) / 2 - 12
  const texts = Array.isArray(sliceLabels) ? sliceLabels : sliceLabels ? categories.slice(0, 50) : []
  const widest = Math.max(0, ...texts.map((name) => measure(shorten(name, longestLabel))))
  const beside = Math.min(width / 2 - widest - besidePie, height / 2 - besidePie)
  // In a narrow space, break the labels instead of shrinking the pie too much.
  const own = radius?.(width, height) ?? (texts.length ? Math.max(Math.min(52, largest), beside) : largest)
  return { x: width / 2, y: height / 2, radius: Math.max(1, own) }
}

export default function pieOptions(data: ChartData, { shown, sizes }: Slices, room: Room): EngineOptions {
  const { categories, sliceLabels = true, categoryColors, longestLabel = 30, startAngle = 0 } = data
  const { x, y, radius } = piePlace(data, room)
  const colors = chartColors(data.colors, shown.length)
  const nameOf = (category: number | undefined) =>
    category === undefined
      ? othersText(categories.length - shown.length)
      : ((Array.isArray(sliceLabels) ? sliceLabels : categories)[category] ?? '')
  return {
    ...sharedOptions(room),
    animation: true,
    stateAnimation: { duration: matchMedia('(prefers-reduced-motion: reduce)').matches ? 0 : 400 },
    series: {
      type: 'pie',
      silent: true,
      center: [x, y],
      radius,
      startAngle: 90 - startAngle,
      // Only highlighting a slice is animated.
      animationDuration: 0,
      animationDurationUpdate: 0,
      selectedMode: 'single',
      selectedOffset: 7,
      data: sizes.map((value, index) => {
        const itemStyle = { color: categoryColors?.[shown[index]!] ?? colors[index] ?? page.quiet }
        const name = shorten(nameOf(shown[index]), longestLabel)
        return { value, name, itemStyle, emphasis: { itemStyle }, select: { itemStyle } }
      }),
      // Borders separate the slices, whatever their colors.
      itemStyle: { borderColor: page.ground, borderWidth: shown.length > 60 ? 0.5 : 1.5 },
      label: {
        show: sliceLabels !== false,
        color: page.text,
        fontSize,
        fontFamily: room.fontFamily,
        width: Math.max(40, x - radius - besidePie),
        overflow: 'break',
        lineHeight,
      },
      labelLine: { show: sliceLabels !== false, ...leader(sliceLabels), lineStyle: { color: page.quiet } },
      emphasis: { scaleSize: radius * 0.05 },
    },
  }
}

/** The lines to numbers are shorter than those to names. */
function leader(sliceLabels: ChartData['sliceLabels']) {
  return Array.isArray(sliceLabels) ? { length: 6, length2: 4 } : { length: 8, length2: 8 }
}
