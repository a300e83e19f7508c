import type Graphic from '../../../graphic'
import { layerOf } from '../flows/Reshaping'

/**
 * If two layers show the same record, both features are selected. Keeps one of them, so that it is edited only once.
 */
export default function eachOnce(features: Graphic[]): Graphic[] {
  const taken = new Set<string>()
  return features.filter((feature) => {
    const layer = layerOf(feature)
    const key = `${layer?.url ?? layer?.id} ${feature.attributes[layer?.objectIdField ?? '']}`
    return !taken.has(key) && taken.add(key)
  })
}
