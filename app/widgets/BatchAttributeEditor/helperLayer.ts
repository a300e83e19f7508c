import type { FieldInfo } from 'corvane/controls/AttributeInspector'
import type Graphic from 'corvane/graphic'
import type { Attributes } from 'corvane/graphic'
import FeatureLayer from 'corvane/layers/FeatureLayer'
import type { CommonField } from './BatchConfig'
import type { MapLayer } from './mapLayers'

/** The fields that can be changed, named and in order as configured, with what the pop-up says of their values. */
export function inspectorFields({ layer, fieldInfos }: MapLayer, fields: CommonField[]): FieldInfo[] {
  return fields.flatMap(({ name, alias }) => {
    const info = fieldInfos.find(({ fieldName }) => fieldName === name)
    const isOffered = layer.getField(name) && name !== layer.objectIdField
    const label = alias || info?.label
    return isOffered ? [{ ...(info as FieldInfo), fieldName: name, label, isEditable: true }] : []
  })
}

/** A layer of one feature, which stands for all that are selected. */
export function makeHelperLayer({ layer }: MapLayer, attributes: Attributes): FeatureLayer {
  const { fields, objectIdField, typeIdField, types } = layer
  const helper = new FeatureLayer(
    {
      layerDefinition: {
        name: '',
        geometryType: 'corvaneGeometryPoint',
        objectIdField,
        typeIdField,
        fields: fields.map((field) => field.toJson()),
        types: types.map((type) => type.toJson()),
      },
      featureSet: { features: [{ attributes: { ...attributes, [objectIdField]: 1 } }] },
    },
    { outFields: ['*'] },
  )
  return helper.setEditable(true)
}

/** What the features have in common, by field; where they differ, the text for that. */
export function summarize(features: Graphic[], names: string[], differing: string): Attributes {
  const common = (name: string) => {
    const [first, ...others] = new Set(features.map(({ attributes }) => attributes[name] ?? null))
    return others.length ? differing : first
  }
  return Object.fromEntries(names.map((name) => [name, common(name)]))
}
