import { labelFields } from 'rules/labels/readLabel'
import type FeatureLayer from '../FeatureLayer'

/** The fields to ask for: those that the layer was made with, and those that it works with itself. */
export function fieldsNeeded(layer: FeatureLayer): string[] {
  const { outFields, fields, renderer, timeInfo, editFieldsInfo } = layer
  if (outFields.includes('*') || !fields.length) return outFields
  const wanted = [
    ...outFields,
    ...[layer.objectIdField, layer.globalIdField, layer.typeIdField, editFieldsInfo?.creatorField],
    ...[timeInfo?.startTimeField, timeInfo?.endTimeField],
    ...(renderer?.fieldsRead ?? []),
    ...labelFields(layer.labelingInfo),
  ]
  // One name that the service doesn't know fails the whole question.
  const names = new Set(wanted.filter((name) => typeof name === 'string').map((name) => name.toLowerCase()))
  return fields.map(({ name }) => name).filter((name) => names.has(name.toLowerCase()))
}
