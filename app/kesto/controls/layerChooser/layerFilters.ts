import withTimeout from 'toolkit/withTimeout'
import type LayerInfo from '../../LayerInfos/LayerInfo'
import { getTypeByGeometryType } from '../../utils/fields'
import { isFeaturelayerUrlSupportQuery, isImageServiceSupportQuery } from '../../utils/layers'

/** Whether a layer can be selected. The promise always resolves or rejects. */
export type LayerFilter = (layerInfo: LayerInfo) => Promise<boolean>

export type GeometryKind = 'point' | 'polyline' | 'polygon'

/** The properties of a map layer that the filters read. */
interface LayerProperties {
  url?: string
  capabilities?: string
  geometryType?: string
}

const geometryKinds: readonly string[] = ['point', 'polyline', 'polygon'] satisfies GeometryKind[]

/** These can't be selected, but may contain layers that can. */
const containerTypes = [
  'OrluneDynamicMapServiceLayer',
  'OrluneTiledMapServiceLayer',
  'GroupLayer',
  'FeatureCollection',
]

const imageTypes = ['OrluneImageServiceLayer', 'OrluneImageServiceVectorLayer']

/** Layers of other types are rejected without loading their descriptions. */
const describedTypes = ['FeatureLayer', 'Table', ...imageTypes]

/** Milliseconds to wait for a filter. No request takes that long. */
const timeout = 120_000

export function isContainerType(type: string | null): boolean {
  return containerTypes.includes(type ?? '')
}

/** Accepts a layer if it, or a layer in it, has one of the types. Without types, accepts every layer. */
export function createFilterByLayerType(types?: string[] | null): LayerFilter {
  const acceptedTypes = Array.isArray(types) ? types : []
  return withLogging(async (layerInfo) => {
    if (!acceptedTypes.length) return true
    const subtreeTypes = await Promise.all(layerInfo.subtree.map((info) => info.getLayerType()))
    return subtreeTypes.some((type) => acceptedTypes.includes(type ?? ''))
  })
}

/**
 * Accepts feature layers that can be queried and have one of the geometry types. Optionally, it also accepts tables,
 * and layers whose features are in the page. Always accepts what may contain such layers.
 */
export function createFeaturelayerFilter(
  types?: string[] | null,
  showLayerFromFeatureSet = false,
  showTable = false,
): LayerFilter {
  const validTypes = (types ?? []).filter((type) => geometryKinds.includes(type))
  const acceptedTypes = validTypes.length ? validTypes : geometryKinds
  return filterByDescription((type, layer) => {
    if (type === 'Table') return showTable && isQueryable(layer)
    if (type !== 'FeatureLayer' || !acceptedTypes.includes(getTypeByGeometryType(layer.geometryType ?? '')))
      return false
    return layer.url ? isQueryable(layer) : showLayerFromFeatureSet
  })
}

export function createImageServiceLayerFilter(mustSupportQuery = false): LayerFilter {
  return filterByDescription(
    (type, { capabilities }) =>
      imageTypes.includes(type) && (!mustSupportQuery || isImageServiceSupportQuery(capabilities)),
    false,
  )
}

/** Accepts whatever can be queried, and what may contain it. */
export function createQueryableLayerFilter(): LayerFilter {
  return filterByDescription((type, layer) => {
    if (imageTypes.includes(type)) return isImageServiceSupportQuery(layer.capabilities)
    return ['FeatureLayer', 'Table'].includes(type) && isQueryable(layer)
  })
}

/** Stops at the first filter that rejects a layer. */
export function andCombineFilters(filters: LayerFilter[]): LayerFilter {
  return async (layerInfo) => {
    for (const filter of filters) if (!(await filter(layerInfo))) return false
    return true
  }
}

/** Decides by a layer's type and description. If they can't be read, it throws an error instead of deciding. */
function filterByDescription(
  accepts: (type: string, layer: LayerProperties) => boolean,
  acceptsContainers = true,
): LayerFilter {
  return withLogging(async (layerInfo) => {
    const type = await layerInfo.getLayerType()
    if (isContainerType(type)) return acceptsContainers
    if (type && !describedTypes.includes(type)) return false
    const layer = type && (await layerInfo.getLayerObject())
    if (!type || !layer) throw new Error(`The layer "${layerInfo.title}" can't be read.`)
    return accepts(type, layer as LayerProperties)
  })
}

function isQueryable({ url, capabilities }: LayerProperties): boolean {
  return !!url && isFeaturelayerUrlSupportQuery(url, capabilities)
}

function withLogging(filter: LayerFilter): LayerFilter {
  return async (layerInfo) => {
    try {
      return await withTimeout(timeout, filter(layerInfo))
    } catch (error) {
      console.error(error)
      throw error
    }
  }
}
