import type Graphic from '../../../graphic'
import { layerOf } from '../flows/Reshaping'

/**
 * If two layers show the same record, both features are selected. Keeps one of them, so that it is edited only once.
 */
export default function removeDuplicates(features: Graphic[]): Graphic[] {
  const keys = new Set<string>()
  return features.filter((feature) => {
    const layer = layerOf(feature)
    const key = `${layer?.url ?? layer?.id} ${feature.attributes[layer?.objectIdField ?? '']}`
    return !keys.has(key) && keys.add(key)
  })
}
