/** The texts and the legend of a layout. */
export interface LayoutOptions {
  titleText?: string
  authorText?: string
  copyrightText?: string
  /** Custom texts of the layout, each in a separate record with the name of its element. */
  customTextElements?: Record<string, string>[]
  /** Null lists all layers of the map, and an empty list omits the legend. */
  legendLayers?: { layerId: string; subLayerIds?: number[] }[] | null
  /** "Miles", "Kilometers", "Meters" or "Feet". */
  scalebarUnit?: string
}

/** How a printed map should look. */
export default class PrintTemplate {
  readonly declaredClass = 'corvane.tasks.PrintTemplate'
  /** A name that only the caller uses. */
  label: string | null = null
  /** The size in pixels, and how many of them make an inch. */
  exportOptions: { width: number; height: number; dpi: number } | null = { width: 800, height: 1100, dpi: 96 }
  layoutOptions: LayoutOptions | null = null
  format = 'PNG32'
  layout = 'MAP_ONLY'
  /** The scale to print at; 0 for the map's own. */
  outScale = 0
  /** Keeps the scale. Otherwise, the paper shows the same area as the map, at whatever scale fits. */
  preserveScale = true
  /** If null, the map's own setting is used. */
  showAttribution: boolean | null = null
  showLabels = true
}
