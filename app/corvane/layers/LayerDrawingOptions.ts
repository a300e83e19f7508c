/** Anything that can be converted to the services' JSON. */
interface HasJson {
  toJson(): object
}

export interface LayerDrawingOptionsJSON {
  renderer?: object
  transparency?: number
  scaleSymbols?: boolean
  showLabels?: boolean
  labelingInfo?: object[]
}

/** Overrides how a map service draws one of its layers. */
export default class LayerDrawingOptions {
  readonly declaredClass = 'corvane.layers.LayerDrawingOptions'
  renderer: HasJson | null
  /** In percent; 100 is invisible. */
  transparency: number | null
  scaleSymbols: boolean | null
  showLabels: boolean | null
  labelingInfo: (object | HasJson)[] | null

  constructor(options: Partial<Omit<LayerDrawingOptions, 'declaredClass' | 'toJson'>> = {}) {
    this.renderer = options.renderer ?? null
    this.transparency = options.transparency ?? null
    this.scaleSymbols = options.scaleSymbols ?? null
    this.showLabels = options.showLabels ?? null
    this.labelingInfo = options.labelingInfo ?? null
  }

  toJson(): LayerDrawingOptionsJSON {
    const { renderer, transparency, scaleSymbols, showLabels, labelingInfo } = this
    return {
      ...(renderer && { renderer: renderer.toJson() }),
      ...(transparency != null && { transparency }),
      ...(scaleSymbols != null && { scaleSymbols }),
      ...(showLabels != null && { showLabels }),
      ...(labelingInfo && {
        labelingInfo: labelingInfo.map((label) => ('toJson' in label ? label.toJson() : label)),
      }),
    }
  }
}
