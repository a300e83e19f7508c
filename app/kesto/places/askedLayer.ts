import FeatureLayer from 'corvane/layers/FeatureLayer'
import { fromJson } from 'corvane/renderers/jsonUtils'
import type { WebMapDetails } from './layerDetails'

/** A layer as the web map has it, to be asked and never drawn. */
export default function askedLayer(
  url: string,
  { title, definitionExpression, renderer }: WebMapDetails,
): FeatureLayer {
  const layer = new FeatureLayer(url, { definitionExpression })
  if (title) layer.title = title
  if (renderer) layer.setRenderer(fromJson(renderer))
  return layer
}
