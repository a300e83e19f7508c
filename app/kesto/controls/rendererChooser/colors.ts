import Color from 'corvane/Color'

/** For values without an order. Neighboring colors are easy to distinguish. */
export const schemes: Record<string, string[]> = {
  bright: [
    '#1e78c8',
    '#e53935',
    '#43a047',
    '#fbc02d',
    '#8e24aa',
    '#fb8c00',
    '#00acc1',
    '#d81b60',
    '#7cb342',
    '#6d4c41',
  ],
  soft: [
    '#8fbce6',
    '#f4a6a0',
    '#a5d6a7',
    '#ffe082',
    '#ce9fdb',
    '#ffcc80',
    '#80deea',
    '#f48fb1',
    '#c5e1a5',
    '#bcaaa4',
  ],
  deep: ['#14477d', '#8c1d18', '#1b5e20', '#8a5a00', '#4a148c', '#00565e', '#7b1045', '#3e2723'],
  earth: ['#8d6e4b', '#c2a36b', '#5f7d4e', '#a34f32', '#d9c9a3', '#3f5f5c', '#b98b2e', '#6b4a3a'],
  /** People with red-green color blindness can distinguish these, too. */
  clear: ['#0072b2', '#e69f00', '#009e73', '#cc79a7', '#56b4e9', '#d55e00', '#f0e442', '#5b6470'],
}

/** For numbers: from the color of the lowest to that of the highest. */
export const ramps: Record<string, string[]> = {
  blues: ['#deebf7', '#6baed6', '#08306b'],
  greens: ['#e5f5e0', '#74c476', '#00441b'],
  reds: ['#fee5d9', '#fb6a4a', '#67000d'],
  purples: ['#efedf5', '#9e9ac8', '#3f007d'],
  grays: ['#eeeeee', '#969696', '#1f1f1f'],
  yellowToRed: ['#ffffb2', '#fd8d3c', '#a50f15'],
  yellowToBlue: ['#fde725', '#21918c', '#440154'],
  blueToRed: ['#2166ac', '#f7f7f7', '#b2182b'],
  greenToRed: ['#1a9850', '#ffffbf', '#d73027'],
}

/** Returns `count` colors at equal steps along a ramp. A single one is from the middle. */
export function sampleColors(ramp: string[], count: number): Color[] {
  const stops = ramp.map((hex) => new Color(hex))
  return evenSteps(0, stops.length - 1, count).map((position) => {
    const start = Math.min(Math.floor(position), stops.length - 2)
    return new Color(Color.blendColors(stops[start]!, stops[start + 1]!, position - start).toHex())
  })
}

/** Returns `count` numbers at equal steps from `lowest` to `highest`. A single one is from the middle. */
export function evenSteps(lowest: number, highest: number, count: number): number[] {
  if (count === 1) return [(lowest + highest) / 2]
  return Array.from({ length: count }, (_, i) => lowest + ((highest - lowest) * i) / (count - 1))
}

/** A CSS background that shows the colors. */
export function createGradient(colors: string[], isSmooth: boolean): string {
  const stops = isSmooth
    ? colors
    : colors.map((color, i) => `${color} ${(i * 100) / colors.length}% ${((i + 1) * 100) / colors.length}%`)
  const direction = globalThis.isRTL ? 'left' : 'right'
  return `linear-gradient(to ${direction}, ${stops.join(', ')})`
}
