import type LayerInfo from '../../LayerInfos/LayerInfo'
import { isContainerType, type LayerFilter } from './layerFilters'

/** A layer that can be selected, or a branch that contains such layers. */
export interface FoundLayer {
  layerInfo: LayerInfo
  layerType: string
  sublayers: FoundLayer[] | null
}

export interface LayerCriteria {
  filter: LayerFilter
  /** The types of layers that can be selected. An empty list means all. */
  types: string[]
  /** Called for every layer that can't be checked. */
  onFailure(layerInfo: LayerInfo, error: unknown): void
}

/** Checks whether a layer, or any layer in it, can be selected. Returns null if not, and never rejects. */
export default async function findLayer(
  layerInfo: LayerInfo,
  criteria: LayerCriteria,
): Promise<FoundLayer | null> {
  const { filter, types, onFailure } = criteria
  let layerType: string
  try {
    const type = await layerInfo.getLayerType()
    layerType = type ?? ''
    const isBranch = isContainerType(type) || !layerInfo.isLeaf()
    // If the type is unknown, the layer can't be read. The filter then throws an error with the reason.
    if (!isBranch && type && types.length && !types.includes(type)) return null
    if (!(await filter(layerInfo))) return null
    if (!isBranch) {
      // Load the layer now, because whoever selects it needs it right away.
      await layerInfo.getLayerObject()
      return { layerInfo, layerType, sublayers: null }
    }
  } catch (error) {
    onFailure(layerInfo, error)
    return null
  }
  const sublayers = await Promise.all(layerInfo.getSubLayers().map((info) => findLayer(info, criteria)))
  const selectable = sublayers.filter((layer) => layer !== null)
  return selectable.length ? { layerInfo, layerType, sublayers: selectable } : null
}
