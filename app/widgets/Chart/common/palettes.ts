import type { ChartKind } from 'kesto/controls/Chart'
import type { ChartRecord } from '../ChartConfig'

/** Palettes are listed in this order. */
const palettes = {
  c1: ['#5d9cd3', '#eb7b3a', '#a5a5a5', '#febf29', '#4673c2', '#72ad4c'],
  c2: ['#5d9cd3', '#a5a5a5', '#4673c2', '#285f8f', '#636363', '#274577'],
  c3: ['#eb7b3a', '#febf29', '#72ad4c', '#9c4618', '#987214', '#44682e'],
  c4: ['#72ad4c', '#4673c2', '#febf29', '#44682e', '#274577', '#987214'],
  g1: ['#43729b', '#c4d5ea'],
  g2: ['#ac5928', '#f5ccbf'],
  g3: ['#787878', '#d8d8d8'],
  g4: ['#bb8b1b', '#fee1be'],
  g5: ['#30538d', '#c0c9e3'],
  g6: ['#517e36', '#c9dbc2'],
  g7: ['#c4d5ea', '#43729b'],
  g8: ['#f5ccbf', '#ac5928'],
  g9: ['#d8d8d8', '#787878'],
  g10: ['#fee1be', '#bb8b1b'],
  g11: ['#c0c9e3', '#30538d'],
  g12: ['#c9dbc2', '#517e36'],
}

export default palettes
export type PaletteName = keyof typeof palettes

export const paletteNames = Object.keys(palettes) as PaletteName[]

export function findPalette(colors: string[]): PaletteName | undefined {
  const joined = colors.join().toLowerCase()
  return paletteNames.find((name) => palettes[name].join() === joined)
}

/** The colors for a stored chart: a single one, or those of a palette. A pie chart always has a palette. */
export function colorsOf(kind: ChartKind, { colors = [] }: ChartRecord): string[] {
  if (colors.length === 1 && kind !== 'pie') return colors
  return palettes[findPalette(colors) ?? 'c1']
}
