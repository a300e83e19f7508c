import type LayerInfo from '../../LayerInfos/LayerInfo'
import { isContainerType, type LayerFilter } from './layerFilters'

/** A layer that can be chosen, or a branch with what can be chosen in it. */
export interface FoundLayer {
  layerInfo: LayerInfo
  layerType: string
  below: FoundLayer[] | null
}

export interface Wanted {
  filter: LayerFilter
  /** The types of the layers that can be chosen; none means all. */
  types: string[]
  /** Told of every layer that can't be judged. */
  onFailure(layerInfo: LayerInfo, error: unknown): void
}

/** Looks whether a layer can be chosen, or anything below it. Null when not; it never fails. */
export default async function findLayer(layerInfo: LayerInfo, wanted: Wanted): Promise<FoundLayer | null> {
  const { filter, types, onFailure } = wanted
  let layerType: string
  try {
    const type = await layerInfo.getLayerType()
    layerType = type ?? ''
    const isBranch = isContainerType(type) || !layerInfo.isLeaf()
    // A type that isn't known can't be had: the filter tells why.
    if (!isBranch && type && types.length && !types.includes(type)) return null
    if (!(await filter(layerInfo))) return null
    if (!isBranch) {
      // Whoever chooses the layer works with it at once.
      await layerInfo.getLayerObject()
      return { layerInfo, layerType, below: null }
    }
  } catch (error) {
    onFailure(layerInfo, error)
    return null
  }
  const below = await Promise.all(layerInfo.getSubLayers().map((info) => findLayer(info, wanted)))
  const found = below.filter((layer) => layer !== null)
  return found.length ? { layerInfo, layerType, below: found } : null
}
