import type { ChartData } from './ChartData'
import chartColors from './chartColors'
import { fontSize, lineHeight, colors as page, type Room, sharedOptions, shorten } from './drawing'
import type { EngineOptions } from './engine'
import othersText from './othersText'
import type { Slices } from './slices'

/** Pixels between a pie and its texts, with the lines that join them. */
const besidePie = 22

export interface PiePlace {
  x: number
  y: number
  radius: number
}

/** In the middle, with room for the texts beside it if there are any. */
export function piePlace(data: ChartData, { width, height, measure }: Room): PiePlace {
  const { radius, sliceLabels = true, categories, longestLabel = 30 } = data
  const largest = Math.min(width, height) / 2 - 12
  const texts = Array.isArray(sliceLabels) ? sliceLabels : sliceLabels ? categories.slice(0, 50) : []
  const widest = Math.max(0, ...texts.map((name) => measure(shorten(name, longestLabel))))
  const beside = Math.min(width / 2 - widest - besidePie, height / 2 - besidePie)
  // In a narrow place rather the texts break than that the pie gets lost.
  const own = radius?.(width, height) ?? (texts.length ? Math.max(Math.min(52, largest), beside) : largest)
  return { x: width / 2, y: height / 2, radius: Math.max(1, own) }
}

/** A pie, or none of its texts where none are wanted. */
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
      // Only a slice that is pointed at takes its time.
      animationDuration: 0,
      animationDurationUpdate: 0,
      selectedMode: 'single',
      selectedOffset: 7,
      data: sizes.map((value, index) => {
        const itemStyle = { color: categoryColors?.[shown[index]!] ?? colors[index] ?? page.quiet }
        const name = shorten(nameOf(shown[index]), longestLabel)
        return { value, name, itemStyle, emphasis: { itemStyle }, select: { itemStyle } }
      }),
      // Neighbours stay apart whatever their colours.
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

/** Numbers stand nearer than names. */
function leader(sliceLabels: ChartData['sliceLabels']) {
  return Array.isArray(sliceLabels) ? { length: 6, length2: 4 } : { length: 8, length2: 8 }
}
