import type FeatureLayer from '../../layers/FeatureLayer'
import getFeatureLayerName from '../../layers/getFeatureLayerName'
import type Layer from '../../layers/layer'
import type CorvaneMap from '../../map'

/** A layer in a legend, and how to show it. */
export interface LegendLayerInfo {
  layer: Layer
  title?: string
  /** False hides the default symbol, which stands for all other values. */
  defaultSymbol?: boolean
  /** IDs of sublayers to leave out, with everything below them. For a feed, IDs of its feature layers. */
  hideLayers?: (number | string)[]
  /** A label that appears while the mouse rests on the layer's symbols. */
  hoverLabel?: string
  /** Hover labels by sublayer ID. */
  hoverLabels?: Record<number, string>
}

/** The layers of a map that a legend can show, the bottom one first. */
export function getLegendLayers({ layers }: CorvaneMap): Layer[] {
  const parts = new Set(layers.flatMap((layer) => layer.featureLayers ?? []))
  return layers.filter((layer) => layer.hasLegend && !parts.has(layer))
}

/** Replaces a document or feed with its layers, which are named after it. */
export function expandParts(info: LegendLayerInfo, hidden: (number | string)[] = []): LegendLayerInfo[] {
  const { layer, hideLayers = [] } = info
  const parts = layer.featureLayers?.filter(({ id }) => ![...hideLayers, ...hidden].includes(id))
  const title = info.title || layer.title
  if (!parts) return [info]
  const getPartName = (part: Layer) => getFeatureLayerName(title, (part as FeatureLayer).geometryType)
  return title ? parts.map((part) => ({ ...info, layer: part, title: getPartName(part) })) : []
}
