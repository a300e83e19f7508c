import type Graphic from '../../../graphic'
import { layerOf } from '../flows/Reshaping'

/** Of a record that two layers show, both features are selected: what is done with it is done once. */
export default function eachOnce(features: Graphic[]): Graphic[] {
  const taken = new Set<string>()
  return features.filter((feature) => {
    const layer = layerOf(feature)
    const key = `${layer?.url ?? layer?.id} ${feature.attributes[layer?.objectIdField ?? '']}`
    return !taken.has(key) && taken.add(key)
  })
}
