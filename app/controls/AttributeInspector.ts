import AttributeInspector, { type LayerInfo } from 'corvane/controls/AttributeInspector'
import Graphic from 'corvane/graphic'
import FeatureLayer from 'corvane/layers/FeatureLayer'
import whenLoaded from 'corvane/layers/whenLoaded'
import type { Section } from '../controls'

const server = `${location.origin}/server/rest/services`
const hosted = `${location.origin}/demo/server/rest/services`

export default (async (show) => {
  const { STRING_FIELD_OPTION_RICHTEXT, STRING_FIELD_OPTION_TEXTAREA } = AttributeInspector
  await inspect('requests', `${hosted}/CitizenRequests/FeatureServer/0`)
  await inspect('projects, with rich text and a time', `${server}/CityProjects/FeatureServer/1`, {
    fieldInfos: [
      { fieldName: 'NAME', stringFieldOption: STRING_FIELD_OPTION_RICHTEXT },
      { fieldName: 'LAND_USE', tooltip: 'Planned use of the land' },
      { fieldName: 'BUDGET', label: 'Budget' },
      { fieldName: 'DECIDED', format: { time: true } },
    ],
  })
  await inspect('comments, in a multiline field', `${hosted}/CitizenRequests/FeatureServer/1`, {
    fieldInfos: [{ fieldName: 'COMMENT', stringFieldOption: STRING_FIELD_OPTION_TEXTAREA }],
  })
  await inspect('read-only', `${hosted}/CitizenRequests/FeatureServer/0`, { isEditable: false })

  /** Shows the first records of a layer, and stores every change. */
  async function inspect(caption: string, url: string, info: Partial<LayerInfo> = {}) {
    const featureLayer = new FeatureLayer(url, { mode: FeatureLayer.MODE_SELECTION })
    const options = { layerInfos: [{ ...info, featureLayer }] }
    const inspector = show(caption, new AttributeInspector(options), { width: 350 })
    inspector.on('attribute-change', ({ feature, fieldName, fieldValue }) => {
      const field = featureLayer.getField(fieldName)
      inspector._rollbackInfo = { field, graphic: new Graphic({ attributes: { ...feature.attributes } }) }
      feature.attributes[fieldName] = fieldValue
      const { objectIdField } = featureLayer
      const change = { [objectIdField]: feature.attributes[objectIdField], [fieldName]: fieldValue }
      featureLayer.applyEdits(null, [new Graphic(null, null, change)]).catch(console.warn)
    })
    await whenLoaded(featureLayer)
    await featureLayer.selectFeatures({ objectIds: [1, 2, 3] })
  }
}) satisfies Section
