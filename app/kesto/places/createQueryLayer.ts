import FeatureLayer from 'corvane/layers/FeatureLayer'
import withLayerFieldNames from 'corvane/layers/withLayerFieldNames'
import { fromJson } from 'corvane/renderers/jsonUtils'
import type { WebMapDetails } from './layerDetails'

/** Creates a layer with its settings from the web map. It is only for queries, and never drawn. */
export default function createQueryLayer(
  url: string,
  { title, definitionExpression, renderer }: WebMapDetails,
): FeatureLayer {
  const layer = new FeatureLayer(url, { definitionExpression })
  if (title) layer.title = title
  if (renderer)
    layer.on('load', () => layer.setRenderer(fromJson(withLayerFieldNames(renderer, layer.fields))))
  return layer
}
