/** A color palette for charts. */
export interface ChartTheme {
  themeName: string
  /** Stored in configurations, along with the name. */
  className: string
  colors: string[]
}

/**
 * Neighboring colors are easy to tell apart, even with red-green color blindness. This includes the fifth and the first
 * color, which are neighbors in a pie with five slices.
 */
const palettes: Record<string, string> = {
  Adobebricks: '#902a2a #e0a878 #6e3524 #d2744a #ceb49e #9c664d',
  Algae: '#347345 #a7d386 #1f6a72 #74b084 #c2d8a0 #4a8f8a',
  Bahamation: '#1b9aaa #f6c667 #e8705a #8fd9cf #2b6f97 #f2a289',
  BlueDusk: '#3f4f86 #b0bcd8 #7a5f8f #d4a9b4 #4d7fa3 #9a9fd0',
  CubanShirts: '#dc404c #5ccbbf #7a3e8e #f2b134 #008542 #ee8fb0',
  Desert: '#c0722f #ecd08f #7d8859 #dda177 #7f5236 #cdbf9a',
  Distinctive: '#1f6fd0 #f59a23 #2c8a4b #e56fb5 #6b4a2f #8fd3ee',
  Dollar: '#5c7957 #c8d2ac #3d5a46 #9aaf84 #c7ddd3 #7f9c75',
  Grasshopper: '#7ab51d #e9da71 #3f7d20 #b4d83f #5b8f12 #c6e67f',
  Grasslands: '#9b9d36 #e2cf7a #5f6a28 #c89a45 #e4d8a7 #7a7a3a',
  GreySkies: '#7989a0 #c9cfd2 #3f6079 #a6b2c1 #ccd6f7 #62647a',
  Harmony: '#5e8fcf #eebb8a #75a075 #d99fc6 #8e7b9a #e0d78a',
  IndigoNation: '#3a3eaa #9fadef #5f3fb0 #8a9ae0 #3d497c #c0b4ee',
  Ireland: '#0e9566 #f7a65a #0f5f3f #e6d7a8 #55b983 #e74c02',
  MiamiNice: '#f44d84 #7adfe3 #8a4fbf #f9b9cc #2a8fb0 #fcd177',
  Minty: '#41b387 #c1e1c8 #25786c #86d9bd #4a9a9f #ade2eb',
  PurpleRain: '#7b3fb5 #d3b6ee #4a4aa5 #b277dd #6a3a7a #a9a6e6',
  RoyalPurples: '#552892 #d8b45a #8f4f9f #e8d7a0 #4a406a #c596c9',
  SageToLime: '#819a7a #c9e75e #57735a #b2cf6a #89ab3f #d1e09e',
  Tufte: '#918f92 #c7453c #d0cec4 #5c5c5a #e5997f #95b9d0',
  WatersEdge: '#2f7fa5 #ddd0a0 #1f5670 #79c0c4 #a8895f #b4dbe0',
  Wetland: '#4c7e80 #c6b06f #6f5a3f #9dc0a0 #8a7b4b #c4d6c4',
  'PlotKit.blue': '#157ded #9cc8f5 #17559a #63a5ea #bcdcf7 #386da3',
  'PlotKit.cyan': '#0eacc4 #93e2ea #0b6d7a #53c0d5 #c4dfd1 #2a8591',
  'PlotKit.green': '#48a91f #a2e09a #1c6b22 #66c461 #b9e5bc #318643',
  'PlotKit.orange': '#f07d12 #fbc68b #a95206 #fa9f4a #eed2b6 #c45b13',
  'PlotKit.purple': '#9c45e8 #dcaef0 #6a2a90 #bd7fe0 #e8cbf6 #83489f',
  'PlotKit.red': '#e05b47 #f5a5a0 #94191f #ee6f6a #fac9c4 #b33a44',
}

/** The color themes for charts, in the order in which the settings page lists them. */
const chartThemes: ChartTheme[] = Object.entries(palettes).map(([themeName, colors]) => ({
  themeName,
  className: `widgets/RelatedTableCharts/themes/${themeName.replace('.', '/')}`,
  colors: colors.split(' '),
}))

export default chartThemes

/** Returns undefined if there is no theme with this name. */
export function getThemeColors(name: string | undefined): string[] | undefined {
  return chartThemes.find(({ themeName }) => themeName === name)?.colors
}
