import { labelFields } from 'rules/labels/readLabel'
import type FeatureLayer from '../FeatureLayer'

/** The fields to request: those that the layer was created with, and those that it needs itself. */
export function getNeededFields(layer: FeatureLayer): string[] {
  const { outFields, fields, renderer, timeInfo, editFieldsInfo } = layer
  if (outFields.includes('*') || !fields.length) return outFields
  const needed = [
    ...outFields,
    ...[layer.objectIdField, layer.globalIdField, layer.typeIdField, editFieldsInfo?.creatorField],
    ...[timeInfo?.startTimeField, timeInfo?.endTimeField],
    ...(renderer?.usedFields ?? []),
    ...labelFields(layer.labelingInfo),
  ]
  // A single name that the service doesn't know would make the whole query fail.
  const names = new Set(needed.filter((name) => typeof name === 'string').map((name) => name.toLowerCase()))
  return fields.map(({ name }) => name).filter((name) => names.has(name.toLowerCase()))
}
