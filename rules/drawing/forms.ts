/** The page's name for a style: "corvaneSLSDashDot" is "dashdot". */
export function styleOf(name: string | null | undefined, fallback: string): string {
  return name ? name.replace(/^corvaneS[FLM]S/, '').toLowerCase() : fallback
}

/** A marker's shape around its location, as an SVG path. Null for circles, which are drawn as such. */
export function markerPath(style: string, size: number): string | null {
  const r = size / 2
  switch (style) {
    case 'square':
      return `M ${-r},${-r} H ${r} V ${r} H ${-r} Z`
    case 'diamond':
      return `M 0,${-r} L ${r},0 L 0,${r} L ${-r},0 Z`
    case 'triangle':
      return `M 0,${-r} L ${r},${r} L ${-r},${r} Z`
    case 'cross':
      return `M ${-r},0 H ${r} M 0,${-r} V ${r}`
    case 'x':
      return `M ${-r},${-r} L ${r},${r} M ${r},${-r} L ${-r},${r}`
  }
  return null
}

/** Whether a marker has no area, so that only its outline is visible. */
export function isOpen(style: string): boolean {
  return style === 'cross' || style === 'x'
}

/** Lengths of dashes and gaps, in multiples of the line's width. */
export const dashes: Record<string, number[] | undefined> = {
  dash: [4, 3],
  dot: [1, 3],
  dashdot: [4, 3, 1, 3],
  dashdotdot: [4, 3, 1, 3, 1, 3],
  longdash: [8, 3],
  longdashdot: [8, 3, 1, 3],
  shortdash: [4, 1],
  shortdot: [1, 1],
  shortdashdot: [4, 1, 1, 1],
  shortdashdotdot: [4, 1, 1, 1, 1, 1],
}

/** The width and height of a hatch pattern's tile, in screen pixels. */
export const hatchSide = 8
const side = hatchSide
const rising = `M 0 ${side} L ${side} 0 M -1 1 L 1 -1 M ${side - 1} ${side + 1} L ${side + 1} ${side - 1}`
const falling = `M 0 0 L ${side} ${side} M -1 ${side - 1} L 1 ${side + 1} M ${side - 1} -1 L ${side + 1} 1`
const horizontalLine = `M 0 ${side / 2 + 0.5} h ${side}`
const verticalLine = `M ${side / 2 + 0.5} 0 v ${side}`

/** The lines of hatch patterns as SVG paths, one screen pixel wide. Fill styles without a pattern are solid. */
export const hatches: Record<string, string | undefined> = {
  horizontal: horizontalLine,
  vertical: verticalLine,
  cross: `${horizontalLine} ${verticalLine}`,
  forwarddiagonal: falling,
  backwarddiagonal: rising,
  diagonalcross: `${falling} ${rising}`,
}

/** How far above the baseline a text decoration is, as a fraction of the font size. */
export const decorations: Record<string, number | undefined> = {
  underline: -0.12,
  'line-through': 0.28,
  overline: 0.9,
}
/** The thickness of a text decoration, as a fraction of the font size. */
export const decorationWidth = 1 / 14

export type VerticalAlignment = 'top' | 'middle' | 'baseline' | 'bottom'

/**
 * Where a text's lines go: the top of the first one, measured down from the text's location, and the step to the next.
 */
export function measureLines(
  count: number,
  { size, ascent, descent }: { size: number; ascent: number; descent: number },
  alignment: VerticalAlignment | null | undefined,
): { top: number; height: number; step: number } {
  const step = size * 1.2
  const height = ascent + descent + (count - 1) * step
  const above = { top: 0, middle: height / 2, bottom: height, baseline: height - descent }
  return { top: -(above[alignment ?? 'baseline'] ?? above.baseline), height, step }
}
