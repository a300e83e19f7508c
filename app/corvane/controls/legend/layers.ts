import type FeatureLayer from '../../layers/FeatureLayer'
import type Layer from '../../layers/layer'
import nameOfPart from '../../layers/nameOfPart'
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

/** Layers of a document or a feed stand for it, and are named after it. */
export function partsOf(info: LegendLayerInfo, hidden: (number | string)[] = []): LegendLayerInfo[] {
  const { layer, hideLayers = [] } = info
  const parts = layer.parts?.filter(({ id }) => ![...hideLayers, ...hidden].includes(id))
  const title = info.title || layer.title
  if (!parts) return [info]
  const nameOf = (part: Layer) => nameOfPart(title, (part as FeatureLayer).geometryType)
  return title ? parts.map((part) => ({ ...info, layer: part, title: nameOf(part) })) : []
}
