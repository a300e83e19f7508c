import withTimeout from 'toolkit/withTimeout'
import type LayerInfo from '../../LayerInfos/LayerInfo'
import { getTypeByGeometryType } from '../../utils/fields'
import { isFeaturelayerUrlSupportQuery, isImageServiceSupportQuery } from '../../utils/layers'

/** Whether a layer may be shown to choose from. It always answers or fails. */
export type LayerFilter = (layerInfo: LayerInfo) => Promise<boolean>

export type GeometryKind = 'point' | 'polyline' | 'polygon'

/** What the filters read of a map's layer. */
interface DescribedLayer {
  url?: string
  capabilities?: string
  geometryType?: string
}

const geometryKinds: readonly string[] = ['point', 'polyline', 'polygon'] satisfies GeometryKind[]

/** What can't be chosen itself, but may hold what can. */
const containerTypes = [
  'OrluneDynamicMapServiceLayer',
  'OrluneTiledMapServiceLayer',
  'GroupLayer',
  'FeatureCollection',
]

const imageTypes = ['OrluneImageServiceLayer', 'OrluneImageServiceVectorLayer']

/** Whether another layer is accepted doesn't depend on its description. */
const describedTypes = ['FeatureLayer', 'Table', ...imageTypes]

/** Milliseconds: longer than any request takes. */
const patience = 120_000

export function isContainerType(type: string | null): boolean {
  return containerTypes.includes(type ?? '')
}

/** Accepts a layer when it, or one below it, has one of the types; without types, every layer. */
export function createFilterByLayerType(types?: string[] | null): LayerFilter {
  const wanted = Array.isArray(types) ? types : []
  return logged(async (layerInfo) => {
    if (!wanted.length) return true
    const found = await Promise.all(layerInfo.subtree.map((info) => info.getLayerType()))
    return found.some((type) => wanted.includes(type ?? ''))
  })
}

/**
 * Accepts feature layers that can be queried and have one of the geometry kinds; on request also those that the
 * page holds itself, and tables. What may hold such layers is accepted as well.
 */
export function createFeaturelayerFilter(
  types?: string[] | null,
  showLayerFromFeatureSet = false,
  showTable = false,
): LayerFilter {
  const named = (types ?? []).filter((type) => geometryKinds.includes(type))
  const wanted = named.length ? named : geometryKinds
  return byDescription((type, layer) => {
    if (type === 'Table') return showTable && isQueryable(layer)
    if (type !== 'FeatureLayer' || !wanted.includes(getTypeByGeometryType(layer.geometryType ?? '')))
      return false
    return layer.url ? isQueryable(layer) : showLayerFromFeatureSet
  })
}

export function createImageServiceLayerFilter(mustSupportQuery = false): LayerFilter {
  return byDescription(
    (type, { capabilities }) =>
      imageTypes.includes(type) && (!mustSupportQuery || isImageServiceSupportQuery(capabilities)),
    false,
  )
}

/** Accepts whatever a service answers queries for, and what may hold it. */
export function createQueryableLayerFilter(): LayerFilter {
  return byDescription((type, layer) => {
    if (imageTypes.includes(type)) return isImageServiceSupportQuery(layer.capabilities)
    return ['FeatureLayer', 'Table'].includes(type) && isQueryable(layer)
  })
}

/** The first filter that refuses a layer ends the questions. */
export function andCombineFilters(filters: LayerFilter[]): LayerFilter {
  return async (layerInfo) => {
    for (const filter of filters) if (!(await filter(layerInfo))) return false
    return true
  }
}

/** Judges by a layer's type and description. One that can't be read is neither accepted nor refused: it fails. */
function byDescription(
  accepts: (type: string, layer: DescribedLayer) => boolean,
  acceptsContainers = true,
): LayerFilter {
  return logged(async (layerInfo) => {
    const type = await layerInfo.getLayerType()
    if (isContainerType(type)) return acceptsContainers
    if (type && !describedTypes.includes(type)) return false
    const layer = type && (await layerInfo.getLayerObject())
    if (!type || !layer) throw new Error(`The layer "${layerInfo.title}" can't be read.`)
    return accepts(type, layer as DescribedLayer)
  })
}

function isQueryable({ url, capabilities }: DescribedLayer): boolean {
  return !!url && isFeaturelayerUrlSupportQuery(url, capabilities)
}

function logged(filter: LayerFilter): LayerFilter {
  return async (layerInfo) => {
    try {
      return await withTimeout(patience, filter(layerInfo))
    } catch (error) {
      console.error(error)
      throw error
    }
  }
}
