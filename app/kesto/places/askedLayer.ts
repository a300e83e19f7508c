import FeatureLayer from 'corvane/layers/FeatureLayer'
import withLayerFieldNames from 'corvane/layers/withLayerFieldNames'
import { fromJson } from 'corvane/renderers/jsonUtils'
import type { WebMapDetails } from './layerDetails'

/** A layer as the web map has it, to be asked and never drawn. */
export default function askedLayer(
  url: string,
  { title, definitionExpression, renderer }: WebMapDetails,
): FeatureLayer {
  const layer = new FeatureLayer(url, { definitionExpression })
  if (title) layer.title = title
  if (renderer)
    layer.on('load', () => layer.setRenderer(fromJson(withLayerFieldNames(renderer, layer.fields))))
  return layer
}
