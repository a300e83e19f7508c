/*
 * Places a pie in the drawing area and builds its engine options. The slices arrive already
 * chosen, as sizes with the indexes of their categories. A size without an index stands for the
 * remaining categories, which affects its name and color. `layOutPie` settles the circle first,
 * because the width left for labels follows from its radius.
 */
import type { ChartData } from './ChartData'
import chartColors from './chartColors'
import {
  type DrawingArea,
  fontSize,
  lineHeight,
  colors as pageColors,
  sharedOptions,
  shorten,
} from './drawing'
import type { EngineOptions } from './engine'
import formatOthers from './formatOthers'
import type { Slices } from './slices'

/** Pixels between a pie and its labels, for the lines that connect them. */
const labelDistance = 22

export interface PieLayout {
  x: number
  y: number
  radius: number
}

/** Centers a pie, and leaves space next to it for labels. */
export function layOutPie(data: ChartData, { width, height, measureText }: DrawingArea): PieLayout {
  const { radius, sliceLabels = true, categories, maxLabelLength = 30 } = data
  const maxRadius = Math.min(width, height) / 2 - 12
  // At most 50 category names are measured, while a list of labels is measured whole.
  const texts = Array.isArray(sliceLabels) ? sliceLabels : sliceLabels ? categories.slice(0, 50) : []
  const maxLabelWidth = Math.max(0, ...texts.map((name) => measureText(shorten(name, maxLabelLength))))
  // On 400 by 300 pixels with labels 80 wide, the width leaves 200 - 80 - 22 = 98 and the height
  // 150 - 22 = 128, so the radius is 98.
  const remainingRadius = Math.min(width / 2 - maxLabelWidth - labelDistance, height / 2 - labelDistance)
  // In a narrow space, break the labels instead of shrinking the pie too much.
  const idealRadius =
    radius?.(width, height) ?? (texts.length ? Math.max(Math.min(52, maxRadius), remainingRadius) : maxRadius)
  // The radius can come out negative in a tiny area, so it is kept at 1 or more.
  return { x: width / 2, y: height / 2, radius: Math.max(1, idealRadius) }
}

export default function createPieOptions(
  data: ChartData,
  { drawnCategories, sizes }: Slices,
  area: DrawingArea,
): EngineOptions {
  const { categories, sliceLabels = true, categoryColors, maxLabelLength = 30, startAngle = 0 } = data
  const { x, y, radius } = layOutPie(data, area)
  const colors = chartColors(data.colors, drawnCategories.length)
  // With 12 categories and 7 drawn, the slice without an index is named by `formatOthers(5)`. A
  // list of labels is indexed by category, not by slice.
  const nameOf = (category: number | undefined) =>
    category === undefined
      ? formatOthers(categories.length - drawnCategories.length)
      : ((Array.isArray(sliceLabels) ? sliceLabels : categories)[category] ?? '')
  // The engine counts angles counterclockwise from the right, hence `90 - startAngle`: 0 becomes
  // 90, the top, and 30 becomes 60, a little clockwise from it.
  return {
    ...sharedOptions(area),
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
        // `colors` has one entry per drawn category, so the slice for the rest falls through to
        // the quiet color. The same style is repeated for `emphasis` and `select`, so a slice
        // keeps its color in these states.
        const itemStyle = {
          color: categoryColors?.[drawnCategories[index]!] ?? colors[index] ?? pageColors.quiet,
        }
        const name = shorten(nameOf(drawnCategories[index]), maxLabelLength)
        return { value, name, itemStyle, emphasis: { itemStyle }, select: { itemStyle } }
      }),
      // Borders separate the slices, whatever their colors.
      itemStyle: { borderColor: pageColors.background, borderWidth: drawnCategories.length > 60 ? 0.5 : 1.5 },
      label: {
        show: sliceLabels !== false,
        color: pageColors.text,
        fontSize,
        fontFamily: area.fontFamily,
        width: Math.max(40, x - radius - labelDistance),
        overflow: 'break',
        lineHeight,
      },
      labelLine: {
        show: sliceLabels !== false,
        ...getLeaderLengths(sliceLabels),
        lineStyle: { color: pageColors.quiet },
      },
      emphasis: { scaleSize: radius * 0.05 },
    },
  }
}

/** The lines to numbers are shorter than those to names. */
function getLeaderLengths(sliceLabels: ChartData['sliceLabels']) {
  return Array.isArray(sliceLabels) ? { length: 6, length2: 4 } : { length: 8, length2: 8 }
}
