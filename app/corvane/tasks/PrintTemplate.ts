/** The texts and the legend of a layout. */
export interface LayoutOptions {
  titleText?: string
  authorText?: string
  copyrightText?: string
  /** Texts of the layout's own, by the name of their place, each in a record of its own. */
  customTextElements?: Record<string, string>[]
  /** None for all layers of the map, an empty list for no legend. */
  legendLayers?: { layerId: string; subLayerIds?: number[] }[] | null
  /** "Miles", "Kilometers", "Meters" or "Feet". */
  scalebarUnit?: string
}

/** How a printed map is to look. */
export default class PrintTemplate {
  readonly declaredClass = 'corvane.tasks.PrintTemplate'
  /** The caller's own name for it. */
  label: string | null = null
  /** Pixels, and how many of them make an inch. */
  exportOptions: { width: number; height: number; dpi: number } | null = { width: 800, height: 1100, dpi: 96 }
  layoutOptions: LayoutOptions | null = null
  format = 'PNG32'
  layout = 'MAP_ONLY'
  /** The scale to print at; 0 for the map's own. */
  outScale = 0
  /** Keeps the scale; without it the paper shows what the map shows, at whatever scale that fits. */
  preserveScale = true
  /** Without a word the map's own line of sources decides. */
  showAttribution: boolean | null = null
  showLabels = true
}
