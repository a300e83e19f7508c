import type { FieldInfo } from 'corvane/controls/AttributeInspector'
import type Graphic from 'corvane/graphic'
import type { Attributes } from 'corvane/graphic'
import FeatureLayer from 'corvane/layers/FeatureLayer'
import type { CommonField } from './BatchConfig'
import type { MapLayer } from './mapLayers'

/** The editable fields with their configured labels and order, and the pop-up's settings for their values. */
export function inspectorFields({ layer, fieldInfos }: MapLayer, fields: CommonField[]): FieldInfo[] {
  return fields.flatMap(({ name, alias }) => {
    const info = fieldInfos.find(({ fieldName }) => fieldName === name)
    const isEditableField = layer.getField(name) && name !== layer.objectIdField
    const label = alias || info?.label
    return isEditableField ? [{ ...(info as FieldInfo), fieldName: name, label, isEditable: true }] : []
  })
}

/** Creates a layer with one feature that represents all selected ones. */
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

/** The features' common value for each field, or `placeholder` if they have different ones. */
export function summarize(features: Graphic[], names: string[], placeholder: string): Attributes {
  const findCommonValue = (name: string) => {
    const [first, ...others] = new Set(features.map(({ attributes }) => attributes[name] ?? null))
    return others.length ? placeholder : first
  }
  return Object.fromEntries(names.map((name) => [name, findCommonValue(name)]))
}
