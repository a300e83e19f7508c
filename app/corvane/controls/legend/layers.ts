import type Layer from '../../layers/layer'
import type CorvaneMap from '../../map'

/** One layer of a legend, and how it shows there. */
export interface LegendLayerInfo {
  layer: Layer
  title?: string
  /** False leaves out the symbol of all other values. */
  defaultSymbol?: boolean
  /** Ids of sublayers to leave out, with all below them; of a feed, those of its feature layers. */
  hideLayers?: (number | string)[]
  /** Shows beside the mouse on the layer's symbols. */
  hoverLabel?: string
  /** By sublayer id. */
  hoverLabels?: Record<number, string>
}

/** The layers of a map that a legend can show, the bottom one first. */
export function layersOf({ layers }: CorvaneMap): Layer[] {
  const parts = new Set(layers.flatMap((layer) => layer.parts ?? []))
  return layers.filter((layer) => layer.hasLegend && !parts.has(layer))
}
