import isAllowed from 'rules/fields/isAllowed'
import Graphic, { type Attributes } from '../../graphic'
import type FeatureLayer from '../FeatureLayer'

/**
 * The other values that have to change when a feature gets another type. Values that the new type doesn't allow are
 * cleared, as they are in the form. If a field can't be empty, it gets the type's default value.
 */
export default function adaptToType(layer: FeatureLayer, attributes: Attributes): Attributes {
  const feature = new Graphic(null, null, attributes)
  const defaults = layer.getType(feature)?.templates[0]?.prototype?.attributes
  const changes: Attributes = {}
  for (const { name, editable, nullable, defaultValue } of layer.fields) {
    const isValid = (value: unknown) => isAllowed(value, layer.getDomain(name, { feature }))
    if (!editable || name === layer.typeIdField || attributes[name] == null || isValid(attributes[name]))
      continue
    const value = nullable
      ? null
      : [defaults?.[name], defaultValue].find((candidate) => candidate != null && isValid(candidate))
    if (value !== undefined) changes[name] = value
  }
  return changes
}
