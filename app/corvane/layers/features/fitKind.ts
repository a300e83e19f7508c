import isAllowed from 'rules/fields/isAllowed'
import Graphic, { type Attributes } from '../../graphic'
import type FeatureLayer from '../FeatureLayer'

/**
 * The other values that have to change when a feature gets another type. Values that the new type doesn't allow are
 * cleared, as they are in the form. If a field can't be empty, it gets the type's default value.
 */
export default function fitKind(layer: FeatureLayer, attributes: Attributes): Attributes {
  const feature = new Graphic(null, null, attributes)
  const usual = layer.getType(feature)?.templates[0]?.prototype?.attributes
  const fitted: Attributes = {}
  for (const { name, editable, nullable, defaultValue } of layer.fields) {
    const mayHold = (value: unknown) => isAllowed(value, layer.getDomain(name, { feature }))
    if (!editable || name === layer.typeIdField || attributes[name] == null || mayHold(attributes[name]))
      continue
    const value = nullable ? null : [usual?.[name], defaultValue].find((one) => one != null && mayHold(one))
    if (value !== undefined) fitted[name] = value
  }
  return fitted
}
