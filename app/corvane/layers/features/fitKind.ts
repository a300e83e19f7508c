import isAllowed from 'rules/fields/isAllowed'
import Graphic, { type Attributes } from '../../graphic'
import type FeatureLayer from '../FeatureLayer'

/**
 * What else changes with a feature that becomes another kind: a value that this one forbids goes, as it goes from its
 * field. Where there has to be one, the kind's usual one takes its place.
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
