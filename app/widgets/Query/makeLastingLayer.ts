import FeatureLayer from 'corvane/layers/FeatureLayer'
import type Renderer from 'corvane/renderers/Renderer'
import { reCreateObject } from 'kesto/utils/values'
import type { QueriedLayer } from './SingleTask'

interface Parts {
  name: string
  /** What its features have of the queried layer's fields. */
  outFields: string[]
  renderer: Renderer | null
}

/** A layer for results that stay in the map: like the one that was queried, but seen at every scale. */
export default function makeLastingLayer(
  queried: QueriedLayer,
  { name, outFields, renderer }: Parts,
): FeatureLayer {
  const { extent: _, ...definition } = reCreateObject(queried)
  const drawingInfo = { ...definition.drawingInfo, transparency: 0 }
  if (renderer) drawingInfo.renderer = renderer.toJson()
  const scales = { minScale: 0, maxScale: 0, effectiveMinScale: 0, effectiveMaxScale: 0 }
  const visibility = { ...scales, defaultVisibility: true }
  const fields = definition.fields?.filter((field) => outFields.includes(field.name))
  return new FeatureLayer({
    layerDefinition: { ...definition, ...visibility, name, drawingInfo, fields },
    featureSet: null,
  })
}
