import FeatureLayer from 'corvane/layers/FeatureLayer'
import type Renderer from 'corvane/renderers/Renderer'
import { reCreateObject } from 'kesto/utils/values'
import type { QueriedLayer } from './SingleTask'

interface LayerOptions {
  name: string
  /** The fields of the queried layer that the new one also has. */
  outFields: string[]
  /** All fields that the features include. */
  loadedFields: string[]
  renderer: Renderer | null
}

/** Creates a layer for results that stay on the map. It's like the queried one, but visible at all scales. */
export default function createResultLayer(
  queried: QueriedLayer,
  { name, outFields, loadedFields, renderer }: LayerOptions,
): FeatureLayer {
  const { extent: _, ...definition } = reCreateObject(queried)
  const drawingInfo = { ...definition.drawingInfo, transparency: 0 }
  if (renderer) drawingInfo.renderer = renderer.toJson()
  const scales = { minScale: 0, maxScale: 0, effectiveMinScale: 0, effectiveMaxScale: 0 }
  const visibility = { ...scales, defaultVisibility: true }
  const fields = definition.fields?.filter((field) => outFields.includes(field.name))
  const { startTimeField, endTimeField } = definition.timeInfo ?? {}
  // The time slider would hide all features that lack their time.
  const hasTime = [startTimeField, endTimeField].every((field) => !field || loadedFields.includes(field))
  const timeInfo = hasTime ? definition.timeInfo : null
  return new FeatureLayer({
    layerDefinition: { ...definition, ...visibility, name, drawingInfo, fields, timeInfo },
    featureSet: null,
  })
}
